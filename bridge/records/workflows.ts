/** What a script declares about itself. */
export interface WorkflowMeta {
  name: string;
  description: string;
  whenToUse?: string;
  phases?: { title: string; detail?: string }[];
}

export interface WorkflowLibraryEntry {
  /** Unique in the library. */
  name: string;
  description: string;
  origin: 'builtin' | 'user';
}

export interface SavedWorkflow extends WorkflowLibraryEntry {
  filePath: string;
}

export interface WorkflowListing {
  live: { runId: string; status: 'running' }[];
  /** Sorted by name. */
  library: WorkflowLibraryEntry[];
}

export interface InlineWorkflowInput {
  script: string;
  args?: unknown;
  budgetTotal?: number | null;
  concurrencyCap?: number;
  timeoutMs?: number;
}

export interface WorkflowAgentStep {
  /** Known only once the agent has completed a live run. */
  agentRunId?: string;
  agentType?: string;
  label?: string;
  phase?: string;
}

export interface WorkflowAgentOutcome {
  status: 'done' | 'error' | 'aborted';
  durationMs?: number;
  tokensUsedEstimate?: number;
  tier?: string;
  error?: string;
}

export type WorkflowProgressEvent = { runId: string } & WorkflowProgress;

export type WorkflowProgress =
  | { kind: 'started'; label?: string }
  | { kind: 'phase'; phase: string }
  | { kind: 'log'; message: string; phase?: string }
  | ({ kind: 'agent:start' } & WorkflowAgentStep)
  // A cached result is replayed from the run's journal, and has no start event.
  | ({ kind: 'agent:finish'; message?: 'cached' } & WorkflowAgentStep & WorkflowAgentOutcome)
  | { kind: 'tokens'; tier: string; tokensUsedEstimate: number; budgetByTier: Record<string, number> }
  | { kind: 'finished'; durationMs: number; finalResult?: unknown }
  | { kind: 'errored'; error: string };
