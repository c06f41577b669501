import type { TaskEvent } from './common';

export type ResearchStage =
  | 'planning'
  | 'searching'
  | 'reading'
  | 'extracting-claims'
  | 'corroborating'
  | 'synthesizing'
  | 'writing-artifact'
  | 'done'
  | 'cancelled'
  | 'failed';

export interface ResearchEvent extends TaskEvent {
  runId: string;
}

/** One snapshot of a deep-research run. */
export interface ResearchProgress extends ResearchEvent {
  stage: ResearchStage;
  sourcesFound: number;
  sourcesFetched: number;
  claimsExtracted: number;
  claimsAccepted: number;
  claimsDisputed: number;
  elapsedMs: number;
  error?: string;
}
