// The state of one run, which the engine, the steps and the script's other operations share.

import type { AskUserAnswer, AskUserInput, MemoryFile, WorkflowProgress, WorkflowProgressEvent } from '#bridge';
import type { ForkAgentDeps } from '../../subagents/fork';
import type { BudgetTracker } from '../script/budget';
import { type AgentRecord, appendJournalRecord, type WorkflowJournalRecord } from '../script/journal';
import type { Semaphore } from './semaphore';

/** All that a run can reach. Values of the script arrive unchecked. */
export interface WorkflowDeps {
  forkDeps: ForkAgentDeps;
  progress(event: WorkflowProgressEvent): void;
  loadNamedWorkflow(name: string): Promise<string>;
  memory: { list(filter: unknown): MemoryFile[]; write(input: unknown): MemoryFile; delete(name: string): boolean };
  askUser(input: AskUserInput, signal: AbortSignal): Promise<AskUserAnswer>;
}

export interface Run {
  id: string;
  deps: WorkflowDeps;
  /** Of a nested run. Its steps take the parent's slots, and count against the parent's cap and budget too. */
  parent?: Run;
  /** Fires at an abort, and at the end of the run for whatever the script has left behind. */
  signal: AbortSignal;
  stepSlots: Semaphore;
  childSlots: Semaphore;
  budget: BudgetTracker;
  /** The steps of this run and of its children. */
  agentCount: number;
  /** Counts only the run's own steps. */
  nextSeq: number;
  phase?: string;
  journalPath?: string;
  /** The steps of the run that is resumed. Emptied by the first step that differs. */
  reusable: AgentRecord[];
}

export class WorkflowAbortError extends Error {
  override name = 'WorkflowAbortError';
  constructor(message = 'workflow aborted') {
    super(message);
  }
}

export function report(run: Run, progress: WorkflowProgress): void {
  try {
    run.deps.progress({ runId: run.id, ...progress });
  } catch (error) {
    console.error('[workflow-runner] progress() threw (continuing):', error);
  }
}

export function journal({ journalPath }: Run, record: WorkflowJournalRecord): void {
  if (journalPath) appendJournalRecord(journalPath, record);
}
