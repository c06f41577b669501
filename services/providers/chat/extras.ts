import type { Fields, ModelDescriptor } from '#bridge';
import { buildOpenRouterChatExtras, readOpenRouterRouting } from '../models/openrouter';

/** The members of a chat request that only this model's provider understands. */
export function providerChatExtras({ provider, apiModelId }: ModelDescriptor): Fields {
  if (provider === 'minimax') return { reasoning_split: true };
  if (provider === 'openrouter') return buildOpenRouterChatExtras(apiModelId, readOpenRouterRouting());
  return {};
}

/** The request member that limits the answer's length. OpenAI's newer models refuse the name that all others take. */
export function tokenLimit(
  providerId: string,
  maxTokens: number | undefined,
): { max_tokens?: number; max_completion_tokens?: number } {
  if (maxTokens === undefined) return {};
  return providerId === 'openai' ? { max_completion_tokens: maxTokens } : { max_tokens: maxTokens };
}
