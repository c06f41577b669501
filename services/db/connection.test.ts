/*
 * Tests the shared connection against real SQLite files: opening, read-only mode, write locks and
 * retries, the sorting of errors, and checkpoints. `useDatabase` sets up the database for the
 * tests, and the small helpers ask `getDb` each time, so they go on working after a mode change or
 * a close. Where a lock is needed, a second connection to the same file plays the other process.
 * Waiting is mocked or its time-out set to zero, so contention shows at once.
 */
import { existsSync, statSync, writeFileSync } from 'node:fs';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { userDataPath } from '#services/base';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { addTask, damageDatabase } from '#tests/persistence';
import { checkpoint, getLastCheckpointResult, startPeriodicCheckpoint } from './checkpoint';
import { isDbUnavailableError } from './errors';
import {
  closeDb,
  dbPath,
  getDb,
  isVecAvailable,
  setPersistenceReadOnlyMode,
  transaction,
  withWriteRetry,
} from './index';
import { getLastIntegrityResult, runIntegrityCheck } from './integrity';
import { openSqlite } from './sqlite';

useDatabase();

const createNotes = () => getDb().exec('CREATE TABLE notes (text TEXT)');
const addNote = (text: string) => getDb().prepare('INSERT INTO notes VALUES (?)').run(text);
const notes = () => getDb().prepare('SELECT text FROM notes').pluck().all();
const pragma = (name: string) => getDb().pragma(name, { simple: true });

function otherConnection() {
  const db = openSqlite(dbPath());
  onTestFinished(() => void db.close());
  return db;
}

/**
 * Hands back the error for closer inspection. The throw stands outside the `try`, so work that
 * succeeds fails the test instead of being returned as an error.
 */
function failureOf(work: () => unknown): unknown {
  try {
    work();
  } catch (error) {
    return error;
  }
  throw new Error('it did not fail');
}

describe('opening', () => {
  test('the first use creates the file, checks it once and keeps the handle', () => {
    // Neither a checkpoint nor an integrity check may open the database by itself, which is why
    // the file still does not exist after both.
    expect(checkpoint().ok).toBe(false);
    expect(runIntegrityCheck().result).toBe('no database handle available');
    expect(existsSync(dbPath())).toBe(false);

    expect(getDb()).toBe(getDb());
    expect(['journal_mode', 'foreign_keys', 'busy_timeout'].map(pragma)).toEqual(['wal', 1, 5000]);
    expect(isVecAvailable()).toBe(true);
    expect(listEvents()).toMatchObject([{ type: 'persistence.integrity', payload: { ok: true, result: 'ok' } }]);
  });

  test('a corrupt key file beside an encrypted database fails the open without opening again', () => {
    writeFileSync(userDataPath('encryption.flag'), '1');
    writeFileSync(userDataPath('keys.json'), '{"encryption":');
    expect(getDb).toThrow('keys.json');
  });

  test('damage is reported and does not stop the open', () => {
    addTask('task');
    damageDatabase();

    getDb();
    // The check only reports, so `getDb` still returns a handle; the damage surfaces as an error
    // once the table is read.
    expect(getLastIntegrityResult()?.ok).toBe(false);
    expect(listEvents({ severity: 'error' })).toMatchObject([{ type: 'persistence.integrity', redaction: 'preview' }]);
    expect(isDbUnavailableError(failureOf(() => getDb().exec('SELECT * FROM messages')))).toBe(true);
  });

  test('read-only mode needs the file, reads it, and fails writes without counting as an outage', () => {
    setPersistenceReadOnlyMode(true);
    // A read-only open requires an existing file, and none has been made yet. The writable open
    // that follows creates it.
    expect(isDbUnavailableError(failureOf(getDb))).toBe(true);
    setPersistenceReadOnlyMode(false);
    createNotes();
    addNote('kept');

    setPersistenceReadOnlyMode(true);
    const refusal = failureOf(() => addNote('refused'));
    expect(refusal).toMatchObject({ code: 'SQLITE_READONLY' });
    expect(isDbUnavailableError(refusal)).toBe(false);
    expect(notes()).toEqual(['kept']);
  });
});

