// What a run has spent, by the tier of the model that it was spent on.

export type ModelTier = 'cheap' | 'pro' | 'unknown';

/** A script may name a tier in place of a model. */
const TIER_MODEL_MAP = new Map([
  ['cheap', 'deepseek-v4-flash'],
  ['pro', 'deepseek-v4-pro'],
]);

export function resolveModelId(idOrTier: string | undefined, defaultModel: string): string {
  return idOrTier ? (TIER_MODEL_MAP.get(idOrTier) ?? idOrTier) : defaultModel;
}

export function tierOfModel(modelId: string): ModelTier {
  if (/flash|haiku|mini|gemma|-v3-|^cheap$/i.test(modelId)) return 'cheap';
  return /pro|opus|sonnet|reasoning/i.test(modelId) ? 'pro' : 'unknown';
}

export type BudgetTracker = ReturnType<typeof makeBudgetTracker>;

/** A total of null is no budget. */
export function makeBudgetTracker(total: number | null) {
  const sums: Record<ModelTier, number> = { cheap: 0, pro: 0, unknown: 0 };
  const spent = () => sums.cheap + sums.pro + sums.unknown;
  return {
    total,
    spent,
    remaining: () => (total === null ? Number.POSITIVE_INFINITY : Math.max(0, total - spent())),
    byTier: () => ({ ...sums }),
    record(modelId: string, tokens: number): void {
      if (tokens > 0) sums[tierOfModel(modelId)] += tokens;
    },
  };
}
