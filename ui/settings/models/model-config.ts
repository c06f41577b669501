import type { ModelConfig } from '#bridge';
import { updateSettings } from '../controls';

export const DEFAULT_MODEL_CONFIG: ModelConfig = { temperature: 1, topP: 1, maxTokens: null, systemPromptOverride: '' };

/**
 * Stores only what differs from the defaults. Whatever is stored is sent, and some models refuse a request that
 * names a temperature or a top-p at all.
 */
export function writeConfig(modelId: string, change: Partial<ModelConfig>): void {
  void updateSettings(({ modelConfig }) => {
    const { [modelId]: stored, ...others } = modelConfig ?? {};
    const defaults = new Map(Object.entries(DEFAULT_MODEL_CONFIG));
    const fields = Object.entries({ ...stored, ...change }).filter(([field, value]) => value !== defaults.get(field));
    return { modelConfig: fields.length > 0 ? { ...others, [modelId]: Object.fromEntries(fields) } : others };
  });
}
