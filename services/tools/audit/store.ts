/*
 * Keeps one row per tool call and turns rows back into records. A start inserts the row or resets
 * it, an end changes it, and every read goes through `select`, which shares one column list and
 * one conversion. Both writes take their values from `changeValues`, where null means "not given";
 * the `coalesce` calls in the SQL depend on that. Results are cut to a preview on the way in, so
 * the full text cannot be read back.
 */
import type { Fields, ToolCallRecord } from '#bridge';
import { asPositiveInt, fieldsOf, parseJson } from '#services/base';
import { getDb, prepared, withWriteRetry } from '#services/db';
import { boundedJsonPreview } from '#services/event-log';

const RESULT_PREVIEW_CAP = 4096;
const MAX_PAGE_SIZE = 500;

/**
 * The aliases give each column the field name of the record, so a row needs no further mapping.
 */
const SELECT = `SELECT id, tool_id AS toolId, name, conversation_id AS conversationId, args_json AS args, status,
    result_preview AS result, error, started_at AS startedAt, finished_at AS finishedAt, duration_ms AS durationMs,
    approval_source AS approvalSource, parent_call_id AS parentCallId
  FROM tool_calls`;

type Row = Fields & { args: string };

/**
 * The omitted fields are fixed when the call starts, and an update leaves them alone.
 */
type ToolCallChanges = Omit<ToolCallRecord, 'id' | 'toolId' | 'name' | 'conversationId' | 'args' | 'startedAt'>;

/** Starting a call again resets its row, but keeps an approval source and a parent that the new record lacks. */
export function insertToolCall(record: ToolCallRecord): void {
  const { id, toolId, name, conversationId = null, args = {}, startedAt } = record;
  // The result columns are set to null too when the record lacks them, so a repeated start leaves
  // no trace of the earlier end.
  const values = { id, toolId, name, conversationId, args: JSON.stringify(args), startedAt, ...changeValues(record) };
  const upsert = `INSERT INTO tool_calls (id, tool_id, name, conversation_id, args_json, status, result_preview, error,
      started_at, finished_at, duration_ms, approval_source, parent_call_id)
    VALUES (@id, @toolId, @name, @conversationId, @args, @status, @result, @error,
      @startedAt, @finishedAt, @durationMs, @approvalSource, @parentCallId)
    ON CONFLICT (id) DO UPDATE SET tool_id = @toolId, name = @name, conversation_id = @conversationId,
      args_json = @args, status = @status, result_preview = @result, error = @error, started_at = @startedAt,
      finished_at = @finishedAt, duration_ms = @durationMs,
      approval_source = coalesce(@approvalSource, approval_source),
      parent_call_id = coalesce(@parentCallId, parent_call_id)`;
  withWriteRetry(() => prepared(getDb(), upsert).run(values), { label: 'tool-calls-store.insertToolCall' });
}

/** What is not given stays, except that a failure clears the result and a success clears the error. */
export function updateToolCall(id: string, changes: ToolCallChanges): void {
  // A new value wins over the stored one. After a result "first", an end with the status "error"
  // and no result sets the column to NULL, whereas a denial without a result would leave "first"
  // in place.
  const update = `UPDATE tool_calls SET status = @status,
      result_preview = coalesce(@result, iif(@status = 'error', NULL, result_preview)),
      error = coalesce(@error, iif(@status = 'done', NULL, error)),
      finished_at = coalesce(@finishedAt, finished_at),
      duration_ms = coalesce(@durationMs, duration_ms),
      approval_source = coalesce(@approvalSource, approval_source),
      parent_call_id = coalesce(@parentCallId, parent_call_id)
    WHERE id = @id`;
  // An id without a row changes nothing and raises no error.
  prepared(getDb(), update).run({ id, ...changeValues(changes) });
}

export function getToolCall(id: string): ToolCallRecord | undefined {
  return select('WHERE id = ?', id)[0];
}

export function listRecentToolCalls(limit?: number): ToolCallRecord[] {
  return select('ORDER BY started_at DESC LIMIT ?', pageSize(limit, 100));
}

/** Newest first. The id breaks ties, so that pages never overlap. */
export function listToolCallsForConversation(conversationId: string, limit?: number, offset = 0): ToolCallRecord[] {
  // The default covers only a missing offset, so null fails here, as do 1.5 and -1.
  if (!Number.isSafeInteger(offset) || offset < 0) throw new Error('Invalid tool history offset');
  const page = 'WHERE conversation_id = ? ORDER BY started_at DESC, id DESC LIMIT ? OFFSET ?';
  return select(page, conversationId, pageSize(limit, 200), offset);
}

function pageSize(limit: number | undefined, usual: number): number {
  // With a usual size of 200, a limit of 0 gives 200, 10 gives 10 and 1000 gives 500.
  return Math.min(asPositiveInt(limit) ?? usual, MAX_PAGE_SIZE);
}

function changeValues({ status, result: text, ...changes }: ToolCallChanges) {
  const { error = null, finishedAt = null, durationMs = null, approvalSource = null, parentCallId = null } = changes;
  // Only a missing preview becomes null. An empty result stays an empty string, which `coalesce`
  // treats as given.
  const result = boundedJsonPreview(text, RESULT_PREVIEW_CAP) ?? null;
  return { status, result, error, finishedAt, durationMs, approvalSource, parentCallId };
}

/**
 * The clauses become part of the SQL text, so values belong in the placeholders, in the same
 * order.
 */
function select(clauses: string, ...values: unknown[]): ToolCallRecord[] {
  const rows = prepared<unknown[], Row>(getDb(), `${SELECT} ${clauses}`);
  return rows.all(...values).map(toToolCall);
}

function toToolCall(row: Row): ToolCallRecord {
  const args = parseJson(row.args);
  // Null columns are left out, so an optional field is absent from the record, not null.
  const present = Object.entries(row).filter(([, value]) => value !== null);
  // The parsed arguments must follow the spread, which still holds them as JSON text. Text that
  // cannot be parsed gives an empty object.
  return { ...Object.fromEntries(present), args: fieldsOf(args) } as ToolCallRecord;
}
