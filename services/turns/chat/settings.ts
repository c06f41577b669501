import type { ModelParams } from '#bridge';
import { fieldsOf } from '#services/base';
import { readSetting } from '#services/settings';

/** The user's settings for one model. A value of the wrong kind counts as not set. */
export function loadModelConfig(model: string): { params: ModelParams; systemPromptOverride?: string } {
  const { temperature, topP, maxTokens, systemPromptOverride } = fieldsOf(readSetting('modelConfig')[model]);
  const asNumber = (value: unknown) => (typeof value === 'number' ? value : undefined);
  return {
    params: { temperature: asNumber(temperature), topP: asNumber(topP), maxTokens: asNumber(maxTokens) },
    systemPromptOverride: typeof systemPromptOverride === 'string' ? systemPromptOverride : undefined,
  };
}

/** In coding mode the coding skills follow those that the user switched on. */
export function mergeAgenticSkillIds(activeSkillIds: string[]): string[] {
  const codingSkills = readSetting('agenticCodingMode') ? readSetting('agenticCodingSkills') : [];
  return [...activeSkillIds, ...new Set(codingSkills.filter((id) => !activeSkillIds.includes(id)))];
}
