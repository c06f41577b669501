// A workflow run as the interface shows it, folded from its progress events. All times are the interface's own.

import type { WorkflowAgentOutcome, WorkflowAgentStep, WorkflowProgressEvent } from '#bridge';

export interface WorkflowRunView {
  runId: string;
  name: string;
  status: 'running' | 'done' | 'errored' | 'aborted';
  /** 0 when the run's start was not seen. */
  startedAt: number;
  finishedAt?: number;
  phases: WorkflowPhaseView[];
  log: { id: string; text: string; phase?: string; at: number }[];
  finalResult?: unknown;
  error?: string;
}

interface WorkflowPhaseView {
  /** Empty for the agents that were started outside any phase. */
  title: string;
  agents: WorkflowAgentChip[];
}

interface WorkflowAgentChip extends Omit<WorkflowAgentOutcome, 'status'> {
  /** The id of the agent's run once that is known, and a made-up one until then. */
  id: string;
  agentType: string;
  label: string;
  phase?: string;
  status: 'running' | WorkflowAgentOutcome['status'];
  startedAt: number;
  finishedAt?: number;
  cached: boolean;
}

export function unseenRun(runId: string): WorkflowRunView {
  return { runId, name: runId.slice(0, 8), status: 'running', startedAt: 0, phases: [], log: [] };
}

/** `serial` must differ from event to event: it goes into the ids of log lines and chips. */
export function foldProgress(run: WorkflowRunView, event: WorkflowProgressEvent, serial: number): WorkflowRunView {
  switch (event.kind) {
    case 'started':
      return { ...run, name: event.label || run.name, status: 'running', startedAt: Date.now(), phases: [], log: [] };
    case 'phase':
      return event.phase ? changeAgents(run, event.phase, (agents) => agents) : run;
    case 'log': {
      const line = { id: `log:${run.log.length}:${serial}`, text: event.message, phase: event.phase, at: Date.now() };
      return line.text ? { ...run, log: [...run.log, line] } : run;
    }
    case 'agent:start':
      return changeAgents(run, event.phase ?? '', (agents) => [...agents, startedChip(event, serial)]);
    case 'agent:finish':
      return finishAgent(run, event);
    case 'finished':
      return { ...run, status: 'done', finishedAt: Date.now(), finalResult: event.finalResult };
    case 'errored':
      return { ...run, status: 'errored', finishedAt: Date.now(), error: event.error };
    default:
      return run;
  }
}

/** Adds the phase when the run lacks it. */
function changeAgents(
  run: WorkflowRunView,
  title: string,
  change: (agents: WorkflowAgentChip[]) => WorkflowAgentChip[],
): WorkflowRunView {
  const phases = run.phases.some((phase) => phase.title === title)
    ? run.phases
    : [...run.phases, { title, agents: [] }];
  return {
    ...run,
    phases: phases.map((phase) => (phase.title === title ? { title, agents: change(phase.agents) } : phase)),
  };
}

function startedChip({ agentRunId, agentType, label, phase }: WorkflowAgentStep, serial: number): WorkflowAgentChip {
  return {
    id: agentRunId ?? `synthetic:${agentType ?? '?'}:${label ?? ''}:${serial}`,
    agentType: agentType ?? 'general',
    label: label ?? agentType ?? 'general',
    phase: phase || undefined,
    status: 'running',
    startedAt: Date.now(),
    cached: false,
  };
}

function finishAgent(run: WorkflowRunView, event: WorkflowProgressEvent & { kind: 'agent:finish' }): WorkflowRunView {
  const { agentRunId, agentType, label, phase = '', status, durationMs, tokensUsedEstimate, tier, error } = event;
  const chips = run.phases.find(({ title }) => title === phase)?.agents ?? [];
  // An agent has no run id yet when it starts, so its end is mostly matched by label and type.
  const fits = (chip: WorkflowAgentChip) =>
    chip.status === 'running' && (!label || chip.label === label) && (!agentType || chip.agentType === agentType);
  const chip = chips.find(({ id }) => id === agentRunId) ?? chips.findLast(fits);
  if (!chip) return run;

  const finished: WorkflowAgentChip = {
    ...chip,
    id: agentRunId ?? chip.id,
    status: status === 'done' || status === 'error' ? status : 'aborted',
    finishedAt: Date.now(),
    durationMs,
    tokensUsedEstimate,
    tier,
    error,
    cached: event.message === 'cached',
  };
  return changeAgents(run, phase, (agents) => agents.with(agents.indexOf(chip), finished));
}
