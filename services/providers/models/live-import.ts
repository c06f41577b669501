import type { CustomModelInput, Fields } from '#bridge';
import { asString, idList } from '#services/base';
import { MODEL_CATALOG, RETIRED_MODEL_MAP } from './model-catalog';
import { OPENROUTER_AUTO_ALIAS, OPENROUTER_AUTO_DESCRIPTOR } from './openrouter';
import { DEFAULT_CONTEXT_WINDOW } from './resolve-model';

const MAX_IMPORTED_IDS = 2000;

/**
 * The custom models to add for ids of a provider's live list. A custom model shadows every other of its id,
 * so an import never takes an id that already means something: stored tasks would go to another provider.
 */
export function buildLiveModelImports(provider: string, requested: unknown[], customModels: Fields[]) {
  const existing = [...MODEL_CATALOG, OPENROUTER_AUTO_DESCRIPTOR, ...customModels];
  const taken = new Set([...existing.map(({ id }) => id), ...RETIRED_MODEL_MAP.keys(), OPENROUTER_AUTO_ALIAS]);
  const known = new Set(
    existing.filter((model) => model.provider === provider).map((model) => asString(model.apiModelId) ?? model.id),
  );

  const ids = idList(requested).slice(0, MAX_IMPORTED_IDS);
  const additions = ids
    .filter((apiModelId) => !known.has(apiModelId))
    .map(
      (apiModelId): Required<CustomModelInput> => ({
        id: takeId(taken, provider, apiModelId),
        name: apiModelId,
        apiModelId,
        provider,
        contextWindow: DEFAULT_CONTEXT_WINDOW,
        supportsTools: false,
        supportsVision: false,
      }),
    );
  return { additions, skipped: ids.length - additions.length };
}

function takeId(taken: Set<unknown>, provider: string, apiModelId: string): string {
  const prefixed = `${provider}:${apiModelId}`;
  let id = taken.has(apiModelId) ? prefixed : apiModelId;
  for (let counter = 2; taken.has(id); counter++) id = `${prefixed}:${counter}`;
  taken.add(id);
  return id;
}
