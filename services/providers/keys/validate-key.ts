import type OpenAI from 'openai';
import type { KeyValidationResult } from '#bridge';
import { errorMessage } from '#services/base';
import { tokenLimit } from '../chat/extras';
import { getClientForProvider } from '../endpoints/clients';
import {
  CONNECTION_REFUSED_HINT,
  describeProviderProbeFailure,
  isConnectionRefusedError,
  keyRejection,
} from '../endpoints/provider-errors';
import { hideKey, QUICK_TIMEOUT_MS } from '../endpoints/transport';
import { listLiveModelIds } from '../models/live-catalog';
import { MODEL_CATALOG } from '../models/model-catalog';

/** These list their models to anyone, so a listing proves nothing about the key. */
const PUBLIC_MODEL_LISTS = new Set(['deepinfra', 'openrouter']);

/** Never fails: a bad key or an unreachable provider is an answer with a reason. */
export async function validateProviderKeyDetailed(providerId: string): Promise<KeyValidationResult> {
  let client: OpenAI;
  try {
    client = getClientForProvider(providerId);
  } catch (error) {
    return refused(errorMessage(error) || 'No API key stored for this provider.');
  }

  let ids: string[];
  try {
    ids = await listLiveModelIds(providerId);
  } catch (error) {
    const rejection = keyRejection(error);
    if (rejection) return refused(rejection);
    if (isConnectionRefusedError(error)) return refused(CONNECTION_REFUSED_HINT);
    return validateViaChatProbe(providerId, client, error);
  }

  if (PUBLIC_MODEL_LISTS.has(providerId) && ids[0]) {
    // Any failure but a rejection is the fault of the model, which was picked blindly.
    const rejection = await sendProbe(providerId, client, ids[0]).then(() => undefined, keyRejection);
    if (rejection) return refused(rejection);
  }
  return { ok: true, modelCount: ids.length };
}

/** Without a model list, one token from the provider's cheapest model has to tell. */
async function validateViaChatProbe(
  providerId: string,
  client: OpenAI,
  listingError: unknown,
): Promise<KeyValidationResult> {
  const models = MODEL_CATALOG.filter((model) => model.provider === providerId);
  const probe = models.find((model) => model.tier === 'flash') ?? models[0];
  if (!probe) return refused(errorMessage(listingError) || `No catalog model available to probe ${providerId}.`);

  try {
    const answer = await sendProbe(providerId, client, probe.apiModelId);
    return { ok: Boolean(answer?.choices?.[0]?.message) };
  } catch (error) {
    hideKey(error, client.apiKey);
    const fallback = errorMessage(listingError) || 'Provider returned an unexpected error during validation.';
    return refused(keyRejection(error) ?? describeProviderProbeFailure(error, fallback));
  }
}

function sendProbe(providerId: string, client: OpenAI, model: string) {
  const request = { model, messages: [{ role: 'user' as const, content: 'ok' }], ...tokenLimit(providerId, 1) };
  return client.chat.completions.create(request, { timeout: QUICK_TIMEOUT_MS });
}

function refused(reason: string): KeyValidationResult {
  return { ok: false, reason };
}
