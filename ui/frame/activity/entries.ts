// The rows of the activity tree. They are derived from the stores at every drawing, and never kept.

import { type AgentRun, type Automation, type Conversation, cutText, type HookRecord, type LoopWakeup } from '#bridge';
import type { WorkflowRunView } from '#ui/state';

export type ActivityKind = 'conversation' | 'workflow' | 'agent' | 'cron' | 'loop' | 'hook';
export type ActivityStatus = 'running' | 'pending' | 'idle' | 'done' | 'error' | 'aborted' | 'disabled';

export interface ActivityEntry {
  /** A prefix, a colon and the id of what it shows. */
  id: string;
  kind: ActivityKind;
  title: string;
  subtitle?: string;
  status: ActivityStatus;
  startedAt?: number | null;
  /**
   * Without it, the row measures the elapsed time up to now.
   */
  finishedAt?: number | null;
  tokenEstimate?: number;
  /**
   * Shows the stop button. `abortNode` needs a branch for each kind that sets this.
   */
  canAbort?: boolean;
  children?: ActivityEntry[];
}

interface ActivitySources {
  /** The open task, and its answer while one streams. */
  task?: Conversation;
  stream?: { startedAt: number | null; text: string };
  workflowRuns: WorkflowRunView[];
  agentRuns: AgentRun[];
  automations: Automation[];
  wakeups: LoopWakeup[];
  hooks: HookRecord[];
}

/**
 * The most entries shown of each sort. They are taken from the front of the lists, so the order of
 * the sources decides which ones appear.
 */
const SHOWN = { workflows: 6, agents: 8, automations: 5, wakeups: 5, hooks: 5 };
/**
 * `as const` keeps the values as literals, so that they fit `ActivityStatus`.
 */
const WAKEUP_STATUS = { pending: 'pending', fired: 'done', cancelled: 'aborted', error: 'error' } as const;

/**
 * The order of the returned list is the order of the tree: chat, workflows, agents, automations,
 * wake-ups, hooks. A missing task or an empty list adds no row.
 */
export function activityEntries(sources: ActivitySources): ActivityEntry[] {
  const { task, stream, workflowRuns, agentRuns, automations, wakeups, hooks } = sources;
  const workflowAgents = workflowRuns.flatMap(({ phases }) => phases.flatMap(({ agents }) => agents));
  const inWorkflow = new Set(workflowAgents.map(({ id }) => id));
  // An agent of a workflow is shown beneath that workflow and would otherwise appear twice. It is
  // removed before the cut, so it does not use up one of the eight places.
  const ownAgentRuns = agentRuns.filter(({ id }) => !inWorkflow.has(id));
  return [
    ...(task ? [chatNode(task, stream)] : []),
    ...workflowRuns.slice(0, SHOWN.workflows).map(workflowNode),
    ...ownAgentRuns.slice(0, SHOWN.agents).map(agentNode),
    ...automations.slice(0, SHOWN.automations).map(automationNode),
    ...wakeups.slice(0, SHOWN.wakeups).map(wakeupNode),
    ...(hooks.length > 0 ? [hooksNode(hooks)] : []),
  ];
}

/** Every entry, each parent before its children. */
export function flatten(entries: ActivityEntry[]): ActivityEntry[] {
  return entries.flatMap((entry) => [entry, ...flatten(entry.children ?? [])]);
}

/**
 * While streaming, the entry has no finish and its time runs. When idle, start and finish are both
 * `updatedAt`, which keeps the time still.
 */
function chatNode({ id, title, model, updatedAt }: Conversation, stream: ActivitySources['stream']): ActivityEntry {
  return {
    id: `conversation:${id}`,
    kind: 'conversation',
    title: title || 'Current chat',
    subtitle: model,
    ...(stream
      ? { status: 'running', startedAt: stream.startedAt, tokenEstimate: tokenEstimate(stream.text), canAbort: true }
      : { status: 'idle', startedAt: updatedAt, finishedAt: updatedAt }),
  };
}

