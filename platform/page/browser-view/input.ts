import type { Link } from '../../link';
import {
  composeText,
  insertText,
  type KeyInput,
  type MouseInput,
  readSelection,
  sendKey,
  sendMouse,
} from '../../view-browser/calls';

/** By `MouseEvent.button`, each with its bit in `MouseEvent.buttons`. */
const BUTTONS = [
  { name: 'left', bit: 1 },
  { name: 'middle', bit: 4 },
  { name: 'right', bit: 2 },
  { name: 'back', bit: 8 },
  { name: 'forward', bit: 16 },
] as const;
/** The `keyCode` of a key that an input method has taken. */
const COMPOSING = 229;
/** On macOS the system's menu turns Cmd and these keys into commands, and a headless browser has no menu. */
const MENU_COMMANDS: Record<string, string> = { a: 'selectAll', x: 'cut', z: 'undo', Z: 'redo' };

export function forwardPointer(link: Link, canvas: HTMLCanvasElement, keyboard: HTMLElement): void {
  function forward(event: MouseEvent, input: Omit<MouseInput, 'x' | 'y'>): void {
    // Among the defaults: the back button would take the interface itself back.
    event.preventDefault();
    const { left, top } = canvas.getBoundingClientRect();
    const [x, y] = [event.clientX - left, event.clientY - top];
    link.tell(sendMouse, { x, y, buttons: event.buttons, modifiers: modifiersOf(event), ...input });
  }
  const pressOf = (event: MouseEvent) => ({ button: BUTTONS[event.button]?.name, clickCount: event.detail });

  // A selection or a slider that is dragged out of the view goes on.
  canvas.onpointerdown = ({ pointerId }) => canvas.setPointerCapture(pointerId);
  canvas.onmousedown = (event) => {
    // An input method shows its candidates beside the field.
    Object.assign(keyboard.style, { left: `${event.offsetX}px`, top: `${event.offsetY}px` });
    keyboard.focus({ preventScroll: true });
    forward(event, { type: 'mousePressed', ...pressOf(event) });
  };
  canvas.onmouseup = (event) => forward(event, { type: 'mouseReleased', ...pressOf(event) });
  canvas.onmousemove = (event) =>
    forward(event, { type: 'mouseMoved', button: BUTTONS.find(({ bit }) => event.buttons & bit)?.name });
  canvas.onwheel = (event) => forward(event, { type: 'mouseWheel', deltaX: event.deltaX, deltaY: event.deltaY });
  canvas.oncontextmenu = (event) => event.preventDefault();
}

export function forwardKeys(link: Link, keyboard: HTMLTextAreaElement): void {
  function handOver(text: string): void {
    keyboard.value = '';
    link.tell(insertText, text);
  }

  // The view browser has a clipboard of its own, so the user's is served from here.
  async function copyThen(key: KeyInput): Promise<void> {
    const text = await link.call(readSelection);
    if (text) await navigator.clipboard.writeText(text);
    link.tell(sendKey, key);
  }

  keyboard.onkeydown = keyboard.onkeyup = (event) => {
    const command = (event.ctrlKey || event.metaKey) && !event.altKey ? event.key.toLowerCase() : undefined;
    const pastes = command === 'v' || (event.shiftKey && event.key === 'Insert');
    // The text of these arrives in the field.
    if (pastes || event.isComposing || event.keyCode === COMPOSING || event.key === 'Dead') return;
    event.preventDefault();
    if (event.type === 'keydown' && (command === 'c' || command === 'x')) copyThen(keyInputOf(event)).catch(() => {});
    else link.tell(sendKey, keyInputOf(event));
  };
  keyboard.oninput = (event) => {
    if (!(event as InputEvent).isComposing && keyboard.value) handOver(keyboard.value);
  };
  keyboard.addEventListener('compositionupdate', ({ data }) => link.tell(composeText, data));
  keyboard.addEventListener('compositionend', ({ data }) => handOver(data));
}

function keyInputOf(event: KeyboardEvent): KeyInput {
  const { key, code, location, keyCode, repeat } = event;
  const common = { key, code, location, windowsVirtualKeyCode: keyCode, modifiers: modifiersOf(event) };
  if (event.type === 'keyup') return { type: 'keyUp', ...common };
  const text = textOf(event);
  const command = event.metaKey && MENU_COMMANDS[event.shiftKey ? key.toUpperCase() : key];
  return {
    type: text ? 'keyDown' : 'rawKeyDown',
    ...common,
    autoRepeat: repeat,
    text,
    commands: command ? [command] : [],
  };
}

function textOf({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): string | undefined {
  if (key === 'Enter') return '\r';
  // Windows reports AltGr as Ctrl with Alt.
  const isShortcut = metaKey || (ctrlKey && !altKey);
  return !isShortcut && [...key].length === 1 ? key : undefined;
}

function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);
}
