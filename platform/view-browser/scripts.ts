// Running scripts in a page, and those that the view itself needs.

import type { Protocol } from 'devtools-protocol';
import type { Session } from '../chromium/pipe';

const MAX_TITLE_LENGTH = 4096;
const TITLE_CHECK_MS = 250;

export async function evaluate(session: Session, request: Protocol.Runtime.EvaluateRequest): Promise<unknown> {
  const options = { returnByValue: true, awaitPromise: true, silent: true };
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', { ...options, ...request });
  if (!exceptionDetails) return result.value;
  // The lines after the first are the stack.
  throw new Error(exceptionDetails.exception?.description?.split('\n')[0] ?? exceptionDetails.text);
}

/** In a world of its own, which shares the document with the page's scripts and nothing else. */
export async function evaluateAside(session: Session, frameId: string, expression: string): Promise<unknown> {
  const world = await session.send('Page.createIsolatedWorld', { frameId, worldName: 'oskavel' });
  return evaluate(session, { expression, contextId: world.executionContextId });
}

export const ERROR_CODE_SCRIPT = `document.querySelector('.error-code')?.textContent ?? ''`;

export function titleChangeScript(known: string): string {
  return `new Promise(function check(resolve) {
    const title = document.title.slice(0, ${MAX_TITLE_LENGTH});
    if (title !== ${JSON.stringify(known)}) resolve(title);
    else setTimeout(check, ${TITLE_CHECK_MS}, resolve);
  })`;
}

/** The protocol's own search gives no count. This one misses frames of other origins, and stops counting when the time is up. */
export function findScript(text: string, matchCase: boolean, limitMs: number): string {
  return `(function count(view, deadline) {
    const { scrollX, scrollY } = view;
    let matches = 0;
    view.getSelection()?.removeAllRanges();
    while (performance.now() < deadline && view.find(${JSON.stringify(text)}, ${matchCase})) matches++;
    view.getSelection()?.removeAllRanges();
    view.scrollTo({ left: scrollX, top: scrollY, behavior: 'instant' });
    for (const frame of view.document.querySelectorAll('iframe, frame')) {
      if (frame.contentDocument) matches += count(frame.contentWindow, deadline);
    }
    return matches;
  })(window, performance.now() + ${limitMs})`;
}

/** Declares `focused`, found through shadow roots and frames of the same origin, and the corner of its frame. */
const FIND_FOCUS = `
  let focused = document.activeElement, left = 0, top = 0;
  for (let inner; (inner = (focused?.shadowRoot ?? focused?.contentDocument)?.activeElement); focused = inner) {
    if (!focused.contentDocument) continue;
    const frame = focused.getBoundingClientRect();
    left += frame.x + focused.clientLeft;
    top += frame.y + focused.clientTop;
  }`;

export const SELECTION_SCRIPT = `{ ${FIND_FOCUS}
  focused?.type === 'password' ? '' : String((focused?.ownerDocument ?? document).getSelection());
}`;

/** Answers the `DropDown` that a click has just opened, or null. Taking the focus away closes the browser's unseen list. */
export const OPENED_LIST_SCRIPT = `{ ${FIND_FOCUS}
  const isOpen = focused?.localName === 'select' && focused.matches(':open');
  if (!isOpen || getComputedStyle(focused).appearance === 'base-select') null;
  else {
    focused.blur();
    focused.focus();
    globalThis.openedList = focused;
    const { x, y, width, height } = focused.getBoundingClientRect();
    const options = [...focused.options].map((option) => ({
      label: option.label,
      disabled: option.matches(':disabled'),
      hidden: option.hidden,
    }));
    ({ bounds: { x: left + x, y: top + y, width, height }, options, selectedIndex: focused.selectedIndex });
  }
}`;

export function chooseOptionScript(index: number): string {
  return `if (openedList.selectedIndex !== ${index}) {
    openedList.selectedIndex = ${index};
    for (const type of ['input', 'change']) openedList.dispatchEvent(new Event(type, { bubbles: true }));
  }`;
}
