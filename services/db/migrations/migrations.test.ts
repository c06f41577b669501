/*
 * Checks the migrations on real SQLite databases, both in memory and on disk. Fixture scripts
 * build files of older generations, getDb opens and migrates them, and the result is compared with
 * a database made from nothing. Further tests cover repeated steps, rollback after a failure, and
 * files that must be refused. A test that needs an old file has to prepare it before its first
 * call of getDb, because that call migrates.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { useDatabase } from '#tests/database';
import { safeAddColumn } from '../add-column';
import { closeDb, getDb } from '../connection';
import { initLegacySchema } from '../schema';
import { type Db, openSqlite } from '../sqlite';
import { dbPath } from '../state';
import * as vec from '../vec';
import { migrateLegacyDocumentArtifacts } from './24-legacy-documents';
import { runMigrations } from './index';
import { MIGRATIONS } from './list';
import { readUserVersion, writeUserVersion } from './user-version';

useDatabase();

const fixture = (name: string) => readFileSync(join(import.meta.dirname, 'fixtures', `${name}.sql`), 'utf8');
/**
 * Each later generation is the earlier script with more SQL behind it, so the order of these parts
 * matters.
 */
const FIRST_GENERATION = fixture('first-generation') + fixture('rows');
const VERSION_16 = FIRST_GENERATION + fixture('version-16');
const VERSION_29 = VERSION_16 + fixture('version-29');

const rows = (db: Db, sql: string) => db.prepare(sql).all();

/** Without the tables that SQLite and the virtual tables keep for themselves. */
function tableNames(db: Db) {
  // GLOB takes an underscore literally, where LIKE would match any character. The table
  // rag_chunk_vec itself stays in the list, since its pattern asks for another underscore.
  return rows(
    db,
    `SELECT name FROM pragma_table_list
     WHERE type <> 'shadow' AND name NOT GLOB 'sqlite_*' AND name NOT GLOB 'rag_chunk_vec_*'`,
  );
}

/** Writes to the database file behind the program's back. */
function prepareFile(sql: string): void {
  // Closes its connection, so that getDb later opens the file afresh.
  openSqlite(dbPath()).exec(sql).close();
}

/**
 * The connection is closed when the running test ends, so this can only be called inside a test.
 */
function openRaw(path = ':memory:'): Db {
  const db = openSqlite(path);
  onTestFinished(() => void db.close());
  return db;
}

/**
 * Builds the schema without getDb. The legacy schema must come before the migrations, because the
 * baseline step throws when its tables are missing.
 */
function newDatabase(): Db {
  const db = openRaw();
  vec.loadSqliteVec(db);
  initLegacySchema(db);
  runMigrations(db);
  return db;
}

/** The schema without the order of columns and the layout of statements. */
function describeSchema(db: Db) {
  // The indexes that SQLite makes itself for primary keys and UNIQUE rules have no SQL and are
  // left out.
  const definitions = db
    .prepare<[], { name: string; sql: string }>('SELECT name, sql FROM sqlite_master WHERE sql IS NOT NULL')
    .all();
  return {
    columns: rows(
      db,
      `SELECT t.name AS owner, c.name, c.type, c."notnull", c.dflt_value, c.pk
       FROM sqlite_master t, pragma_table_info(t.name) c WHERE t.type = 'table' ORDER BY 1, 2`,
    ),
    // Also covers checks, foreign keys and trigger bodies, which no pragma shows in full.
    words: Object.fromEntries(definitions.map(({ name, sql }) => [name, wordsOf(sql)])),
  };
}

/**
 * Sorting makes the position of a column irrelevant: "kind TEXT, id TEXT" and "id TEXT, kind TEXT"
 * both give TEXT, TEXT, id, kind. A column added by ALTER TABLE stands last in its table, so the
 * plain texts would differ.
 */
function wordsOf(sql: string): string[] {
  return sql
    .replace(/--.*/g, '')
    .split(/[\s(),]+/)
    .filter(Boolean)
    .sort();
}

