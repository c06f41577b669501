// A model that answers without a call claims to be done. This holds the claim against the goals of the request.

import { cutText } from '#services/base';
import { recordEvent } from '#services/event-log';
import { recordFollowThroughRound } from '../world-model/budget';
import { orderSubtasks } from './effort';
import { evaluateLedger, type GoalEvaluation, recordEvaluationOutcomes } from './evaluation';
import { dropLedgerEntries } from './ledger';
import { describePredicate, hasFailed } from './predicates';
import { type CheckedTurn, makeShellCommandRunner } from './runner';

const COMPLAINT_RESULT_CAP = 6;
const MAX_TITLES_CHARS = 400;

export interface FollowThroughInput extends CheckedTurn {
  maxRounds: number;
  /** The turn may run no further round. */
  atRoundCap: boolean;
}

interface FollowThroughResult {
  continue: boolean;
  /** Sends the model back to work. Present exactly when `continue` is true. */
  complaint?: string;
  /** For the user. */
  systemNote?: string;
}

/** Never rejects: a check that fails lets the turn end. */
export async function runFollowThroughCheck(input: FollowThroughInput): Promise<FollowThroughResult> {
  try {
    const evaluations = await evaluateLedger(input, makeShellCommandRunner(input));
    // After Stop, the goals and the count of rounds may already be those of the next turn.
    return input.signal.aborted ? { continue: false } : decide(input, evaluations);
  } catch (error) {
    console.error('[goal-followthrough] check failed; settling normally:', error);
    return { continue: false };
  }
}

function decide(input: FollowThroughInput, evaluations: GoalEvaluation[]): FollowThroughResult {
  const { conversationId, maxRounds, atRoundCap } = input;
  const withState = (wanted: GoalEvaluation['state']) => evaluations.filter(({ state }) => state === wanted);
  const unmet = withState('unmet');
  const unchecked = withState('unchecked');
  const round = unmet.length > 0 ? recordFollowThroughRound(conversationId) : 0;
  const unmetPhase = round > maxRounds || atRoundCap ? 'exhausted' : 'continue';
  const phase = unmet.length > 0 ? unmetPhase : 'met';

  recordEvaluationOutcomes(conversationId, evaluations, { final: phase === 'exhausted' });
  const goals = evaluations.length - unchecked.length;
  if (goals > 0) emitFollowThroughEvent(input, { phase, round, goals, unmet: unmet.length });
  if (phase === 'continue') {
    return {
      continue: true,
      complaint: buildUnmetComplaint(orderSubtasks(unmet, input)),
      systemNote: `Follow-through round ${round}/${maxRounds}: ${unmet.length} goal(s) unmet — continuing.`,
    };
  }
  // They stay open in the plan, but later turns are not held to them.
  dropLedgerEntries(conversationId, unchecked);
  return { continue: false, ...(phase === 'exhausted' && { systemNote: buildUnmetSystemNote(unmet, round - 1) }) };
}

function buildUnmetComplaint(unmet: GoalEvaluation[]): string {
  const lines = [
    'Goal check: the following extracted goals are NOT met yet. Continue working — ',
    'fix what the evidence shows, then re-verify. Do not just restate the plan.',
  ];
  if (unmet.length > 1) lines.push('They are listed cheapest-expected-effort first; work them in this order.');
  for (const { title, results } of unmet) {
    lines.push('', `Goal: ${title}`);
    for (const { predicate, detail } of results.filter(hasFailed).slice(0, COMPLAINT_RESULT_CAP)) {
      lines.push(`- UNMET ${describePredicate(predicate)}: ${detail}`);
    }
  }
  return lines.join('\n');
}

function buildUnmetSystemNote(unmet: GoalEvaluation[], rounds: number): string {
  const titles = cutText(unmet.map(({ title }) => title).join('; '), MAX_TITLES_CHARS);
  return `Follow-through ended after ${rounds} round(s) with ${unmet.length} goal(s) unmet: ${titles}. The goals stay visible in Plans & goals with the unmet evidence.`;
}

function emitFollowThroughEvent(
  { conversationId, correlationId }: CheckedTurn,
  payload: { phase: 'met' | 'continue' | 'exhausted'; round: number; goals: number; unmet: number },
): void {
  const severity = payload.phase === 'exhausted' ? 'warning' : 'info';
  recordEvent({
    type: 'world_model.followthrough',
    actorKind: 'system',
    severity,
    conversationId,
    correlationId,
    payload,
  });
}
