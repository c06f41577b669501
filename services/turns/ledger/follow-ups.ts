// The stored steers and queued messages. No row is ever removed: deletion is a status.

import { randomUUID } from 'node:crypto';
import type { FollowUp, FollowUpStatus, InputItem, RejectionReason } from '#bridge';
import { errorMessage, isRecord, parseJson } from '#services/base';
import { getDb, prepared, transaction } from '#services/db';
import { validateTurnInputItems } from './input';
import type { Submission } from './submission';

/**
 * Written into the JSON itself and compared on reading. Raising it makes the rows already stored
 * unreadable, unless parseTurnInput learns to accept the older number as well.
 */
const TURN_INPUT_VERSION = 1;

/**
 * For each status, those that may follow it. Delivered, cancelled and deleted lead nowhere, and
 * these are the same three whose images INPUT_WITHOUT_SPENT_IMAGES_SQL leaves out; a status that
 * gains a way back must leave that list, or the interface would get a draft without its images. No
 * status may follow itself, so delivering twice throws.
 */
const FOLLOW_UP_TRANSITIONS: Record<FollowUpStatus, FollowUpStatus[]> = {
  accepted: ['delivered', 'rejected', 'cancelled', 'recovered'],
  queued: ['accepted', 'delivered', 'rejected', 'cancelled', 'recovered', 'deleted'],
  delivered: [],
  rejected: ['deleted'],
  cancelled: [],
  recovered: ['accepted', 'queued', 'deleted'],
  deleted: [],
};

/** Rejected and recovered follow-ups are drafts: the user may mend them and send them again. */
const EDITABLE_STATUSES: FollowUpStatus[] = ['queued', 'rejected', 'recovered'];

/** A new status, with what must be known about it. */
type Transition =
  | { status: 'accepted' | 'delivered'; turnId: string }
  | { status: 'rejected'; rejectionReason: RejectionReason; rejectionMessage: string }
  | { status: 'recovered'; recoveryReason: string }
  | { status: 'deleted' };

/**
 * A row as the database returns it, its input still JSON text until selectFollowUps parses it.
 */
type FollowUpRow = Omit<FollowUp, 'input'> & { input: string };

/**
 * The column aliases must match the FollowUp fields, since rows are spread into the result without
 * any renaming. The input expression is a parameter so that one column list serves both the full
 * and the reduced reading.
 */
const selectSql = (inputSql: string) => `
  SELECT id, conversation_id AS conversationId, turn_id AS turnId, expected_turn_id AS expectedTurnId,
    client_user_message_id AS clientUserMessageId, delivery_mode AS deliveryMode, status,
    input_version AS inputVersion, ${inputSql} AS input, position, actor,
    source_conversation_id AS sourceConversationId, source_task_id AS sourceTaskId,
    target_agent_run_id AS targetAgentRunId, rejection_reason AS rejectionReason,
    rejection_message AS rejectionMessage, recovery_reason AS recoveryReason, created_at AS createdAt,
    updated_at AS updatedAt, delivered_at AS deliveredAt, finalized_at AS finalizedAt
  FROM turn_followups`;

// SQLite takes the images out many times faster than they could be read into this process.
const INPUT_WITHOUT_SPENT_IMAGES_SQL = `
  iif(status IN ('delivered', 'cancelled', 'deleted'), json_set(input_json, '$.items', (
    SELECT json_group_array(json_replace(value, '$.imageUrl', 'data:,')) FROM json_each(input_json, '$.items')
  )), input_json)`;

/**
 * The expected turn also fills turn_id. That links an accepted steer to its turn from the start,
 * which is how recovery finds the steers of one orphaned turn.
 */
const INSERT_SQL = `
  INSERT INTO turn_followups (
    id, conversation_id, turn_id, expected_turn_id, client_user_message_id, delivery_mode, status, input_json,
    position, actor, source_conversation_id, source_task_id, target_agent_run_id, created_at, updated_at
  ) VALUES (
    @id, @conversationId, @expectedTurnId, @expectedTurnId, @clientUserMessageId, @deliveryMode, @status, @input,
    @position, @actor, @sourceConversationId, @sourceTaskId, @targetAgentRunId, @now, @now
  )`;

