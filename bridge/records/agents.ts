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

export type AgentRunOutput = Pick<AgentRun, 'resultText' | 'error'>;

export type TaskStopResult =
  | { stopped: true; wasLive: true; childrenAborted: number }
  // It was stored as running, but no work of this process stood behind it.
  | { stopped: true; wasLive: false }
  | { stopped: false; wasLive: false; status: AgentRunStatus };

/** Sent when a run starts and when it ends. The optional fields belong to the end. */
export interface AgentRunEvent
  extends Pick<AgentRun, 'agentType' | 'label' | 'parentConvId' | 'parentRunId' | 'status' | 'startedAt'> {
  runId: string;
  background: boolean;
  finishedAt?: number;
  resultText?: string;
  error?: string;
  worktreePath?: string | null;
}

/** The ledger entry of one orchestrated run: what it was granted, and what it spent. */
export interface AgentIdentity {
  id: string;
  label: string;
  /** The tool that orchestrates the run. */
  agentType: string;
  scopeKind: 'conversation' | 'loop' | 'workflow' | 'outcome';
  scopeId: string | null;
  requestedTools: string[];
  /** A requested tool that is missing here was refused. */
  grantedTools: string[];
  status: 'pending' | 'active' | 'revoked';
  /** A ceiling of 0 is no ceiling. */
  tokensCeiling: number;
  wallMsCeiling: number;
  tokensSpent: number;
  wallMsSpent: number;
  createdAt: number;
  revokedAt: number | null;
}
