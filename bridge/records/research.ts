import type { TaskEvent } from './common';

/** How many queries a run plans, and how many sources it reads. */
export const RESEARCH_DEPTHS = ['quick', 'standard', 'exhaustive'] as const;
export type ResearchDepth = (typeof RESEARCH_DEPTHS)[number];

export interface ResearchStartRequest extends TaskEvent {
  question: string;
  /** "standard" when absent. */
  depth?: ResearchDepth;
}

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

export interface ActiveResearchRun extends ResearchEvent {
  startedAt: number;
  lastProgress: ResearchProgress;
}

export interface DeepResearchOutcome extends ResearchEvent {
  artifactPath: string;
  filename: string;
  /** The report's first paragraph. */
  summary: string;
  markdown: string;
  /** The sources that the report cites. */
  sourceCount: number;
  acceptedCount: number;
  singleSourceCount: number;
  disputedCount: number;
  providersUsed: string[];
  elapsedMs: number;
}