/**
 * Without a new turnId, coalesce keeps the stored one, so a rejected steer still shows its turn.
 * The reasons are overwritten each time, with null where the transition has none. Accepted is the
 * one status here that clears finalized_at, because delivery is still to come.
 */
const TRANSITION_SQL = `
  UPDATE turn_followups SET status = @status, turn_id = coalesce(@turnId, turn_id),
    rejection_reason = @rejectionReason, rejection_message = @rejectionMessage, recovery_reason = @recoveryReason,
    delivered_at = iif(@status = 'delivered', @now, NULL), finalized_at = iif(@status = 'accepted', NULL, @now),
    updated_at = @now
  WHERE id = @id`;

/**
 * Follow-ups created in the same millisecond share created_at; rowid then decides between them.
 */
const ALL_OLDEST_FIRST = 'conversation_id = ? ORDER BY created_at, rowid';
/**
 * Begins with the conversation's placeholder, so in a statement that has placeholders before this
 * condition, their values must be bound first.
 */
const QUEUED = "conversation_id = ? AND status = 'queued'";

/** A steer starts as accepted by the turn it expects; any other follow-up joins the end of the queue. */
export function createFollowUp(submission: Submission): FollowUp {
  // The submission is spread first, so that the id, status, serialized input and position set here
  // win over fields of the same name. A steer has no position, as it never waits in the queue.
  const id = randomUUID();
  const isSteer = submission.deliveryMode === 'steer';
  getDb()
    .prepare(INSERT_SQL)
    .run({
      ...submission,
      id,
      status: isSteer ? 'accepted' : 'queued',
      input: serializeTurnInput(submission.input),
      position: isSteer ? null : nextQueuePosition(submission.conversationId),
      now: Date.now(),
    });
  return requireFollowUp(id);
}

export function getFollowUp(id: string): FollowUp | null {
  return selectFollowUps('id = ?', [id])[0] ?? null;
}

/**
 * Looks in every status, so a retry also finds a message that has long been delivered or deleted.
 */
export function findByClientMessageId(conversationId: string, clientUserMessageId: string): FollowUp | null {
  const condition = 'conversation_id = ? AND client_user_message_id = ?';
  return selectFollowUps(condition, [conversationId, clientUserMessageId])[0] ?? null;
}

/** In every status, oldest first. */
export function listFollowUps(conversationId: string): FollowUp[] {
  return selectFollowUps(ALL_OLDEST_FIRST, [conversationId]);
}

/** For the interface, which asks after every steer and every turn and has no use for images that are done with. */
export function listFollowUpsWithoutSpentImages(conversationId: string): FollowUp[] {
  // The placeholder "data:," is not empty, so the reduced items still pass the validation in
  // parseTurnInput. Items without an imageUrl stay as they are, because json_replace adds no keys.
  return selectFollowUps(ALL_OLDEST_FIRST, [conversationId], INPUT_WITHOUT_SPENT_IMAGES_SQL);
}

export function listQueuedFollowUps(conversationId: string): FollowUp[] {
  return selectFollowUps(`${QUEUED} ORDER BY position`, [conversationId]);
}

/**
 * Changes the content and leaves the status alone: a mended rejected follow-up stays rejected
 * until a transition moves it on.
 */
export function updateFollowUpInput(id: string, input: InputItem[]): FollowUp {
  const { status } = requireFollowUp(id);
  if (!EDITABLE_STATUSES.includes(status)) throw storeError(`${status} follow-up is not editable`);
  getDb()
    .prepare('UPDATE turn_followups SET input_json = ?, updated_at = ? WHERE id = ?')
    .run(serializeTurnInput(input), Date.now(), id);
  return requireFollowUp(id);
}

