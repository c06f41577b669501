/** Begins the message of a wake-up. The rest of that line is the reason. */
export const WAKEUP_PREFIX = '[scheduled wake-up]';

type LoopWakeupStatus = 'pending' | 'fired' | 'cancelled' | 'error';

/** A prompt that is sent to a task at a later time. Times are epoch milliseconds. */
export interface LoopWakeup {
  id: string;
  conversationId: string;
  fireAt: number;
  prompt: string;
  reason: string | null;
  status: LoopWakeupStatus;
  createdAt: number;
  /** When it fired, was cancelled or failed. */
  firedAt: number | null;
  error: string | null;
}

export interface LoopWakeupInput {
  conversationId: string;
  delaySeconds: number;
  prompt: string;
  reason?: string | null;
}

export interface LoopWakeupFilter {
  conversationId?: string;
  status?: LoopWakeupStatus | LoopWakeupStatus[];
  /** 100 when absent, 500 at most. */
  limit?: number;
  /** Without it, the one that is due first comes first. */
  newestFirst?: boolean;
}

export type LoopMode = 'interval' | 'self_paced' | 'autonomous';
export type LoopStatus = 'running' | 'paused' | 'stopped' | 'done' | 'error';

/** Unattended work over a backlog, one turn of its task for each item. A ceiling of null is none. */
export interface Loop {
  id: string;
  conversationId: string;
  mode: LoopMode;
  status: LoopStatus;
  /** Stands at the head of every iteration's prompt. */
  instruction: string | null;
  model: string | null;
  intervalSeconds: number | null;
  maxIterations: number | null;
  /** The ceiling of `activeMs`. */
  maxWallclockMs: number | null;
  tokenBudget: number | null;
  /** Iterations finished, failed ones included. */
  iteration: number;
  tokensUsed: number;
  /** The time spent inside iterations. */
  activeMs: number;
  startedAt: number | null;
  lastIterationAt: number | null;
  /** A running loop without one is due at once. */
  nextFireAt: number | null;
  stopReason: string | null;
  createdAt: number;
  updatedAt: number;
}

export interface LoopInput {
  mode: LoopMode;
  /** Without it the loop gets a task of its own. */
  conversationId?: string;
  instruction?: string;
  model?: string;
  intervalSeconds?: number;
  tasks?: string[];
}

export interface LoopFilter {
  conversationId?: string;
  status?: LoopStatus | LoopStatus[];
  limit?: number;
}

export interface LoopBacklogItem {
  id: string;
  loopId: string;
  position: number;
  task: string;
  status: 'pending' | 'in_progress' | 'done' | 'skipped' | 'error';
  /** The model's summary, or the error of a failed iteration. */
  result: string | null;
  createdAt: number;
  startedAt: number | null;
  finishedAt: number | null;
}

/** One attempt at an iteration. */
export interface LoopRun {
  id: string;
  loopId: string;
  iteration: number;
  backlogId: string | null;
  startedAt: number;
  finishedAt: number | null;
  status: 'running' | 'done' | 'error' | 'timeout';
  /** Estimated, and only for a run that is done. */
  tokensUsed: number | null;
  createdAt: number;
}
