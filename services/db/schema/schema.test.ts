/*
 * Tests the rules that the database itself enforces once the whole schema is in place:
 * constraints, triggers, cascades, indexes and full-text search. Rows are written with plain SQL,
 * so a refusal comes from the schema and not from a store. `insert` fills in the columns a test
 * does not care about, and each test starts from the same conversation, message, artifact and
 * first revision.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Fields } from '#bridge';
import { useDatabase } from '#tests/database';
import { getDb } from '../connection';

useDatabase();

/**
 * Returns a function, so that `expect` can make the call and catch what it throws.
 */
const run = (sql: string) => () => getDb().exec(sql);
const column = (sql: string) => getDb().prepare(sql).pluck().all();

/** Inserts a row. A required column that is not given gets a value that no other row has. */
function insert(table: string, fields: Fields): void {
  // `pk` is asked for as well, because SQLite does not report a TEXT primary key as NOT NULL.
  const required = column(
    `SELECT name FROM pragma_table_info('${table}') WHERE ("notnull" OR pk) AND dflt_value IS NULL`,
  );
  // The count of rows changed on this connection grows with every insert, so the next row gets
  // another value. Within one row all the filled columns share it.
  const [unique] = column('SELECT total_changes()');
  // The given fields come last and so win over the filler, even when they are null.
  const row = { ...Object.fromEntries(required.map((name) => [name, unique])), ...fields };
  const names = Object.keys(row);
  getDb()
    .prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map((name) => `@${name}`)})`)
    .run(row);
}

const revision = { artifact_id: 'a1', content_sha256: '0'.repeat(64), actor_kind: 'user', source_message_id: 'm1' };

beforeEach(() => {
  // Parents go in before the rows that refer to them, or the foreign keys would refuse those.
  insert('conversations', { id: 'c1' });
  insert('messages', { id: 'm1', conversation_id: 'c1', role: 'user' });
  const kinds = { source_kind: 'native', artifact_type: 'code', sandbox_policy: 'text' };
  insert('artifacts', { id: 'a1', conversation_id: 'c1', source_message_id: 'm1', ...kinds });
  insert('artifact_revisions', { ...revision, revision: 1 });
});

const followUp = { conversation_id: 'c1', status: 'queued', actor: 'user', delivery_mode: 'queue', position: 0 };
/**
 * In contrast to a queued follow-up, this kind is accepted without a position but needs the turn
 * it expects.
 */
const steer = { ...followUp, delivery_mode: 'steer', position: null, expected_turn_id: 't1' };
const annotation = { artifact_id: 'a1', revision: 1, actor_kind: 'user' };

// An empty change repeats only the fields named here, since the other required columns get new
// values. The second goal thus differs in id and conversation and is refused for its `status` and
// `loop_id` alone. The other changes break a check or a foreign key. Offsets 2 and 2 show that an
// empty range is accepted.
test.each<[table: string, accepted: Fields, refusedChange: Fields]>([
  ['messages', { conversation_id: 'c1', role: 'tool' }, { conversation_id: 'gone' }],
  ['conversation_turns', { conversation_id: 'c1', kind: 'regular', status: 'running' }, {}],
  ['turn_followups', followUp, {}],
  ['turn_followups', followUp, { position: null }],
  ['turn_followups', steer, { expected_turn_id: null }],
  ['goals', { status: 'open', loop_id: 'l1' }, {}],
  ['conversation_rag_attachments', { conversation_id: 'c1', collection_id: 'k1' }, {}],
  ['artifact_annotations', { ...annotation, start_offset: 2, end_offset: 2 }, { end_offset: null }],
])('%s takes the row %j, but not a second one with %j', (table, accepted, refusedChange) => {
  insert(table, accepted);
  // This text is common to SQLite's messages for unique, check and foreign key violations.
  expect(() => insert(table, { ...accepted, ...refusedChange })).toThrow('constraint failed');
});

test('revisions never change, and an artifact only moves forward to one that exists', () => {
  // Even an update that changes no value must be refused.
  expect(run('UPDATE artifact_revisions SET content = content')).toThrow('artifact revisions are immutable');
  expect(run('UPDATE artifacts SET current_revision = 2')).toThrow('artifact current revision does not exist');
  insert('artifact_revisions', { ...revision, revision: 2 });
  expect(run('UPDATE artifacts SET current_revision = 2')).not.toThrow();
  expect(run('UPDATE artifacts SET current_revision = 1')).toThrow('artifact current revision cannot move backwards');
});

test('proof receipts and their streams are append-only', () => {
  insert('proof_receipts', { id: 'r1', status: 'passed', created_by: 'agent' });
  insert('proof_receipt_artifacts', { receipt_id: 'r1', stream: 'stdout' });
  for (const table of ['proof_receipts', 'proof_receipt_artifacts']) {
    expect(run(`UPDATE ${table} SET created_at = 1`)).toThrow(`${table} are append-only`);
    expect(run(`DELETE FROM ${table}`)).toThrow(`${table} are append-only`);
  }
});

test('deleting a task takes its messages and drafts, and leaves its artifacts', () => {
  insert('user_message_content', { message_id: 'm1' });
  // '__new__' is the id of no conversation, so its draft must survive the delete below.
  for (const owner_id of ['c1', '__new__']) insert('composer_drafts', { owner_id, field: 'text' });
  getDb().exec('DELETE FROM conversations');

  expect(column('SELECT id FROM messages UNION SELECT message_id FROM user_message_content')).toEqual([]);
  expect(column('SELECT owner_id FROM composer_drafts')).toEqual(['__new__']);
  expect(column('SELECT conversation_id FROM artifacts')).toEqual([null]);
  // Revisions refuse updates to their content, yet this reference must still be cleared when the
  // message goes.
  expect(column('SELECT source_message_id FROM artifact_revisions')).toEqual([null]);
});

test('deleting an artifact takes its revisions, annotations and accepted proposals', () => {
  insert('artifact_revisions', { ...revision, revision: 2 });
  insert('artifact_annotations', annotation);
  // The proposal refers to revisions 1 and 2 at once, and neither reference may block the delete.
  insert('artifact_edit_proposals', { artifact_id: 'a1', base_revision: 1, accepted_revision: 2, actor_kind: 'user' });
  getDb().exec('DELETE FROM artifacts');

  for (const table of ['artifact_revisions', 'artifact_annotations', 'artifact_edit_proposals']) {
    expect(column(`SELECT 1 FROM ${table}`)).toEqual([]);
  }
});

test('every foreign key starts an index, so that no delete scans a whole table for each row', () => {
  // `seq` and `seqno` 0 pick the first column of a key and of an index, as only a leading column
  // helps the lookup. Partial indexes do not count, for they leave rows out.
  const unindexed = column(`
    SELECT t.name || '.' || fk."from" FROM sqlite_master t, pragma_foreign_key_list(t.name) fk
    WHERE t.type = 'table' AND fk.seq = 0 AND NOT EXISTS (
      SELECT 1 FROM pragma_index_list(t.name) i, pragma_index_info(i.name) c
      WHERE NOT i.partial AND c.seqno = 0 AND c.name = fk."from"
    )
  `);
  expect(unindexed).toEqual([]);
});

test.each([
  { table: 'memory_index', key: 'name', text: 'body', fields: { type: 'user' } },
  { table: 'rag_chunks', key: 'id', text: 'text', fields: { document_id: 'd1' } },
])('the full-text index of $table stays sound through 1,000 upserts and deletes', ({ table, key, text, fields }) => {
  insert('rag_collections', { id: 'k1' });
  insert('rag_documents', { id: 'd1', collection_id: 'k1', source_kind: 'file', status: 'ready' });
  // Lends its values to the columns that the copies below do not set themselves.
  insert(table, { ...fields, [key]: 'template' });
  const others = column(`SELECT name FROM pragma_table_info('${table}') WHERE name NOT IN ('${key}', '${text}')`);
  // Starts at INTO, so that both INSERT and REPLACE can precede it. The WHERE also keeps SQLite
  // from reading the ON CONFLICT after the SELECT as part of a join.
  const copy = `INTO ${table} (${key}, ${text}, ${others}) SELECT ?, ?, ${others} FROM ${table} WHERE ${key} = 'template'`;
  const upsert = getDb().prepare(`INSERT ${copy} ON CONFLICT DO UPDATE SET ${text} = excluded.${text}`);
  const remove = getDb().prepare(`DELETE FROM ${table} WHERE ${key} = ?`);
  // With a rank of 1 the check also compares the index with the content table, not just with
  // itself.
  const checkIndex = run(`INSERT INTO ${table}_fts (${table}_fts, rank) VALUES ('integrity-check', 1)`);
  const search = (word: string) => column(`SELECT ${text} FROM ${table}_fts('${word}')`);

  let seed = 1;
  for (let step = 0; step < 1000; step++) {
    // A fixed sequence, so a failure can be repeated; the product stays far below 2^53 and is
    // exact. The first seed is 48271, which 3 does not divide, so step 0 upserts 'row21' with
    // 'word0 word6'.
    seed = (seed * 48271) % 2147483647;
    // With only 50 keys, upserts meet both new and existing rows, and some deletes find nothing.
    if (seed % 3 === 0) remove.run(`row${seed % 50}`);
    else upsert.run(`row${seed % 50}`, `word${step} word${seed % 7}`);
  }
  upsert.run('row1', 'before');
  upsert.run('row1', 'running cafés');
  expect(checkIndex).not.toThrow();
  // The overwritten word is gone, and the new text is found by word stem and without its accent.
  expect([search('before'), search('runs cafe')]).toEqual([[], ['running cafés']]);

  // The one kind of write that stores must avoid, and that the check does notice.
  getDb().prepare(`REPLACE ${copy}`).run('row1', 'replaced');
  expect(checkIndex).toThrow();
});
