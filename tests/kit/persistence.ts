// Sample rows and ways of looking at database files, for the tests of backups, restores and encryption.

import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { closeDb, dbPath, getDb, transaction } from '#services/db';

export const SAMPLE_TEXT = 'the heron waits by the weir';

export function addTask(id: string, messages = 3, text = SAMPLE_TEXT): void {
  transaction((db) => {
    db.prepare("INSERT INTO conversations (id, model, created_at, updated_at) VALUES (?, 'm', 1, 1)").run(id);
    const insert = db.prepare(
      "INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES (?, ?, 'user', ?, ?)",
    );
    for (let index = 0; index < messages; index++) insert.run(`${id}-${index}`, id, text, index);
  });
}

export function taskIds(): string[] {
  return getDb().prepare<[], string>('SELECT id FROM conversations ORDER BY rowid').pluck().all();
}

const vector = (value: number) => new Float32Array(384).fill(value);

/** Chunks whose rowids have a gap, so that any renumbering parts them from their index and their vectors. */
export function addChunks(): void {
  const db = getDb();
  db.exec(`
    INSERT INTO rag_collections (id, name, embedder_id, created_at, updated_at) VALUES ('c', 'c', 'e', 1, 1);
    INSERT INTO rag_documents (id, collection_id, source_kind, display_name, hash_sha256, status, updated_at)
      VALUES ('d', 'c', 'paste', 'd', 'h', 'ready', 1);
    INSERT INTO rag_chunks (id, document_id, collection_id, chunk_index, start_offset, end_offset, text, created_at)
      SELECT value, 'd', 'c', key, 0, 1, value, 1 FROM json_each('["gone", "otter", "stoat"]');
    DELETE FROM rag_chunks WHERE id = 'gone';
  `);
  for (const rowid of [2, 3]) db.prepare('INSERT INTO rag_chunk_vec VALUES (?, ?)').run(BigInt(rowid), vector(rowid));
}

/** What `readContent` answers after one `addTask` and `addChunks`. */
export const SAMPLE_CONTENT = { version: 34, messages: 3, byWord: 'otter', byVector: 'stoat' };

/** Opens the file anew, searches it, and leaves it closed. */
export function readContent() {
  closeDb();
  const nearest = firstValue('SELECT chunk_rowid FROM rag_chunk_vec WHERE embedding MATCH ? AND k = 1', vector(3));
  const chunk = 'SELECT id FROM rag_chunks WHERE rowid =';
  const content = {
    version: firstValue('PRAGMA user_version'),
    messages: firstValue('SELECT count(*) FROM messages'),
    byWord: firstValue(`${chunk} (SELECT rowid FROM rag_chunks_fts('otter'))`),
    byVector: firstValue(`${chunk} ?`, nearest),
  };
  closeDb();
  return content;
}

/** Closes the database and overwrites the page at which the messages begin. */
export function damageDatabase(): void {
  overwritePage(firstValue("SELECT rootpage FROM sqlite_master WHERE name = 'messages'"));
}

/** Overwrites the last page of a long message: every row can still be read, and so copied. */
export function garbleLongMessage(): void {
  getDb().prepare('UPDATE messages SET reasoning = ? WHERE rowid = 1').run('word '.repeat(2000));
  overwritePage(
    firstValue(
      "SELECT pageno FROM dbstat('main') WHERE pagetype = 'overflow' AND name = 'messages' ORDER BY path DESC",
    ),
  );
}

function overwritePage(page: unknown): void {
  const size = Number(firstValue('PRAGMA page_size'));
  const end = Number(page) * size;
  closeDb();
  writeFileSync(dbPath(), readFileSync(dbPath()).fill(0xa5, end - size, end));
}

function firstValue(sql: string, ...values: unknown[]): unknown {
  return getDb().prepare(sql).pluck().get(values);
}

/** The files below a folder, by relative path, with times and random ids in their names replaced by "*". */
export function filesIn(folder: string, containing = ''): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => statSync(join(folder, name)).isFile())
    .filter((name) => !containing || readFileSync(join(folder, name)).includes(containing))
    .map((name) => name.replace(/\d{4}-\d\d-\d\d(T[\d-]+Z(-\w{8})?)?|\w{8}(-\w{4}){3}-\w{12}/, '*'))
    .sort();
}
