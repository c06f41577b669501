/*
 * Connects the bridge's send, cancel and title requests to the functions that serve them; two of
 * them also bring a fallback error text.
 */
import { chat } from '#bridge';
import { handle, messageOr } from '#services/base';
import { cancelChat } from '../control/interrupt';
import { sendMessage } from './send';
import { generateTitle } from './title';

export function registerChatHandlers(): void {
  handle(chat.send, sendMessage, messageOr('unknown error'));
  handle(chat.cancel, cancelChat);
  handle(chat.generateTitle, generateTitle, messageOr('Title generation failed'));
}
