/*
 * Passes on the tray's request for a new conversation.
 */
import { signal } from '../declare';

export const tray = {
  onNewConversation: signal('tray:newConversation'),
};