export function reorderQueuedFollowUps(conversationId: string, orderedIds: string[]): FollowUp[] {
  transaction((db) => {
    const queued = listQueuedFollowUps(conversationId);
    // Ids in the queue are distinct, so equal length together with every queued id being present
    // rules out duplicates and strangers. For a queue of a and b, the list a, a has the right
    // length but lacks b and is refused.
    if (orderedIds.length !== queued.length || !queued.every(({ id }) => orderedIds.includes(id))) {
      throw storeError('reorder must contain every queued follow-up exactly once');
    }
    // Positions are unique after every single row, so all first move past the highest one in use.
    const shift = db.prepare(`UPDATE turn_followups SET position = position + ? WHERE ${QUEUED}`);
    // With positions 2 and 5 the shift is 6, which gives 8 and 11. The new places 0 and 1 then
    // meet no row that still waits to be placed.
    shift.run(nextQueuePosition(conversationId), conversationId);
    const place = db.prepare('UPDATE turn_followups SET position = ?, updated_at = ? WHERE id = ?');
    for (const [position, id] of orderedIds.entries()) place.run(position, Date.now(), id);
  });
  return listQueuedFollowUps(conversationId);
}

/**
 * The check and the write are separate statements, but nothing here awaits between them. The
 * returned follow-up is read back after the update.
 */
export function transitionFollowUp(id: string, transition: Transition): FollowUp {
  const { status } = requireFollowUp(id);
  if (!FOLLOW_UP_TRANSITIONS[status].includes(transition.status)) {
    throw storeError(`invalid follow-up transition ${status} -> ${transition.status}`);
  }
  // TRANSITION_SQL names all of these parameters, while a transition carries just its own. The
  // nulls also clear old reasons: a recovered follow-up that is accepted again loses its
  // recoveryReason.
  const unset = { turnId: null, rejectionReason: null, rejectionMessage: null, recoveryReason: null };
  getDb()
    .prepare(TRANSITION_SQL)
    .run({ ...unset, ...transition, id, now: Date.now() });
  return requireFollowUp(id);
}

/**
 * Counts queued rows only. An empty queue gives 0, since max is then null; positions 0, 1 and 4
 * give 5, so gaps are not filled.
 */
function nextQueuePosition(conversationId: string): number {
  const sql = `SELECT coalesce(max(position) + 1, 0) FROM turn_followups WHERE ${QUEUED}`;
  return getDb().prepare(sql).pluck().get(conversationId) as number;
}

function requireFollowUp(id: string): FollowUp {
  const followUp = getFollowUp(id);
  if (!followUp) throw storeError(`follow-up not found: ${id}`);
  return followUp;
}

/**
 * The clauses become part of the SQL text, so values belong in the parameters. One row with
 * unreadable input makes the whole list throw.
 */
function selectFollowUps(clauses: string, parameters: string[], inputSql = 'input_json'): FollowUp[] {
  return prepared<string[], FollowUpRow>(getDb(), `${selectSql(inputSql)} WHERE ${clauses}`)
    .all(...parameters)
    .map((row) => ({ ...row, input: parseTurnInput(row.input) }));
}

function serializeTurnInput(items: InputItem[]): string {
  return JSON.stringify({ version: TURN_INPUT_VERSION, items });
}

function parseTurnInput(json: string): InputItem[] {
  const stored = parseJson(json);
  if (stored === undefined) throw storeError('input_json is not valid JSON');
  if (!isRecord(stored) || stored.version !== TURN_INPUT_VERSION) throw storeError('unsupported input_json version');
  // Validation throws a Refusal, which would blame the current request for what is wrong in the
  // database. It is turned into a plain store error instead.
  try {
    return validateTurnInputItems(stored.items);
  } catch (error) {
    throw storeError(errorMessage(error));
  }
}

function storeError(message: string): Error {
  return new Error(`turn-control-store: ${message}`);
}
