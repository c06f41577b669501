import { type Fields, type ModelDescriptor, OPENROUTER_AUTO_ID } from '#bridge';
import { asPositiveInt, asString, isRecord } from '#services/base';
import { readSetting } from '#services/settings';
import { requireKnownModelProvider } from '../endpoints/resolve-provider';
import { MODEL_CATALOG, RETIRED_MODEL_MAP } from './model-catalog';
import { OPENROUTER_AUTO_ALIAS, OPENROUTER_AUTO_DESCRIPTOR } from './openrouter';

/** In tokens, for a custom model that states none. */
export const DEFAULT_CONTEXT_WINDOW = 65_536;

/** A custom model shadows every other of its id. For a retired id the answer bears the id of its replacement. */
export function resolveModel(id: string): ModelDescriptor {
  const custom = readCustomModelDescriptors().find((model) => model.id === id);
  if (custom) {
    // Falling back to a built-in model would send the task to a provider that the user did not choose.
    requireKnownModelProvider(custom.provider);
    return custom;
  }
  if (id === OPENROUTER_AUTO_ID || id === OPENROUTER_AUTO_ALIAS) return OPENROUTER_AUTO_DESCRIPTOR;

  const builtIn = catalogRow(id) ?? catalogRow(RETIRED_MODEL_MAP.get(id));
  if (!builtIn)
    throw new Error(`Unknown model '${id}'. Select an available model or restore its custom configuration.`);
  return builtIn;
}

export function getProviderForModel(id: string): string {
  return resolveModel(id).provider;
}

function catalogRow(id: string | undefined): ModelDescriptor | undefined {
  return MODEL_CATALOG.find((model) => model.id === id);
}

function readCustomModelDescriptors(): ModelDescriptor[] {
  return readSetting('customModels')
    .filter(isRecord)
    .map(describeCustomModel)
    .filter((model) => model.id !== '');
}

export function describeCustomModel(entry: Fields): ModelDescriptor {
  const id = asString(entry.id) ?? '';
  const provider = asString(entry.provider) ?? '';
  const apiModelId = asString(entry.apiModelId) ?? id;
  // The copy of a built-in model is still that model: it reasons the same way and needs the same limits.
  const original = MODEL_CATALOG.find((model) => model.provider === provider && model.apiModelId === apiModelId);
  return {
    id,
    name: asString(entry.name) ?? id,
    provider,
    apiModelId,
    contextWindow: typeof entry.contextWindow === 'number' ? entry.contextWindow : DEFAULT_CONTEXT_WINDOW,
    supportsTools: entry.supportsTools === true,
    supportsVision: entry.supportsVision === true,
    isReasoner: asFlag(entry.isReasoner) ?? original?.isReasoner,
    defaultMaxTokens: asPositiveInt(entry.defaultMaxTokens) ?? original?.defaultMaxTokens,
    reasoningCapOnToolUse: asFlag(entry.reasoningCapOnToolUse) ?? original?.reasoningCapOnToolUse,
    tier: 'pro',
    description: 'Custom model.',
  };
}

function asFlag(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}
