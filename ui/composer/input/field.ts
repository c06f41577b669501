// What the composer needs of its text field beyond its value.

import { useEffect } from 'react';

export type MessageField = HTMLTextAreaElement;

/** No row is longer than this, so no more text has to be laid out to find the first one. */
const LONGEST_ROW_CHARS = 2000;

/** Replaces the selection as typing would, so that Ctrl+Z takes it back. Setting the value would end undo. */
export function insertAtCaret(field: MessageField, text: string): void {
  field.focus();
  // "insertText" makes every line an edit of its own, which takes a second for a thousand lines.
  const holder = document.createElement('div');
  holder.textContent = text.replaceAll('\r\n', '\n');
  if (text.includes('\n')) document.execCommand('insertHTML', false, holder.innerHTML);
  else document.execCommand('insertText', false, text);
}

/** Takes the focus where it has no use: on nothing, or on a button that the mouse has pressed. */
export function takeIdleFocus(field: MessageField): void {
  if (document.activeElement?.matches('body, button:not(:focus-visible)')) field.focus();
}

/** Stop and the approvals go with the turn. When one of them had the focus, the field gets it. */
export function useFocusAfterTurn(field: MessageField | null, isStreaming: boolean): void {
  useEffect(() => {
    if (!isStreaming) return;
    let focused = document.activeElement;
    const remember = () => (focused = document.activeElement);
    document.addEventListener('focusin', remember);
    return () => {
      document.removeEventListener('focusin', remember);
      const isLost = focused?.isConnected === false && document.activeElement === document.body;
      if (isLost && getSelection()?.type !== 'Range') field?.focus();
    };
  }, [field, isStreaming]);
}

export function focusAtEnd(field: MessageField): void {
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
  field.scrollTop = field.scrollHeight;
}

/** A field does not tell where its text wraps, so this lays out the beginning once more in a copy. */
export function isCaretOnFirstRow(field: MessageField): boolean {
  const { value, selectionStart: caret, selectionEnd } = field;
  if (caret !== selectionEnd || caret > LONGEST_ROW_CHARS || value.slice(0, caret).includes('\n')) return false;

  const { font, letterSpacing, padding } = getComputedStyle(field);
  const copy = document.createElement('div');
  copy.style.cssText = 'position: fixed; box-sizing: border-box; white-space: pre-wrap; overflow-wrap: break-word';
  Object.assign(copy.style, { font, letterSpacing, padding, width: `${field.clientWidth}px` });
  const [before, after] = [document.createElement('span'), document.createElement('span')];
  before.textContent = value.slice(0, caret);
  after.textContent = value.slice(caret, caret + LONGEST_ROW_CHARS);
  copy.append(before, after);
  document.body.append(copy);
  const rowsUpToCaret = [...before.getClientRects(), ...[...after.getClientRects()].slice(0, 1)];
  copy.remove();
  return new Set(rowsUpToCaret.map(({ top }) => top)).size <= 1;
}
