// The wording of the browser tools' answers that the front-end check reads too.

import { errorMessage } from '#services/base';

export const NO_TAB = 'Error: No active browser tab. Use browser_open first.';
export const SCREENSHOT_SAVED = 'Screenshot saved to ';

export function failure(what: string, cause: unknown): string {
  return `Error: ${what} — ${errorMessage(cause) || 'unknown'}`;
}

export function isFailure(answer: string): boolean {
  return answer.startsWith('Error:');
}
