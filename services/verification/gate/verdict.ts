import type { AnalysisRequirement } from './analysis';

const VERDICT_VIOLATION_CAP = 5;

export interface WorldModelViolation extends Omit<AnalysisRequirement, 'kind' | 'path'> {
  kind: AnalysisRequirement['kind'] | 'malformed-patch';
  /** Absent for a malformed patch. */
  path?: string;
  /** What was found instead. */
  evidence: string;
  /** What the model should do. */
  fix: string;
  repairable: boolean;
  /** The first hunk that does not apply, counted from 0. */
  hunkIndex?: number;
}

export interface WorldModelVerdict {
  /** No violation is blocking. */
  applicable: boolean;
  violations: WorldModelViolation[];
}

export function isBlocking({ severity }: WorldModelViolation): boolean {
  return severity === 'blocking';
}

/** What the model reads in place of the call's output. */
export function verdictToolResult(tool: string, { violations }: WorldModelVerdict): string {
  const shown = violations
    .toSorted((a, b) => Number(isBlocking(b)) - Number(isBlocking(a)))
    .slice(0, VERDICT_VIOLATION_CAP);
  return JSON.stringify({
    error: 'world_model_precondition_failed',
    tool,
    omitted_violations: violations.length - shown.length || undefined,
    violations: shown.map(({ kind, path, severity, evidence, hunkIndex, fix }) => {
      return { kind, path, severity, evidence, hunk: hunkIndex === undefined ? undefined : hunkIndex + 1, fix };
    }),
    hint: 'The call was NOT executed. Fix the first blocking violation using the evidence given — do not re-issue the identical call.',
  });
}

/** What the model reads for every other call of a refused batch. */
export function batchNotExecutedResult(violationIndex: number, violationTool: string): string {
  return JSON.stringify({
    error: 'batch_not_executed',
    reason: `Call ${violationIndex + 1} (${violationTool}) failed world-model validation, so NOTHING in this batch was executed. Fix that call using its verdict and re-issue the batch.`,
  });
}
