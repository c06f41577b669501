/*
 * Creates tasks and reads them back. Each read that returns tasks goes through
 * `selectConversations`, which appends the caller's clauses to one shared SELECT and turns the
 * rows into `Conversation` objects; the session search builds on it as well. `createConversation`
 * returns the object it has built without reading the row again, so a new column has to be added
 * there, in the INSERT and in the SELECT.
 */
import { randomUUID } from 'node:crypto';
import { type Conversation, type ConversationCreateOptions, UNTITLED_CONVERSATION } from '#bridge';
import { asString, isRecord, parseJson } from '#services/base';
import { getDb, prepared } from '#services/db';
import { touchProject } from '../projects/projects';

const MAX_ANCESTORS = 10;

/**
 * The row as SQLite returns it: the flag is a number and the seed is still text.
 */
type ConversationRow = Omit<Conversation, 'archived' | 'seedBlob'> & { archived: number; seedBlob: string | null };

/**
 * The aliases must equal the field names of `Conversation`, since `rowToConversation` spreads the
 * row.
 */
const SELECT_SQL = `
  SELECT id, title, model, created_at AS createdAt, updated_at AS updatedAt,
    (SELECT count(*) FROM messages WHERE conversation_id = conversations.id) AS messageCount,
    kind, worktree_path AS worktreePath, project_id AS projectId, archived, pinned_at AS pinnedAt,
    closed_at AS closedAt, forked_from_id AS forkedFromId, forked_from_message_id AS forkedFromMessageId,
    forked_from_turn_id AS forkedFromTurnId, seed_blob AS seedBlob, seed_source_kind AS seedSourceKind
  FROM conversations`;

/**
 * `title`, `archived`, `pinned_at` and `closed_at` are not named here, so a new row takes the
 * defaults of the table for them.
 */
const INSERT_SQL = `
  INSERT INTO conversations (
    id, model, created_at, updated_at, kind, worktree_path, project_id,
    forked_from_id, forked_from_message_id, forked_from_turn_id, seed_blob, seed_source_kind
  ) VALUES (
    @id, @model, @createdAt, @updatedAt, @kind, @worktreePath, @projectId,
    @forkedFromId, @forkedFromMessageId, @forkedFromTurnId, @seedBlob, @seedSourceKind
  )`;

export function createConversation(model: string, options?: ConversationCreateOptions): Conversation {
  const now = Date.now();
  const conversation: Conversation = {
    id: randomUUID(),
    title: null,
    model,
    createdAt: now,
    updatedAt: now,
    messageCount: 0,
    kind: options?.kind ?? 'local',
    worktreePath: options?.worktreePath ?? null,
    projectId: options?.projectId ?? null,
    archived: false,
    pinnedAt: null,
    closedAt: null,
    forkedFromId: options?.forkedFromId ?? null,
    forkedFromMessageId: options?.forkedFromMessageId ?? null,
    forkedFromTurnId: options?.forkedFromTurnId ?? null,
    seedBlob: options?.seedBlob ?? null,
    seedSourceKind: options?.seedSourceKind ?? 'none',
  };
  const { seedBlob, projectId } = conversation;
  // An object is stored as JSON text, a string as it is.
  getDb()
    .prepare(INSERT_SQL)
    .run({ ...conversation, seedBlob: isRecord(seedBlob) ? JSON.stringify(seedBlob) : asString(seedBlob) });
  if (projectId) touchProject(projectId);
  return conversation;
}

export function getConversation(id: string): Conversation | null {
  return selectConversations('WHERE id = ?', id)[0] ?? null;
}

/** Every task, the most recently changed first. */
export function listConversations(): Conversation[] {
  return selectConversations('ORDER BY updated_at DESC, rowid DESC');
}

/**
 * The bound is inclusive: a task changed in the very millisecond of `since` is returned again
 * rather than missed. Deleted tasks cannot appear in `changed`, so only `total` reveals them.
 */
export function listChangedConversations(since: number): { changed: Conversation[]; total: number } {
  return {
    changed: selectConversations('WHERE updated_at >= ? ORDER BY updated_at DESC, rowid DESC', since),
    total: getDb().prepare<[], number>('SELECT count(*) FROM conversations').pluck().get() ?? 0,
  };
}

/** The tasks that this one was forked from, nearest first. The limit also ends a cycle. */
export function listConversationLineage(conversationId: string): Conversation[] {
  const ancestors: Conversation[] = [];
  let current = getConversation(conversationId);
  while (current?.forkedFromId && ancestors.length < MAX_ANCESTORS) {
    current = getConversation(current.forkedFromId);
    // A parent without a row makes `current` null, which adds nothing and ends the loop.
    if (current) ancestors.push(current);
  }
  return ancestors;
}

/** `clauses` is the SQL that follows `FROM conversations`. */
export function selectConversations(clauses: string, ...parameters: unknown[]): Conversation[] {
  // The clauses become part of the statement, so values belong in `parameters`, either by position
  // or as one object of named ones.
  return prepared<unknown[], ConversationRow>(getDb(), `${SELECT_SQL} ${clauses}`)
    .all(...parameters)
    .map(rowToConversation);
}

/**
 * An empty title counts as none. A seed that does not parse is returned as its raw text, and an
 * empty one as null.
 */
function rowToConversation(row: ConversationRow): Conversation {
  return {
    ...row,
    title: row.title || UNTITLED_CONVERSATION,
    archived: row.archived === 1,
    seedBlob: (parseJson(row.seedBlob) as Conversation['seedBlob']) ?? (row.seedBlob || null),
  };
}
