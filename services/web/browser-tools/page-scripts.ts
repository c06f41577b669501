// The scripts that the browser tools run in a page. Whatever a model wrote enters them only as a quoted literal.

export const READ_KINDS = [
  'text',
  'html',
  'attr',
  'value',
  'count',
  'exists',
  'title',
  'url',
  'meta',
  'links',
] as const;
export type ReadKind = (typeof READ_KINDS)[number];

const quote = JSON.stringify;

/** The whole sequence of a real click, since many menus open on the press already. */
export function clickScript(selector: string): string {
  return actionScript(
    selector,
    'click-error',
    `const { x, y, width, height } = element.getBoundingClientRect();
    const init = {
      bubbles: true, cancelable: true, composed: true, view: window, detail: 1,
      clientX: x + width / 2, clientY: y + height / 2, pointerId: 1, pointerType: 'mouse', isPrimary: true,
    };
    const fire = (Kind, type, buttons) => element.dispatchEvent(new Kind(type, { ...init, buttons }));
    if (!element.matches(':disabled')) {
      const withMouseEvents = fire(PointerEvent, 'pointerdown', 1);
      if (withMouseEvents && fire(MouseEvent, 'mousedown', 1)) element.focus?.({ preventScroll: true });
      fire(PointerEvent, 'pointerup', 0);
      if (withMouseEvents) fire(MouseEvent, 'mouseup', 0);
    }
    if (element.click) element.click();
    else fire(PointerEvent, 'click', 0);
    return 'clicked';`,
  );
}

/** The prototype's setter goes past the one that React puts on the element, which would hide the change from it. */
export function typeScript(selector: string, text: string): string {
  return actionScript(
    selector,
    'type-error',
    `const text = ${quote(text)};
    const announce = (type) => element.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
    element.focus?.();
    // A list item and a meter have a value too, which is a number and cannot be typed.
    if ('value' in element && !element.matches('li, meter, progress')) {
      const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value')?.set;
      const setValue = (value) => (setter ? setter.call(element, value) : (element.value = value));
      const before = element.value;
      setValue(text);
      // A list without this option is left empty, and so is a date or a number that is written another way.
      if (text && element.value === '') {
        setValue(before);
        throw new Error('the field does not accept this value');
      }
      announce('input');
      announce('change');
    } else if (element.isContentEditable) {
      element.textContent = text;
      announce('input');
    } else return 'not-editable';
    return 'typed';`,
  );
}

function actionScript(selector: string, failure: string, action: string): string {
  return `(() => {
    const element = document.querySelector(${quote(selector)});
    if (!element) return 'not-found';
    try { ${action} } catch (error) { return '${failure}: ' + (error?.message ?? error); }
  })()`;
}

const READS: Record<ReadKind, string> = {
  text: `first().map((element) => (element.textContent ?? '').trim())`,
  html: `first().map((element) => withoutPasswords(element).outerHTML)`,
  attr: `first().map((element) => withoutPasswords(element).getAttribute(attr))`,
  value: `first().map((element) => (element.matches(PASSWORD) && element.value ? REDACTED : element.value ?? null))`,
  count: `document.querySelectorAll(selector).length`,
  exists: `document.querySelector(selector) !== null`,
  title: `document.title`,
  url: `location.href`,
  meta: `(metaBy('name') ?? metaBy('property'))?.getAttribute('content') ?? null`,
  links: `first().map((element) => ({
    text: (element.textContent ?? '').trim(),
    href: (typeof element.href === 'string' && element.href) || (element.getAttribute('href') ?? ''),
  }))`,
};

/**
 * Answers JSON text, of which at most `maxLength` characters leave the page. React mirrors what is typed into a field's
 * value attribute, so markup is read from a copy without passwords, in a document that loads and runs nothing.
 */
export function readScript(
  read: { kind: ReadKind; selector: string; attr: string; limit: number },
  maxLength: number,
): string {
  return `(() => {
    const { selector, attr, limit } = ${quote(read)};
    const PASSWORD = 'input[type="password" i]', REDACTED = '[REDACTED]';
    const first = () => [...document.querySelectorAll(selector)].slice(0, limit);
    const metaBy = (key) => [...document.querySelectorAll('meta')].find((meta) => meta.getAttribute(key) === attr);
    const passwordsIn = (root) =>
      [root, ...root.querySelectorAll(PASSWORD)].filter((field) => field.matches(PASSWORD) && field.getAttribute('value'));
    function withoutPasswords(element) {
      if (passwordsIn(element).length === 0) return element;
      const copy = document.implementation.createHTMLDocument().importNode(element, true);
      for (const field of passwordsIn(copy)) field.setAttribute('value', REDACTED);
      return copy;
    }
    try {
      return JSON.stringify(${READS[read.kind]}).slice(0, ${maxLength});
    } catch (error) {
      return 'eval-error: ' + (error?.message ?? error);
    }
  })()`;
}

export const VISIBLE_TEXT_SCRIPT = `document.body?.innerText ?? ''`;
