// Ties the predicates of a subtask to the plan goal that the user sees. The goals are stored; the ledger is not, so
// a goal without an entry, after a restart for example, is never checked again.

import type { GoalLifecycleStatus } from '#bridge';
import { perRun } from '#platform';
import { createGoal, listGoals } from '#services/conversations';
import type { ExtractedSubtask } from './extraction';
import { evaluateFilePredicate, predicateSummary } from './predicates';

const OPEN: GoalLifecycleStatus[] = ['open', 'active', 'paused'];

export interface GoalLedgerEntry extends ExtractedSubtask {
  goalId: string;
}

const ledgers = perRun(() => new Map<string, GoalLedgerEntry[]>());

/** What already holds before the turn proves nothing about it, and a subtask with nothing to check gets no goal. */
export function recordExtractedGoals(conversationId: string, subtasks: ExtractedSubtask[], workspaceRoot: string) {
  const live = entriesWithStatus(conversationId, [...OPEN, 'blocked']);
  for (const subtask of subtasks) {
    const { title, targets } = subtask;
    const predicates = subtask.predicates.filter(
      (predicate) => predicate.kind === 'command-succeeds' || !evaluateFilePredicate(predicate, workspaceRoot).met,
    );
    if (predicates.length === 0) continue;
    const entry = live.find((entry) => entry.title === title);
    if (entry) Object.assign(entry, { targets, predicates });
    else addEntry(conversationId, { title, targets, predicates });
  }
}

export function getOpenLedgerEntries(conversationId: string): GoalLedgerEntry[] {
  return entriesWithStatus(conversationId, OPEN);
}

/** Their plan goals stay as they are. */
export function dropLedgerEntries(conversationId: string, dropped: { goalId: string }[]): void {
  if (dropped.length === 0) return;
  const kept = getLedger(conversationId).filter((entry) => !dropped.some(({ goalId }) => goalId === entry.goalId));
  ledgers().set(conversationId, kept);
}

/** The user has stopped, steered or refused the work, and no check may send the model back to it. Never throws. */
export function releaseOpenGoals(conversationId: string): void {
  try {
    dropLedgerEntries(conversationId, getOpenLedgerEntries(conversationId));
  } catch {
    // Without the store, the open ones cannot be told from the others.
    clearGoalLedger(conversationId);
  }
}

export function clearGoalLedger(conversationId: string): void {
  ledgers().delete(conversationId);
}

function addEntry(conversationId: string, subtask: ExtractedSubtask): void {
  try {
    const description = predicateSummary(subtask.predicates);
    const { id } = createGoal(conversationId, { title: subtask.title, description, actor: 'system' });
    ledgers().set(conversationId, [...getLedger(conversationId), { ...subtask, goalId: id }]);
  } catch {
    // The other subtasks may still get their goals.
  }
}

function getLedger(conversationId: string): GoalLedgerEntry[] {
  return ledgers().get(conversationId) ?? [];
}

function entriesWithStatus(conversationId: string, statuses: GoalLifecycleStatus[]): GoalLedgerEntry[] {
  const ledger = getLedger(conversationId);
  if (ledger.length === 0) return [];
  const goals = listGoals(conversationId).filter(({ lifecycleStatus }) => statuses.includes(lifecycleStatus));
  return ledger.filter(({ goalId }) => goals.some(({ id }) => id === goalId));
}
