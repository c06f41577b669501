// What all inspections share: reaching the page, and making sure afterwards that the answer may be handed out.

import { boundedText, MAX_URL_LENGTH } from '../observer/redact';
import { browserDeveloperCdpAdapter } from '../sessions/adapter';
import { type Caller, commandsFor, type Send, type TabArgs } from '../sessions/commands';
import { assertBrowserDeveloperUrlAllowed, assertDeveloperMode } from '../sessions/site-policy';

const MAX_RESULT_BYTES = 200_000;
const EVALUATE_TIMEOUT_MS = 1000;

export interface InspectedPage {
  targetId: string;
  send: Send;
}

export function attach({ tab_id }: TabArgs, { owner, signal }: Caller = {}): InspectedPage {
  assertDeveloperMode();
  if (signal?.aborted) throw inspectionAbortError();
  const { targetId } = browserDeveloperCdpAdapter.attach(tab_id, signal, owner);
  return { targetId, send: commandsFor(targetId, signal) };
}

/** What `read` answers, with the page's address. It is thrown away when the page has gone elsewhere meanwhile. */
export async function readSteadily<Value extends object>(page: InspectedPage, read: () => Promise<Value>) {
  // Sent together: on a busy machine, the page keeps each question waiting. It answers them in this order.
  const [url, value] = await Promise.all([currentUrl(page), read()]);
  if ((await currentUrl(page)) !== url) {
    throw new Error('Browser target navigated during inspection; evidence was discarded');
  }
  return { targetId: page.targetId, url, ...value };
}

/** Redacted. Each reading checks the site again: the page may have moved since attaching, or the user's trust gone. */
export async function currentUrl(page: InspectedPage): Promise<string> {
  const url = String(await evaluate(page, 'location.href'));
  assertBrowserDeveloperUrlAllowed(url);
  return boundedText(url, MAX_URL_LENGTH);
}

export async function evaluate({ send }: InspectedPage, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await send('Runtime.evaluate', {
    expression,
    returnByValue: true,
    awaitPromise: false,
    silent: true,
    throwOnSideEffect: true,
    timeout: EVALUATE_TIMEOUT_MS,
  });
  if (exceptionDetails) throw new Error(`Runtime inspection failed: ${boundedText(exceptionDetails.text)}`);
  return result.value ?? result.description ?? null;
}

export function withinResultSize<Result>(result: Result, label: string): Result {
  if (Buffer.byteLength(JSON.stringify(result)) <= MAX_RESULT_BYTES) return result;
  throw new Error(`${label} exceeded ${MAX_RESULT_BYTES} bytes`);
}

export function inspectionAbortError(): Error {
  return Object.assign(new Error('Browser inspection cancelled'), { name: 'AbortError' });
}
