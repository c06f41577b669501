/*
 * Passes on the shortcut for copying the last assistant message.
 */
import { signal } from '../declare';

export const shortcuts = {
  onCopyLastAssistant: signal('shortcut:copyLastAssistant'),
};
