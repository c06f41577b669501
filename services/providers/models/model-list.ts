/*
 * Builds the list of selectable models from the catalog, the stored custom entries and OpenRouter
 * Auto. The catalog part is computed once at load, while settings and keys are read on each call,
 * so an edit shows in the next list.
 */
import { type Fields, type ModelListEntry, OPENROUTER_AUTO_ID } from '#bridge';
import { isRecord } from '#services/base';
import { hasKey, readSetting } from '#services/settings';
import { MODEL_CATALOG } from './model-catalog';
import { OPENROUTER_AUTO_DESCRIPTOR } from './openrouter';
import { describeCustomModel } from './resolve-model';

const BUILTIN_MODELS: ModelListEntry[] = MODEL_CATALOG.map(
  ({ apiModelId, defaultMaxTokens, reasoningCapOnToolUse, ...shown }) => shown,
);

/** What the model picker offers. A custom model hides the built-in one of its id. */
export function combinedModels(): ModelListEntry[] {
  const custom = readCustomModels();
  const customIds = new Set(custom.map(({ id }) => id));
  const models = [...BUILTIN_MODELS.filter(({ id }) => !customIds.has(id)), ...custom];
  // A custom entry with the same id suppresses this one, so the id is not listed twice.
  if (hasKey('openrouter') && !customIds.has(OPENROUTER_AUTO_ID)) {
    models.push({ ...OPENROUTER_AUTO_DESCRIPTOR, custom: true });
  }
  return models;
}

function readCustomModels(): ModelListEntry[] {
  return readSetting('customModels')
    .filter(isListable)
    .map((entry) => ({ ...entry, isReasoner: describeCustomModel(entry).isReasoner, custom: true }));
}

/**
 * Stricter than resolution: an entry with only an id and a provider still resolves, but is not
 * listed.
 */
function isListable(entry: unknown): entry is Fields & ModelListEntry {
  if (!isRecord(entry)) return false;
  return typeof entry.id === 'string' && typeof entry.name === 'string' && typeof entry.contextWindow === 'number';
}
