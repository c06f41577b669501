import { chat } from '#bridge';
import { errorMessage, handle } from '#services/base';
import { cancelChat } from '../control/interrupt';
import { sendMessage } from './send';
import { generateTitle } from './title';

export function registerChatHandlers(): void {
  handle(chat.send, sendMessage, (error) => errorMessage(error) || 'unknown error');
  handle(chat.cancel, cancelChat);
  handle(chat.generateTitle, generateTitle, (error) => errorMessage(error) || 'Title generation failed');
}
