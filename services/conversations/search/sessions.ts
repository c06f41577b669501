import type { Conversation, SessionFilter, SessionListOptions, SessionSearchHit } from '#bridge';
import { asPositiveInt, errorMessage } from '#services/base';
import { getDb } from '#services/db';
import { selectConversations } from '../store/conversations';

const DEFAULT_LIMIT = 50;
const MAX_LISTED = 500;

const TABS = [
  { name: 'recent', condition: 'archived = 0 AND pinned_at IS NULL', newest: 'updated_at' },
  { name: 'pinned', condition: 'pinned_at IS NOT NULL', newest: 'pinned_at' },
  { name: 'archived', condition: 'archived = 1', newest: 'updated_at' },
] as const;

/** A page of one tab's tasks, newest first. A query narrows it to the 500 tasks that match best. */
export function listSessions(options?: SessionListOptions): Conversation[] {
  const tab = findTab(options?.tab ?? 'recent') ?? TABS[2];
  const query = options?.query?.trim();
  const conditions = filterConditions({ tab: tab.name, projectId: options?.projectId });
  if (query) conditions.push('id IN (SELECT value FROM json_each(@candidates))');
  return selectConversations(
    `WHERE ${conditions.join(' AND ')} ORDER BY ${tab.newest} DESC, rowid DESC LIMIT @limit OFFSET @offset`,
    {
      projectId: options?.projectId,
      candidates: query && JSON.stringify(findCandidates(query)),
      limit: Math.min(asPositiveInt(options?.limit ?? DEFAULT_LIMIT) || 1, MAX_LISTED),
      offset: asPositiveInt(options?.offset) ?? 0,
    },
  );
}

/** One hit for each title or message that holds every word of the query, best first. */
export function searchSessions(query: string, limit = DEFAULT_LIMIT, filter?: SessionFilter): SessionSearchHit[] {
  const match = literalSessionQuery(query);
  if (!match) return [];
  const conditions = filterConditions(filter ?? {}).join(' AND ');
  const sql = `
    SELECT conversation_id AS conversationId, source, message_id AS messageId,
      coalesce(snippet(sessions_fts, 4, char(1), char(2), '…', 24), '') AS snippet, rank
    FROM sessions_fts WHERE sessions_fts MATCH @match
      ${conditions && `AND conversation_id IN (SELECT id FROM conversations WHERE ${conditions})`}
    ORDER BY rank LIMIT @limit`;
  try {
    return getDb().prepare<unknown[], SessionSearchHit>(sql).all({ match, limit, projectId: filter?.projectId });
  } catch (error) {
    throw new Error(`Task history search failed: ${errorMessage(error)}`, { cause: error });
  }
}

/** Every word becomes a quoted string, so nothing that the user types acts as an operator. A NUL would end it. */
function literalSessionQuery(query: string): string {
  return distinctWords(query)
    .map((word) => `"${word.replaceAll('"', '""').replaceAll('\0', ' ')}"`)
    .join(' ');
}

/** A repeated word finds nothing more, but slows the search steeply. To the index "The" and "the," are one word. */
function distinctWords(query: string): string[] {
  const asIndexed = (word: string) =>
    word
      .toLowerCase()
      .replace(/\p{P}+/gu, ' ')
      .trim();
  const words = query.match(/\S+/g) ?? [];
  return [...new Map(words.map((word) => [asIndexed(word), word])).values()];
}

function findTab(name: string | undefined) {
  return TABS.find((tab) => tab.name === name);
}

function filterConditions({ tab, projectId }: SessionFilter): string[] {
  const conditions = [findTab(tab)?.condition, projectId === undefined ? undefined : 'project_id IS @projectId'];
  return conditions.filter((condition) => condition !== undefined);
}

function findCandidates(query: string): string[] {
  try {
    return sharedSearch(query);
  } catch (error) {
    console.warn('[conversation-store] FTS query failed:', errorMessage(error));
    return getDb()
      .prepare<unknown[], string>('SELECT id FROM conversations WHERE title LIKE ? ORDER BY updated_at DESC LIMIT ?')
      .pluck()
      .all(`%${query.replace(/[\\%_]/g, '')}%`, MAX_LISTED);
  }
}

const lastSearch = new WeakMap<object, { key: string; tasks: string[] }>();

/** The command menu lists three tabs for one query, and the back end stands still while it searches. */
function sharedSearch(query: string): string[] {
  const db = getDb();
  // One number counts the writes of this connection, the other those of all others.
  const writes = db.prepare('SELECT total_changes(), data_version FROM pragma_data_version').raw().get();
  const key = JSON.stringify([query, writes]);
  const last = lastSearch.get(db);
  const tasks = last?.key === key ? last.tasks : bestMatchingTasks(query);
  lastSearch.set(db, { key, tasks });
  return tasks;
}

/** A task is as good as its best row. DISTINCT would keep any of its rows, and GROUP BY would read every match. */
function bestMatchingTasks(query: string): string[] {
  const matches = getDb()
    .prepare<[string], string>('SELECT conversation_id FROM sessions_fts WHERE sessions_fts MATCH ? ORDER BY rank')
    .pluck();
  const tasks = new Set<string>();
  for (const id of matches.iterate(literalSessionQuery(query))) {
    if (tasks.add(id).size === MAX_LISTED) break;
  }
  return [...tasks];
}
