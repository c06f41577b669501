// What the calls of all strategies share: the refusals, an identity that can be revoked and is charged, and the wait
// that a steer ends.

import type { Fields } from '#bridge';
import { type ToolAnswer, type ToolCallContext, trimmedText } from '#services/base';
import { turnRuntimeRegistry } from '#services/turns';
import { announceWhenSettled } from '../events/notices';
import { type OrchestrationConfig, readOrchestrationConfig } from '../identities/config';
import { governFork, settleRunSpend } from '../identities/governance';
import { enterWork, type StopReason } from '../live-work';
import { waitForAgentWork } from '../subagents/wait';
import { Budget } from './budget';

interface Strategy {
  toolName: string;
  /** What its results call it. */
  name: 'fanout' | 'critic' | 'advisor';
  /** Of its identity. */
  label: string;
  /**
   * Completions must go through this budget, since its totals are what the identity is charged.
   */
  work(budget: Budget): Promise<Findings>;
}

export interface Findings {
  report: Fields;
  /** For the task's next prompt, when a steer has ended the wait. Default: the report. */
  lateReport?: Fields;
  /** The work came to nothing, though no step threw. */
  fruitless?: boolean;
}

export function requireOrchestration(toolName: string): OrchestrationConfig {
  const config = readOrchestrationConfig();
  if (!config.enabled) throw new Error(`${toolName} requires Orchestration to be enabled in Settings.`);
  return config;
}

export function requireModel(toolName: string, { model }: ToolCallContext): string {
  if (!model) throw new Error(`${toolName}: active model unavailable (internal error).`);
  return model;
}

/**
 * Text of nothing but whitespace counts as missing.
 */
export function requireText(toolName: string, args: Fields, name: string): string {
  const text = trimmedText(args[name]);
  if (!text) throw new Error(`${toolName}: "${name}" is required.`);
  return text;
}

export async function runStrategy(strategy: Strategy, context: ToolCallContext): Promise<ToolAnswer> {
  const { toolName, name, label } = strategy;
  const { conversationId = null, signal } = context;
  // Comes before governFork, so a refused call creates no identity.
  const config = requireOrchestration(toolName);
  const { identityId } = governFork({ conversationId, agentType: toolName, label });
  // Gives the strategy a stop of its own beside the caller's signal; whichever aborts first ends
  // the completion in progress.
  const controller = new AbortController();
  const abort = (reason: StopReason) => controller.abort(reason);
  const budget = new Budget(config, signal ? AbortSignal.any([signal, controller.signal]) : controller.signal);
  // Runs on success, failure and abort alike, so the spend recorded up to that point is charged in
  // each case.
  const work = strategy.work(budget).finally(() => settleRunSpend(identityId, budget.tokensSpent, budget.wallMsSpent));
  // Entered only once the work has started, because the entry carries its promise. Without an
  // identity there is no entry, and only the caller's signal can stop the work.
  if (identityId) enterWork({ id: identityId, kind: 'strategy', conversationId, identityId, abort, settled: work });

  // Reads the budget when called, not when defined, so a late result carries the breach state at
  // the end of the work.
  const resultOf = (report: Fields) => {
    return { strategy: name, ...report, breached: budget.breached, breachNote: budget.breachNote };
  };
  const wait = await waitForAgentWork(work, conversationId ? turnRuntimeRegistry.lookupActive(conversationId) : null);
  if (wait.disposition === 'steered') {
    // The steer ends only the wait. The work runs on, and its result is announced once it settles.
    const lateResult = work.then(({ report, lateReport = report }) => resultOf(lateReport));
    void announceWhenSettled(toolName, wait.conversationId, lateResult);
    return JSON.stringify({ strategy: name, waitDisposition: 'steered', workContinues: true });
  }
  const { report, fruitless } = wait.value;
  // A breach yields the status "error" even if the report holds a usable answer; the report is
  // returned either way.
  return { result: JSON.stringify(resultOf(report), null, 2), status: budget.breached || fruitless ? 'error' : 'done' };
}
