import type { Fields, ModelDescriptor } from '#bridge';
import { buildOpenRouterChatExtras, readOpenRouterRouting } from './openrouter';

/** The members of a chat request that only this model's provider understands. */
export function providerChatExtras({ provider, apiModelId }: ModelDescriptor): Fields {
  if (provider === 'minimax') return { reasoning_split: true };
  if (provider === 'openrouter') return buildOpenRouterChatExtras(apiModelId, readOpenRouterRouting());
  return {};
}
