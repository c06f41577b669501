import { app } from '#bridge';
import { asString, errorCode, isRecord, push } from '#services/base';

const UPDATER_STACK = /desktop[\\/]updater|app-update\.yml|latest\.yml/i;
const UPDATER_MESSAGES = [
  /releases\/download\/v[\d.]+\/latest\.yml/i,
  /Please double check that your authentication token is correct/i,
  /HttpError:\s*\d+/i,
  /write after end/i,
  /Cannot call write after a stream was destroyed/i,
];
const CLOSED_STREAM_CODES = ['ERR_STREAM_WRITE_AFTER_END', 'ERR_STREAM_DESTROYED'];

/** What every run needs first, with windows or without. */
export function guardProcess(): void {
  process.on('unhandledRejection', (reason) => report(reason, 'unhandledRejection', 'unhandled rejection'));
  process.on('uncaughtException', (error) => report(error, 'uncaughtException', 'uncaught exception'));
  // Unheard, this signal opens Node's debugger on a local port: a sandboxed command could then run code in here.
  process.on('SIGUSR1', () => {});
}

/** The process goes on. */
function report(reason: unknown, event: string, inWords: string): void {
  const { msg } = extractErrorMeta(reason);
  if (isUpdaterNoise(reason)) {
    console.warn(`[updater] suppressed ${inWords}:`, msg);
    return;
  }
  console.error(`[main] ${event}:`, msg);
  push(app.onError, { message: `Unhandled error: ${msg}` });
}

/** A failed download is nothing that the user can act on. Nor is a write to a closed stream, whoever made it. */
export function isUpdaterNoise(reason: unknown): boolean {
  const { msg, stack, code } = extractErrorMeta(reason);
  return (
    UPDATER_STACK.test(stack) ||
    UPDATER_MESSAGES.some((pattern) => pattern.test(msg)) ||
    CLOSED_STREAM_CODES.includes(code) ||
    (code === 'EPIPE' && /update/i.test(stack))
  );
}

function extractErrorMeta(reason: unknown): { msg: string; stack: string; code: string } {
  if (!isRecord(reason)) return { msg: String(reason ?? ''), stack: '', code: '' };
  const msg = reason instanceof Error ? reason.message : (asString(reason.message) ?? String(reason));
  return { msg, stack: asString(reason.stack) ?? '', code: errorCode(reason) ?? '' };
}