describe('a new file', () => {
  test('gets the whole schema at the first open, and the second changes nothing', () => {
    const db = getDb();
    expect(tableNames(db)).toHaveLength(52);
    expect(rows(db, "SELECT 1 FROM sqlite_master WHERE name GLOB 'idx_*'")).toHaveLength(90);
    expect(rows(db, "SELECT 1 FROM sqlite_master WHERE type = 'trigger'")).toHaveLength(14);
    expect(readUserVersion(db)).toBe(34);
    expect(db.pragma('journal_mode', { simple: true })).toBe('wal');
    expect(rows(db, "SELECT type, payload_json ->> 'result' AS result FROM events")).toEqual([
      { type: 'persistence.integrity', result: 'ok' },
    ]);

    // SQLite raises schema_version with every schema change, so an equal number after reopening
    // shows that nothing was created or altered again.
    const schemaChanges = db.pragma('schema_version');
    closeDb();
    expect(getDb().pragma('schema_version')).toEqual(schemaChanges);
  });

  test.each([
    { vectors: 'are not available', available: false, warnings: 0 },
    { vectors: 'fail', available: true, warnings: 1 },
  ])('runs every step once, also when vectors $vectors', ({ available, warnings }) => {
    // openRaw does not load the extension, so claiming that it is available makes the vector setup
    // fail. That may cost one warning but must not stop a step.
    vi.spyOn(vec, 'isVecAvailable').mockReturnValue(available);
    const warn = vi.spyOn(console, 'warn');
    const db = openRaw();
    initLegacySchema(db);

    // Versions 1 and 2, then 24 numbers from 11 + 0 to 11 + 23, which is 34.
    const applied = [1, 2, ...Array.from({ length: 24 }, (_, index) => 11 + index)];
    expect(runMigrations(db)).toEqual({ startVersion: 0, endVersion: 34, applied });
    expect(runMigrations(db)).toEqual({ startVersion: 34, endVersion: 34, applied: [] });
    // One fewer than the 52 of a full new file, as the vector table cannot be created here.
    expect(tableNames(db)).toHaveLength(51);
    expect(warn).toHaveBeenCalledTimes(warnings);
  });
});

describe.each([
  ['the first generation', FIRST_GENERATION],
  ['version 16', VERSION_16],
  ['version 29', VERSION_29],
])('a file of %s', (_name, sql) => {
  test('ends with the schema of a new file, and its rows read the same', () => {
    prepareFile(sql);
    // The same rows enter a finished schema here and an old one in the file, so equal results show
    // that added columns read alike in both.
    const fresh = newDatabase().exec(fixture('rows'));

    expect(describeSchema(getDb())).toEqual(describeSchema(fresh));
    // The steps rewrite automations and goals, so the next test checks those by value.
    for (const table of ['conversations', 'messages', 'projects', 'hooks', 'conversation_pull_requests']) {
      expect(rows(getDb(), `SELECT * FROM ${table}`)).toEqual(rows(fresh, `SELECT * FROM ${table}`));
    }
  });

  test('has its automations, goals and documents carried over', () => {
    prepareFile(sql);
    const db = getDb();

    expect(rows(db, 'SELECT trigger_kind, trigger_config_json FROM automations')).toEqual([
      {
        trigger_kind: 'schedule',
        trigger_config_json: '{"kind":"schedule","cron":"0 9 * * *","maxAttempts":3,"retryDelaySeconds":60}',
      },
    ]);
    // The four goals cover each branch of the status conversion and one goal that it leaves open.
    // Raw mode returns arrays in the order of the selected columns.
    const goals = db.prepare('SELECT lifecycle_status, active_since, completed_at, aborted_at FROM goals ORDER BY id');
    expect(goals.raw().all()).toEqual([
      ['open', null, null, null],
      ['active', 1000, null, null],
      ['completed', null, 1000, null],
      ['aborted', null, null, 1000],
    ]);
    // The array must match in length too, so this document is the only one imported.
    expect(rows(db, 'SELECT * FROM artifacts')).toMatchObject([
      {
        id: 'artifact-document-98e6b0f5e991c0b8c912b9a30f5dfa1fe497226c5bb01bd340bfb692be715fb0',
        source_key: 'm1:d1',
        artifact_type: 'markdown',
        title: 'notes.md',
        export_metadata_json: '{"legacyDocumentId":"d1","sizeBytes":7}',
        provenance_json:
          '{"source":"messages.documents","conversationId":"c1","messageId":"m1","legacyDocumentId":"d1"}',
        created_at: 150,
      },
    ]);
    expect(rows(db, 'SELECT * FROM artifact_revisions')).toMatchObject([
      {
        revision: 1,
        content: '# Café',
        content_sha256: 'da415b3c03ca94d21cf58eb9c1350bcc3331690ec7e531e8a59f2d0ddd95f7f5',
        actor_kind: 'import',
        source_message_id: 'm1',
      },
    ]);
  });
});

