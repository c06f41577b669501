import { asString, isRecord } from '#services/base';
import { httpStatusOf } from '../chat/errors';

const MAX_CAUSE_DEPTH = 5;

export const CONNECTION_REFUSED_HINT =
  'Connection refused — nothing is listening at this provider base URL. Start the local server (Ollama, LM Studio, Unsloth, or your custom endpoint) and test again.';

/** The text for the user when the error says that the provider refused the key. */
export function keyRejection(error: unknown): string | undefined {
  const status = httpStatusOf(error);
  return status === 401 || status === 403 ? `Provider rejected the key (HTTP ${status}).` : undefined;
}

export function isConnectionRefusedError(error: unknown): boolean {
  return /ECONNREFUSED|ENOTFOUND|EHOSTUNREACH|EAI_AGAIN/i.test(collectErrorText(error));
}

export function describeProviderProbeFailure(error: unknown, fallback: string): string {
  if (isConnectionRefusedError(error)) return CONNECTION_REFUSED_HINT;
  return collectErrorText(error).trim() || fallback;
}

/** A failed request only says "Connection error."; what happened stands in its causes. */
function collectErrorText(error: unknown, depth = 0): string {
  if (depth > MAX_CAUSE_DEPTH) return '';
  if (!isRecord(error)) return String(error ?? '');
  return [error.code, error.message, collectErrorText(error.cause, depth + 1)].filter(asString).join('\n');
}
