// What a view test and its back end ask of each other.

import type { IpcResult } from '#bridge';
import { linkCall } from '../../../platform/link';

/** Answered by the test, for every request of the page. Without a result, the real handler answers. */
export const consultTest = linkCall<[channel: string, ...args: unknown[]], IpcResult | undefined>('consult');

// Answered by the back end.
export const askHandler = linkCall<[channel: string, ...args: unknown[]], IpcResult>('ask');
export const pushToPage = linkCall<[channel: string, payload: unknown]>('push');
export const runInBackEnd = linkCall<[source: string, argument: unknown], unknown>('run');
export const printAddress = linkCall<[]>('address');
