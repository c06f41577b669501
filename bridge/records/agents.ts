export type AgentRunStatus = 'running' | 'done' | 'error' | 'aborted';

/** One run of a sub-agent. Times are epoch milliseconds. */
export interface AgentRun {
  id: string;
  /** Null for a run without a task, such as a step of a workflow. */
  parentConvId: string | null;
  parentRunId: string | null;
  agentType: string;
  label: string;
  status: AgentRunStatus;
  startedAt: number;
  finishedAt: number | null;
  resultText: string | null;
  error: string | null;
  worktreePath: string | null;
  background: boolean;
  tokensEst: number;
  toolCalls: number;
}

/** An absent field does not filter; null asks for the runs without such a parent. */
export interface AgentRunFilter {
  status?: AgentRunStatus | AgentRunStatus[];
  parentConvId?: string | null;
  parentRunId?: string | null;
  background?: boolean;
  limit?: number;
}
