import type { KeyboardEvent as ReactKeyboardEvent } from 'react';

export type KeyPress = KeyboardEvent | ReactKeyboardEvent;

/** The key code of a press that an input method is working on. */
const INPUT_METHOD_KEY_CODE = 229;

/**
 * Whether a view may act on this press: nobody has handled it, it belongs to no input method, and it is not the
 * repeat of a held key. Only arrows may repeat, because holding one is how people move through a list.
 */
export function takesKey(event: KeyPress): boolean {
  const press = 'nativeEvent' in event ? event.nativeEvent : event;
  if (press.defaultPrevented || press.isComposing || press.keyCode === INPUT_METHOD_KEY_CODE) return false;
  return !press.repeat || press.key.startsWith('Arrow');
}

/** Keeps the press from the browser and from every handler further up. */
export function claimKey(event: KeyPress): void {
  event.preventDefault();
  event.stopPropagation();
}