test('a step that runs again changes neither schema nor rows', () => {
  prepareFile(FIRST_GENERATION);
  const db = getDb();
  // total_changes() counts the rows this connection has inserted, updated or deleted, and
  // schema_version catches changes to tables and indexes.
  const changes = () => rows(db, 'SELECT total_changes(), schema_version FROM pragma_schema_version');
  const before = changes();
  // Calls up directly, past the version check in runMigrations, so each step has to be repeatable
  // by itself.
  for (const migration of MIGRATIONS) migration.up(db);
  expect(changes()).toEqual(before);
});

test('the import counts new artifacts only, and takes an empty document with its own time', () => {
  // The rows arrive after getDb has migrated the empty database, so the step itself had nothing to
  // import.
  const db = getDb().exec(fixture('rows'));
  const empty = { id: 'd4', name: 'empty.html', mimeType: 'text/html', content: '', createdAt: 42 };
  // The null entry must be dropped without losing the valid document beside it.
  db.prepare("UPDATE messages SET documents = ? WHERE id = 'm3'").run(JSON.stringify([null, empty]));

  // One is m1:d1 from the fixture and the other is m3:d4 from above. The second call finds both
  // and counts none.
  expect(migrateLegacyDocumentArtifacts(db)).toBe(2);
  expect(migrateLegacyDocumentArtifacts(db)).toBe(0);
  expect(rows(db, "SELECT sandbox_policy, created_at FROM artifacts WHERE source_key = 'm3:d4'")).toEqual([
    { sandbox_policy: 'strict-interactive', created_at: 42 },
  ]);
});

test('a failing step leaves no trace, keeps the steps before it, and is tried again at the next open', () => {
  // Foreign keys are off so that the messages can point to a conversation that does not exist.
  // Copying such a message's document into artifacts then breaks the foreign key there.
  prepareFile(`${VERSION_16} PRAGMA foreign_keys = OFF; UPDATE messages SET conversation_id = 'gone';`);

  expect(getDb).toThrow(/^db-migrations v24 \(VA-1 .*\) failed: FOREIGN KEY constraint failed$/);
  const file = openRaw(dbPath());
  // The file starts at version 16. Steps 17 to 23 each committed in a transaction of their own,
  // while step 24 was rolled back together with the table it had created.
  expect(readUserVersion(file)).toBe(23);
  expect(tableNames(file)).not.toContainEqual({ name: 'artifacts' });

  // With the cause removed, the next open resumes at step 24.
  file.exec("UPDATE messages SET conversation_id = 'c1'");
  expect(readUserVersion(getDb())).toBe(34);
});

test('a file of a newer build is refused and left byte for byte as it is', () => {
  // Version 35 is one above the newest known step.
  prepareFile('CREATE TABLE future (id); PRAGMA user_version = 35');
  const bytes = readFileSync(dbPath());

  expect(getDb).toThrow('DB user_version is 35 but this build only knows migrations up to v34. Did you downgrade');
  expect(readFileSync(dbPath()).equals(bytes)).toBe(true);
});

test('a file without the baseline tables, or with an invalid version, is not stamped', () => {
  // Has conversations but no messages, so the baseline step is the one that throws.
  const db = openRaw().exec('CREATE TABLE conversations (id)');
  // The step's own error is wrapped by runMigrations, hence a second prefix inside the message.
  expect(() => runMigrations(db)).toThrow('failed: db-migrations v1: baseline table "messages" is missing');
  expect(() => writeUserVersion(db, 2.5)).toThrow('refusing to write invalid user_version 2.5');
  expect(readUserVersion(db)).toBe(0);
});

test('adding a column tolerates one that exists in any letter case, but not a missing table', () => {
  const db = openRaw().exec('CREATE TABLE notes (KIND TEXT)');
  // SQLite ignores letter case in column names, so kind counts as a duplicate of KIND and the
  // table keeps its old spelling.
  safeAddColumn(db, 'notes', 'kind TEXT');
  safeAddColumn(db, 'notes', 'title TEXT');
  expect(rows(db, "SELECT name FROM pragma_table_info('notes')")).toEqual([{ name: 'KIND' }, { name: 'title' }]);
  expect(() => safeAddColumn(db, 'absent', 'kind TEXT')).toThrow('no such table');
});
