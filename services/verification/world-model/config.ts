import { asString, DEFAULT_APP_SETTINGS, type Fields } from '#bridge';

/** Each mode does everything that those before it do. */
const MODES = ['off', 'verify', 'repair', 'full'] as const;
const MAX_COUNT = 25;

type WorldModelMode = (typeof MODES)[number];

interface WorldModelConfig {
  mode: WorldModelMode;
  /** How often the gate steps in during one turn before it stands aside. At 0 it never does, and repairs nothing. */
  repairBudget: number;
  /** How often a turn may be sent back to work. At 0 no goals are extracted. */
  followThroughRounds: number;
  /** Null for the turn's own model. */
  extractionModel: string | null;
}

export function resolveWorldModelConfig(settings: Fields | null): WorldModelConfig {
  const count = (key: 'worldModelRepairBudget' | 'worldModelFollowThroughRounds') => {
    const stored = settings?.[key];
    if (typeof stored !== 'number' || Number.isNaN(stored)) return DEFAULT_APP_SETTINGS[key];
    return Math.min(Math.max(Math.floor(stored), 0), MAX_COUNT);
  };
  const extractionModel = asString(settings?.worldModelExtractionModel);
  return {
    mode: MODES.find((mode) => mode === settings?.workspaceWorldModel) ?? DEFAULT_APP_SETTINGS.workspaceWorldModel,
    repairBudget: count('worldModelRepairBudget'),
    followThroughRounds: count('worldModelFollowThroughRounds'),
    extractionModel: extractionModel?.trim() ? extractionModel : null,
  };
}

export function modeAtLeast(mode: WorldModelMode, floor: WorldModelMode): boolean {
  return MODES.indexOf(mode) >= MODES.indexOf(floor);
}
