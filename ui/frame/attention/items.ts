/*
 * Turns four sources into one list of items with a common shape: pending approvals, the last
 * outcome of each task's turns, finished agent runs and failed wake-ups. `taskAttention` drops
 * what has been read, removes duplicates and sorts by urgency. It keeps no state, so the same
 * sources give the same list.
 */
import type { AgentRun, ApprovalRequest, LoopWakeup } from '#bridge';
import type { ConversationFollowUpState, RightPanelToolId } from '#ui/state';

/** The most urgent first. */
const KINDS = ['approval', 'failure', 'completion'] as const;

export interface AttentionItem {
  /**
   * The prefix keeps sources apart, as in `turn:7` and `agent:7`. `readIds` holds these same
   * strings, so a new format would make read completions unread again.
   */
  id: string;
  /** The task to open. */
  owner?: string;
  kind: (typeof KINDS)[number];
  title: string;
  detail: string;
  /** The tool to open beside the task. */
  destination?: RightPanelToolId;
}

interface AttentionSources {
  approvals: ApprovalRequest[];
  /** By task id. */
  turns: Record<string, ConversationFollowUpState>;
  agents: AgentRun[];
  wakeups: LoopWakeup[];
  readIds: string[];
}

/** What waits for the user, in all tasks. */
export function taskAttention({ approvals, turns, agents, wakeups, readIds }: AttentionSources): AttentionItem[] {
  const read = new Set(readIds);
  // Only completions can be read away; approvals and failures stay until their source changes.
  const items = [
    ...approvals.map(approvalItem),
    ...Object.entries(turns).flatMap(([taskId, state]) => turnItem(taskId, state) ?? []),
    ...agents.filter(({ status }) => status === 'done' || status === 'error').map(agentItem),
    ...wakeups.filter(({ status }) => status === 'error').map(wakeupItem),
  ].filter(({ id, kind }) => kind !== 'completion' || !read.has(id));
  // For a repeated id the later item wins but keeps the place of the first.
  const unique = new Map(items.map((item) => [item.id, item]));
  // Approval is 0, failure 1 and completion 2. The sort is stable, so items of one kind keep the
  // order of their sources.
  return [...unique.values()].sort((a, b) => KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind));
}

function approvalItem({ callId, conversationId: owner, name }: ApprovalRequest): AttentionItem {
  return { id: `approval:${callId}`, owner, kind: 'approval', title: name, detail: 'Waiting for your decision' };
}

function turnItem(owner: string, { activeTurn, lastOutcome }: ConversationFollowUpState): AttentionItem | undefined {
  // While a new turn runs, the outcome of the one before is not reported.
  if (activeTurn || !lastOutcome) return;
  const { turnId, status, persisted } = lastOutcome;
  const id = `turn:${turnId}`;
  const failure = (detail: string): AttentionItem => ({
    id,
    owner,
    kind: 'failure',
    title: 'Task needs review',
    detail,
  });
  // Comes before the status, so a completed turn that was not saved counts as a failure. A status
  // that none of these checks names yields no item.
  if (!persisted) return failure('Outcome could not be saved');
  if (status === 'failed' || status === 'interrupted') return failure(status);
  if (status === 'completed')
    return { id, owner, kind: 'completion', title: 'Task completed', detail: 'Unread completion' };
}

function agentItem(run: AgentRun): AttentionItem {
  const failed = run.status === 'error';
  return {
    id: `agent:${run.id}`,
    owner: run.parentConvId ?? undefined,
    kind: failed ? 'failure' : 'completion',
    title: run.label || run.agentType,
    detail: run.error || (failed ? 'Agent failed' : 'Agent completed'),
    destination: 'agents',
  };
}

function wakeupItem({ id, conversationId, reason, error }: LoopWakeup): AttentionItem {
  return {
    id: `loop:${id}`,
    owner: conversationId,
    kind: 'failure',
    title: reason || 'Scheduled wake-up failed',
    detail: error || 'Open Loops for details',
    destination: 'loop',
  };
}
