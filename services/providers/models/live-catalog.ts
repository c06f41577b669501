/*
 * Asks a provider which models it offers and reduces the answer to a sorted list of ids. A
 * provider with its own catalog address is fetched directly, the others through their OpenAI
 * client. Both ways end in the same normalizing step, and errors of both lose the key before they
 * are thrown on.
 */
import type { CatalogFormat, CatalogStrategy, Fields, ProviderDescriptor } from '#bridge';
import { idList, isRecord, listOf } from '#services/base';
import { getClientForProvider, providerApiKey } from '../endpoints/clients';
import { requireProvider } from '../endpoints/resolve-provider';
import { hideKey, providerFetch, QUICK_TIMEOUT_MS } from '../endpoints/transport';

const ANTHROPIC_VERSION = '2023-06-01';

export class ModelCatalogUnsupportedError extends Error {
  override name = 'ModelCatalogUnsupportedError';

  constructor(label: string) {
    super(`${label} does not expose a compatible chat model catalog.`);
  }
}

/** The ids of the models that the provider offers right now, sorted. */
export async function listLiveModelIds(providerId: string): Promise<string[]> {
  const provider = requireProvider(providerId);
  const { catalog } = provider;
  // Comes before the key is read, so this answer does not depend on a stored key.
  if (catalog?.kind === 'unsupported') throw new ModelCatalogUnsupportedError(provider.label);
  const key = providerApiKey(provider);
  try {
    // The `await` has to stay inside the `try`: a bare promise would reject after the block was
    // left, and the key would remain in the error.
    if (catalog?.kind === 'url') return normalizeCatalogPayload(await fetchCatalog(catalog, key), catalog.format);
    return normalizeCatalogPayload(await fetchModelList(provider), 'openai');
  } catch (error) {
    hideKey(error, key);
    throw error;
  }
}

async function fetchModelList(provider: ProviderDescriptor): Promise<unknown> {
  const client = getClientForProvider(provider.id);
  // Anthropic takes a bearer token for chats, but not for its model list.
  const headers =
    provider.id === 'anthropic' ? { 'x-api-key': client.apiKey, 'anthropic-version': ANTHROPIC_VERSION } : {};
  // Parsed here because the library takes any web page for an empty list, which would pass as a working key.
  const response = await client.models.list({ headers, timeout: QUICK_TIMEOUT_MS }).asResponse();
  return response.json();
}

async function fetchCatalog({ url, auth }: Extract<CatalogStrategy, { kind: 'url' }>, key: string): Promise<unknown> {
  const response = await providerFetch(url, {
    headers: {
      Accept: 'application/json',
      ...(auth === 'bearer' && { Authorization: `Bearer ${key}` }),
      ...(auth === 'x-api-key' && { 'X-Api-Key': key }),
    },
    signal: AbortSignal.timeout(QUICK_TIMEOUT_MS),
  });
  if (response.ok) return response.json();
  // Nobody reads the body of a failed answer, and cancelling it frees the connection.
  await response.body?.cancel();
  throw httpCatalogError(response);
}

function httpCatalogError({ status, statusText }: Response): Error {
  // The status is also set as a field, like on the library's own errors, so callers need not parse
  // the message.
  return Object.assign(new Error(`Model catalog request failed (HTTP ${status} ${statusText}).`), { status });
}

function normalizeCatalogPayload(payload: unknown, format: CatalogFormat): string[] {
  // Some providers of the OpenAI kind leave out the wrapping object.
  const rows = listOf(format === 'openai' && isRecord(payload) ? payload.data : payload).filter(isRecord);
  const ids =
    format === 'deepinfra' ? rows.filter(isLiveTextModel).map((row) => row.model_name) : rows.map((row) => row.id);
  return idList(ids).sort();
}

function isLiveTextModel(row: Fields): boolean {
  // A missing `deprecated` counts like null. Any other value, even 0, marks the model as
  // withdrawn.
  return (row.deprecated ?? null) === null && [row.reported_type, row.type].includes('text-generation');
}
