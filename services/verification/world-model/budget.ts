// What the world model has spent in a conversation's running turn. Once it has stepped in often enough it stands
// aside, so that a model that is stuck can still finish.

import { perRun } from '#platform';
import { trace } from '#services/db';
import { recordEvent } from '#services/event-log';
import { expireSearches } from './observations';

interface WorldModelTurnBudget {
  interventions: number;
  downgraded: boolean;
  followThroughRounds: number;
  /** By command text, whether it may run as the check of a goal. */
  checkApprovals: Map<string, boolean>;
}

const budgets = perRun(() => new Map<string, WorldModelTurnBudget>());

export function beginWorldModelTurn(conversationId: string): void {
  clearWorldModelBudget(conversationId);
  // The user may have changed anything since the last turn.
  expireSearches(conversationId);
}

export function clearWorldModelBudget(conversationId: string): void {
  budgets().delete(conversationId);
}

export function isWorldModelTurnDowngraded(conversationId: string): boolean {
  return budgets().get(conversationId)?.downgraded === true;
}

/** Never throws. */
export function recordInterventionAndMaybeDowngrade(
  conversationId: string,
  budget: number,
  toolCallId: string,
  toolName: string,
  correlationId: string,
): void {
  if (!recordWorldModelIntervention(conversationId, budget)) return;
  trace('worldModel.turn-downgraded', { conversationId, budget });
  recordEvent({
    type: 'world_model.downgrade',
    actorKind: 'system',
    severity: 'warning',
    conversationId,
    correlationId,
    toolCallId,
    entityKind: 'tool',
    entityId: toolName,
    payload: { budget, reason: 'per-turn intervention budget exhausted' },
  });
}

/** Answers the rounds used in this turn, this one included. */
export function recordFollowThroughRound(conversationId: string): number {
  return ++budgetOf(conversationId).followThroughRounds;
}

export function checkApprovalsOfTurn(conversationId: string): Map<string, boolean> {
  return budgetOf(conversationId).checkApprovals;
}

/** True for the one intervention that downgrades the turn. */
function recordWorldModelIntervention(conversationId: string, budget: number): boolean {
  const spent = budgetOf(conversationId);
  spent.interventions++;
  if (spent.downgraded || budget <= 0 || spent.interventions < budget) return false;
  spent.downgraded = true;
  return true;
}

function budgetOf(conversationId: string): WorldModelTurnBudget {
  const budget = budgets().get(conversationId) ?? {
    interventions: 0,
    downgraded: false,
    followThroughRounds: 0,
    checkApprovals: new Map(),
  };
  budgets().set(conversationId, budget);
  return budget;
}