describe('writing', () => {
  test('a transaction holds the write lock from its start, and an inner one fails alone', () => {
    createNotes();
    const other = otherConnection().exec('PRAGMA busy_timeout = 0');
    const failAfter = (text: string) => () =>
      transaction(() => {
        addNote(text);
        throw new Error('no');
      });
    transaction(() => {
      // Tried before the outer transaction has written anything: one that took the lock only at
      // its first write would let this `BEGIN` through.
      expect(() => other.exec('BEGIN IMMEDIATE')).toThrow('locked');
      addNote('outer');
      expect(failAfter('inner')).toThrow('no');
    });
    expect(failAfter('alone')).toThrow('no');
    // 'inner' was undone without its outer transaction, and 'alone' was undone whole, so one note
    // is left.
    expect(notes()).toEqual(['outer']);
  });

  test('a busy write is tried four times with growing delays, any other once', () => {
    // With no busy time-out SQLite reports the lock at once, and only the retry helper waits.
    createNotes().pragma('busy_timeout = 0');
    const other = otherConnection().exec('BEGIN IMMEDIATE');
    const wait = vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out');
    expect(() => withWriteRetry(() => addNote('lost'))).toThrow('locked');
    expect(() => withWriteRetry(() => getDb().exec('nonsense'))).toThrow('syntax');
    // Four tries have three gaps between them. The syntax error adds no fourth wait, since it is
    // not retried.
    expect(wait.mock.calls.map((call) => call[3])).toEqual([50, 100, 200]);

    // The lock is released during the first wait, so the second try succeeds. `exec` returns the
    // connection, which is truthy, so the mock still answers 'timed-out'.
    wait.mockImplementation(() => other.exec('COMMIT') && 'timed-out');
    withWriteRetry(() => addNote('saved'));
    expect(notes()).toEqual(['saved']);
  });

  test('the errors that SQLite really raises are told apart', () => {
    const db = getDb().exec('CREATE VIRTUAL TABLE words USING fts5(text)');
    const isUnavailable = (work: () => unknown) => isDbUnavailableError(failureOf(work));
    // A malformed search text is the fault of the query, not of the database, so it must not count
    // as an outage.
    expect(isUnavailable(() => db.prepare('SELECT * FROM words WHERE words MATCH ?').all('a AND'))).toBe(false);
    writeFileSync(userDataPath('text'), 'no database');
    for (const work of [
      () => db.prepare('SELECT * FROM missing'),
      () => openSqlite(userDataPath('text')).pragma('user_version'),
      () => openSqlite(userDataPath('gone', 'file.db')),
      () => openSqlite(':memory:').close().exec('SELECT 1'),
    ]) {
      expect(isUnavailable(work)).toBe(true);
    }
    expect(isDbUnavailableError({ code: 'SQLITE_IOERR_WRITE' })).toBe(true);
    expect(isDbUnavailableError(undefined)).toBe(false);
  });
});

describe('checkpoints', () => {
  test('the periodic one goes on after a reopening, and alone is remembered', () => {
    vi.useFakeTimers();
    expect(() => startPeriodicCheckpoint(0)).toThrow('startPeriodicCheckpoint: invalid intervalMs 0');
    const stop = startPeriodicCheckpoint(1000);
    getDb();
    closeDb();
    vi.advanceTimersByTime(1000);
    // `closeDb` made a checkpoint of its own, and the tick found no open connection; neither
    // leaves a result to remember.
    expect(getLastCheckpointResult()).toBeNull();

    createNotes();
    addNote('x'.repeat(500_000));
    vi.advanceTimersByTime(1000);
    expect(getLastCheckpointResult()?.ok).toBe(true);
    // The note alone put about 500,000 bytes into the log. The limit is not zero because the
    // checkpoint reports its event after emptying the log.
    expect(statSync(`${dbPath()}-wal`).size).toBeLessThan(100_000);
    stop();
    expect(vi.getTimerCount()).toBe(0);
  });

  test('a reader elsewhere is not waited for', () => {
    const db = createNotes();
    // `BEGIN` alone takes no snapshot; the `SELECT` does. The note added next lies beyond that
    // snapshot, so the log cannot be emptied while the reader stays.
    otherConnection().exec('BEGIN; SELECT * FROM notes');
    addNote('after the reader began');
    // Bound before the spy is set, so that the mock reaches the real method instead of calling
    // itself.
    const run = db.pragma.bind(db);
    let timeoutMs: unknown;
    vi.spyOn(db, 'pragma').mockImplementation((source, options) => {
      if (source.startsWith('wal_checkpoint')) timeoutMs = run('busy_timeout', { simple: true });
      return run(source, options);
    });
    expect(checkpoint().ok).toBe(false);
    expect([timeoutMs, pragma('busy_timeout')]).toEqual([0, 5000]);
    expect(listEvents({ type: 'persistence.checkpoint' })).toMatchObject([{ severity: 'warning' }]);
  });
});
