/*
 * Declares the request that writes text to the clipboard.
 */
import { request } from '../declare';

export const clipboard = {
  writeText: request<[text: string], null>('clipboard:writeText', 1),
};