function workflowNode(run: WorkflowRunView): ActivityEntry {
  // The run id is part of the child's id, so equal agent ids in two runs stay distinct. With an
  // empty phase title and no tier, the joined subtitle is empty and the agent type takes its
  // place.
  const children = run.phases.flatMap((phase) =>
    phase.agents.map(
      (agent): ActivityEntry => ({
        id: `workflow-agent:${run.runId}:${agent.id}`,
        kind: 'agent',
        title: agent.label,
        subtitle: [phase.title, agent.tier].filter(Boolean).join(' · ') || agent.agentType,
        status: agent.status,
        startedAt: agent.startedAt,
        finishedAt: agent.finishedAt,
        tokenEstimate: agent.tokensUsedEstimate,
      }),
    ),
  );
  // `errored` is the one status that needs another name here. The estimate is the sum over the
  // children, with a missing one counted as 0: 1500 and 20 give 1520.
  return {
    id: `workflow:${run.runId}`,
    kind: 'workflow',
    title: run.name,
    subtitle: children.length === 1 ? '1 agent' : `${children.length} agents`,
    status: run.status === 'errored' ? 'error' : run.status,
    startedAt: run.startedAt,
    finishedAt: run.finishedAt,
    tokenEstimate: children.reduce((sum, child) => sum + (child.tokenEstimate ?? 0), 0),
    canAbort: run.status === 'running',
    children,
  };
}

/**
 * An empty label falls back to the agent type. A run with a parent shows the first eight
 * characters of the parent's id: `0123456789` gives `workflow 01234567`.
 */
function agentNode(run: AgentRun): ActivityEntry {
  return {
    id: `agent:${run.id}`,
    kind: 'agent',
    title: run.label || run.agentType,
    subtitle: run.parentRunId ? `workflow ${run.parentRunId.slice(0, 8)}` : run.agentType,
    status: run.status,
    startedAt: run.startedAt,
    finishedAt: run.finishedAt,
    tokenEstimate: tokenEstimate(run.resultText),
    canAbort: run.status === 'running',
  };
}

/**
 * The last run is both start and finish, so no time keeps running; without a last run, the row
 * shows none.
 */
function automationNode({ id, label, enabled, cron, lastRunAt }: Automation): ActivityEntry {
  return {
    id: `cron:${id}`,
    kind: 'cron',
    title: label,
    subtitle: enabled ? cron : 'disabled',
    status: enabled ? 'idle' : 'disabled',
    startedAt: lastRunAt,
    finishedAt: lastRunAt,
  };
}

function wakeupNode(wakeup: LoopWakeup): ActivityEntry {
  // A pending wake-up shows when it is due and can be stopped. Any other status shows a cut of its
  // prompt instead.
  const pending = wakeup.status === 'pending';
  return {
    id: `loop:${wakeup.id}`,
    kind: 'loop',
    title: wakeup.reason || 'Scheduled wake-up',
    subtitle: pending ? `due ${new Date(wakeup.fireAt).toLocaleTimeString()}` : cutText(wakeup.prompt, 48),
    status: WAKEUP_STATUS[wakeup.status],
    startedAt: wakeup.createdAt,
    finishedAt: wakeup.firedAt,
    canAbort: pending,
  };
}

function hooksNode(hooks: HookRecord[]): ActivityEntry {
  // The subtitle counts all enabled hooks, while the children stop at five: 7 enabled of 9 read
  // `7/9 enabled` above five rows. With none enabled, the parent counts as disabled.
  const enabled = hooks.filter((hook) => hook.enabled);
  return {
    id: 'hooks:enabled',
    kind: 'hook',
    title: 'Hooks',
    subtitle: `${enabled.length}/${hooks.length} enabled`,
    status: enabled.length > 0 ? 'idle' : 'disabled',
    children: enabled.slice(0, SHOWN.hooks).map((hook) => ({
      id: `hook:${hook.id}`,
      kind: 'hook',
      title: hook.label,
      subtitle: `${hook.event} · ${hook.timeoutMs}ms`,
      status: 'idle',
    })),
  };
}

/**
 * Takes four characters as one token. Six characters give 1.5, rounded to 2; a single one would
 * round to 0 and is raised to 1. Only null or empty text gives 0.
 */
function tokenEstimate(text: string | null): number {
  return text ? Math.max(1, Math.round(text.length / 4)) : 0;
}
