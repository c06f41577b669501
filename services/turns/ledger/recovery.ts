// A turn that is stored as running while nothing runs it is an orphan. It becomes "recovered", and so do the
// steers that it never took in: those are then drafts that the user can send again.

import { perRun } from '#platform';
import { transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { getActiveTurn } from './turns';

const RESTART_REASON = 'application restart: in-flight delivery was not confirmed';
const UNSETTLED_REASON = 'turn ended, but its settlement was not stored';

const RECOVER_TURNS_SQL = `
  UPDATE conversation_turns SET status = 'recovered', completed_at = @now, recovery_reason = @reason, updated_at = @now
  WHERE status = 'running' AND (@turnId IS NULL OR id = @turnId)`;

const RECOVER_FOLLOW_UPS_SQL = `
  UPDATE turn_followups SET status = 'recovered', finalized_at = @now, recovery_reason = @reason, updated_at = @now
  WHERE status = 'accepted' AND (@turnId IS NULL OR turn_id = @turnId)`;

const ledger = perRun(() => ({ claimed: false, recovered: false }));

/**
 * Says that no other process runs turns in this database; until then nothing is recovered. A headless run
 * never says so, or it would take the turns of the program that runs beside it.
 */
export function claimTurnLedger(): void {
  ledger().claimed = true;
}

/** Recovers what the last run left behind. Once that has succeeded, it does nothing. */
export function recoverTurnControlOnStartup(): void {
  const state = ledger();
  if (!state.claimed || state.recovered) return;
  recoverOrphans(RESTART_REASON, null);
  state.recovered = true;
}

/** Clears the way for a new turn of a task that has no runtime: a row left running would refuse it. */
export function recoverBeforeTurn(conversationId: string): void {
  recoverTurnControlOnStartup();
  const orphan = ledger().claimed && getActiveTurn(conversationId);
  if (orphan) recoverOrphans(UNSETTLED_REASON, orphan.id);
}

/** Recovers one turn, or all of them. */
function recoverOrphans(reason: string, turnId: string | null): void {
  const parameters = { reason, turnId, now: Date.now() };
  const counts = transaction((db) => ({
    recoveredTurns: db.prepare(RECOVER_TURNS_SQL).run(parameters).changes,
    recoveredFollowUps: db.prepare(RECOVER_FOLLOW_UPS_SQL).run(parameters).changes,
  }));
  if (counts.recoveredTurns + counts.recoveredFollowUps === 0) return;
  recordEvent({
    type: 'turn.recovered',
    actorKind: 'system',
    severity: 'warning',
    entityKind: 'turn-control',
    payload: { disposition: 'recovered', reason, ...counts },
  });
}
