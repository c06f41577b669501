/*
 * Describes OpenRouter's automatic model and turns the stored routing preferences into extra
 * request fields. `readOpenRouterRouting` normalizes the settings, and `buildOpenRouterChatExtras`
 * works only from its arguments, leaving out whatever has no effect.
 */
import { type Fields, type ModelDescriptor, OPENROUTER_AUTO_ID } from '#bridge';
import { idList } from '#services/base';
import { readSetting } from '#services/settings';

export const OPENROUTER_AUTO_ALIAS = 'openrouter-auto';

export const OPENROUTER_AUTO_DESCRIPTOR: ModelDescriptor = {
  id: OPENROUTER_AUTO_ID,
  name: 'OpenRouter Auto',
  provider: 'openrouter',
  apiModelId: OPENROUTER_AUTO_ID,
  contextWindow: 200_000,
  supportsTools: true,
  supportsVision: true,
  tier: 'pro',
  description: 'OpenRouter auto-router. A session may stick to one upstream model; prompt cache can miss across swaps.',
};

const SORTS = ['default', 'price', 'latency', 'throughput'] as const;

interface OpenRouterRouting {
  /** Models to try when the chosen one fails. */
  fallbacks: string[];
  sort: (typeof SORTS)[number];
  /** Upstream providers to prefer. */
  order: string[];
  /** Upstream providers to skip. */
  ignore: string[];
}

/**
 * An unknown sort counts as 'default', so a misspelt setting adds nothing to the request.
 */
export function readOpenRouterRouting(): OpenRouterRouting {
  return {
    fallbacks: idList(readSetting('openrouterFallbacks')),
    sort: SORTS.find((sort) => sort === readSetting('openrouterProviderSort')) ?? 'default',
    order: idList(readSetting('openrouterProviderOrder')),
    ignore: idList(readSetting('openrouterProviderIgnore')),
  };
}

export function buildOpenRouterChatExtras(apiModelId: string, routing: OpenRouterRouting): Fields {
  const { fallbacks, sort, order, ignore } = routing;
  // The chosen model is no fallback for itself.
  const models = fallbacks.filter((id) => id !== apiModelId.trim());
  // Spreading `false` adds no member. With sort 'price' and two empty lists this is `{ sort:
  // 'price' }`; with 'default' it is empty, and `provider` is then omitted below.
  const provider = {
    ...(sort !== 'default' && { sort }),
    ...(order.length > 0 && { order }),
    ...(ignore.length > 0 && { ignore }),
  };
  return { ...(models.length > 0 && { models }), ...(Object.keys(provider).length > 0 && { provider }) };
}
