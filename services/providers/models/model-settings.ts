// The user's choices among the models: the active one, and those added by hand or imported.

import { type CustomModelInput, DEFAULT_APP_SETTINGS, type LiveImportResult, type ModelListEntry } from '#bridge';
import { asString, isRecord, trimmedText } from '#services/base';
import { patchSettings, readSetting, updateSettings } from '#services/settings';
import { requireKnownModelProvider, requireProvider } from '../endpoints/resolve-provider';
import { buildLiveModelImports } from './live-import';
import { combinedModels } from './model-list';
import { DEFAULT_CONTEXT_WINDOW, resolveModel } from './resolve-model';

export function getActiveModel(): string {
  const id = asString(readSetting('defaultModel')) ?? DEFAULT_APP_SETTINGS.defaultModel;
  try {
    return resolveModel(id).id;
  } catch {
    // The user should see which model went missing, not find another one chosen.
    return id;
  }
}

export function setActiveModel(id: string): void {
  patchSettings({ defaultModel: resolveModel(id).id });
}

/** Replaces a custom model of the same id. At the same provider it keeps its `apiModelId` unless another is given. */
export function addCustomModel(input: Partial<CustomModelInput> | undefined): ModelListEntry[] {
  const id = trimmedText(input?.id);
  if (!input || !id) throw new Error('Model id is required');
  const name = trimmedText(input.name);
  if (!name) throw new Error('Model display name is required');

  const { contextWindow } = input;
  const added = {
    id,
    name,
    provider: requireKnownModelProvider(input.provider),
    contextWindow: typeof contextWindow === 'number' && contextWindow > 0 ? contextWindow : DEFAULT_CONTEXT_WINDOW,
    supportsTools: Boolean(input.supportsTools),
    supportsVision: Boolean(input.supportsVision),
  };
  const hasId = (entry: unknown) => isRecord(entry) && trimmedText(entry.id) === id;
  return changeCustomModels((stored) => {
    const replaced = stored.filter(isRecord).find((entry) => hasId(entry) && entry.provider === added.provider);
    const apiModelId = trimmedText(input.apiModelId) || trimmedText(replaced?.apiModelId) || id;
    return [...stored.filter((entry) => !hasId(entry)), { ...added, apiModelId }];
  });
}

export function removeCustomModel(id: string): ModelListEntry[] {
  return changeCustomModels((stored) => stored.filter((entry) => !isRecord(entry) || entry.id !== id));
}

export function importLiveModels(provider: string, ids: unknown): LiveImportResult {
  requireProvider(provider);
  if (!Array.isArray(ids)) throw new Error('Model ids must be an array.');
  let counts = { imported: 0, skipped: 0 };
  const models = changeCustomModels((stored) => {
    const { additions, skipped } = buildLiveModelImports(provider, ids, stored.filter(isRecord));
    counts = { imported: additions.length, skipped };
    return [...stored, ...additions];
  });
  return { ...counts, models };
}

/** `change` sees malformed entries too: what the user wrote by hand is theirs to mend, not ours to drop. */
function changeCustomModels(change: (stored: unknown[]) => unknown[]): ModelListEntry[] {
  updateSettings((settings) => {
    const stored = settings.customModels ?? [];
    if (!Array.isArray(stored)) throw new Error('"customModels" in settings.json is not a list.');
    return { ...settings, customModels: change(stored) };
  });
  return combinedModels();
}
