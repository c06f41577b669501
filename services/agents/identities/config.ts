/*
 * Gathers the orchestration settings into one object, read anew at each call, with unusable
 * ceilings replaced by the app's defaults.
 */
import { DEFAULT_APP_SETTINGS } from '#bridge';
import { readSetting } from '#services/settings';

/** A ceiling of 0 is no ceiling. */
export interface OrchestrationConfig {
  enabled: boolean;
  maxTokensPerRun: number;
  maxWallclockMs: number;
  maxCandidates: number;
  /** Empty when there is no advisor. */
  advisorModel: string;
}

export function readOrchestrationConfig(): OrchestrationConfig {
  return {
    enabled: readSetting('orchestrationEnabled'),
    maxTokensPerRun: readCeiling('orchMaxTokensPerRun'),
    maxWallclockMs: readCeiling('orchMaxWallclockMs'),
    maxCandidates: readCeiling('orchMaxCandidates'),
    advisorModel: readSetting('orchAdvisorModel').trim(),
  };
}

function readCeiling(name: 'orchMaxTokensPerRun' | 'orchMaxWallclockMs' | 'orchMaxCandidates'): number {
  const value = readSetting(name);
  // 0 has to pass, since it means no ceiling. A stored -1 fails the test and gives the default, as
  // does NaN.
  return value >= 0 ? value : DEFAULT_APP_SETTINGS[name];
}
