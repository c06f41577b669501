/*
 * Checks the predicates of a conversation's open goals and moves the goals on by the results. File
 * predicates are answered directly, while commands go through one budgeted runner that all goals
 * of an evaluation share. The results of a goal are reduced to one state, which a separate step
 * turns into a transition with the evidence as text.
 */
import type { GoalTransitionRequest } from '#bridge';
import { cutText, errorMessage } from '#services/base';
import { transitionGoal } from '#services/conversations';
import type { TaskWorkspace } from '../world-model/paths';
import { type GoalLedgerEntry, getOpenLedgerEntries } from './ledger';
import { describePredicate, evaluateFilePredicate, hasFailed, type PredicateResult } from './predicates';
import { type CommandOutcome, type CommandRunner, notChecked } from './runner';

const MAX_COMMAND_PREDICATES_PER_EVALUATION = 3;
const MAX_EVIDENCE_CHARS = 1000;

export interface GoalEvaluation extends GoalLedgerEntry {
  /** "unchecked" when nothing has failed but something could not be checked. */
  state: 'met' | 'unmet' | 'unchecked';
  results: PredicateResult[];
}

export async function evaluateLedger(task: TaskWorkspace, runner: CommandRunner): Promise<GoalEvaluation[]> {
  // Made once per evaluation, so the budget and the remembered outcomes span all goals. The next
  // evaluation starts afresh and runs the same commands again.
  const run = withinBudget(runner);
  const evaluations: GoalEvaluation[] = [];
  for (const entry of getOpenLedgerEntries(task.conversationId)) {
    const results: PredicateResult[] = [];
    for (const predicate of entry.predicates) {
      // Commands are awaited one by one. The budget counts finished outcomes, so commands started
      // together would all pass it.
      if (predicate.kind === 'command-succeeds') results.push({ predicate, ...(await run(predicate.command)) });
      else results.push(evaluateFilePredicate(predicate, task.workspaceRoot));
    }
    evaluations.push({ ...entry, state: stateOf(results), results });
  }
  return evaluations;
}

/** Completes the goals that are met. When no round is left (`final`), it blocks those that are not. */
export function recordEvaluationOutcomes(conversationId: string, evaluations: GoalEvaluation[], { final = false }) {
  for (const { goalId, state, results } of evaluations) {
    const transition = (request: Omit<GoalTransitionRequest, 'goalId' | 'actor'>) =>
      transitionGoal(conversationId, { goalId, actor: 'system', ...request });
    // The try sits inside the loop, so a goal that refuses its transition does not hold up the
    // rest.
    try {
      // An unchecked goal matches neither branch and keeps its status, even in the final round.
      if (state === 'met') {
        transition({ action: 'complete', reason: 'world-model predicates met', completion: evidence(results) });
      } else if (state === 'unmet' && final) {
        const reason = 'follow-through exhausted with unmet predicates';
        transition({ action: 'block', reason, blocker: evidence(results) });
      }
    } catch {
      // The user may have closed the goal while a command ran.
    }
  }
}

/** Each text runs once, and only those that do run count. */
function withinBudget(runner: CommandRunner): CommandRunner {
  const outcomes = new Map<string, CommandOutcome>();
  return async (command) => {
    const known = outcomes.get(command);
    if (known) return known;
    // Outcomes that were not checked are remembered but cost nothing: after two finished commands
    // and one refused, a third can still run.
    const spent = [...outcomes.values()].filter(({ unchecked }) => !unchecked).length;
    if (spent >= MAX_COMMAND_PREDICATES_PER_EVALUATION) return notChecked('command budget for this evaluation spent');
    // A runner that rejects, for instance on an abort, gives an unchecked outcome, so it cannot
    // turn a goal unmet.
    const outcome = await runner(command).catch((error) => notChecked(`runner failed: ${errorMessage(error)}`));
    outcomes.set(command, outcome);
    return outcome;
  };
}

function stateOf(results: PredicateResult[]): GoalEvaluation['state'] {
  // A failure outweighs what is unchecked: one met, one unchecked and one failed result make the
  // goal unmet.
  if (results.some(hasFailed)) return 'unmet';
  // An empty list would count as met; the ledger records no goal without predicates.
  return results.every(({ met }) => met) ? 'met' : 'unchecked';
}

function evidence(results: PredicateResult[]): string {
  const phrases = results.map(({ predicate, met, unchecked, detail }) => {
    const otherwise = unchecked ? 'unchecked' : 'UNMET';
    return `${met ? 'met' : otherwise}: ${describePredicate(predicate)} (${detail})`;
  });
  return cutText(phrases.join('; '), MAX_EVIDENCE_CHARS);
}
