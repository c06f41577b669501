/*
 * Exercises backups, the periodic runner and restores through the registered persistence handlers,
 * against real database files. Each test starts with one task and then makes, ages or damages
 * files. The results are judged by the tasks a file holds, the names left in the folders, the
 * reported status and the recorded events. The runner's tests move fake timers forward and wait
 * for the maintenance queue to finish before they look.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { persistence } from '#bridge';
import { closeDb, dbPath, getDb, registerPersistenceHandlers, startBackupRunner } from '#services/db';
import { useDatabase } from '#tests/database';
import { addTask, damageDatabase, filesIn, garbleLongMessage, taskIds } from '#tests/persistence';
import { openWithPassphrase } from '../encryption/open';
import { isMaintenanceRunning, queueMaintenance } from '../maintenance-queue';
import { openSqlite } from '../sqlite';
import { backupDir, DAY_MS } from './folder';
import * as jobs from './jobs';

const desktop = useDatabase();
beforeEach(() => {
  registerPersistenceHandlers();
  addTask('first');
});

const backUp = () => desktop.call(persistence.createBackup);
const restore = (path: string) => desktop.call(persistence.restoreFromBackup, path);
const status = () => desktop.call(persistence.getStatus);
const listed = async () => (await desktop.call(persistence.listBackups)).map(({ name }) => name);

/**
 * The age of a backup is read from its file time, not from the date in its name, so the time is
 * set back here. The call also leaves today's own backup in the folder, beside the aged copy.
 */
async function oldBackup(name: string, ageDays: number): Promise<string> {
  const path = join(backupDir(), name);
  copyFileSync((await backUp()).path, path);
  const time = new Date(Date.now() - ageDays * DAY_MS);
  utimesSync(path, time, time);
  return path;
}

/**
 * The connection is closed before the result is returned, so `use` must hand back finished values
 * and no open statement.
 */
function inFile<Result>(path: string, use: (db: ReturnType<typeof openSqlite>) => Result): Result {
  const db = openSqlite(path);
  const result = use(db);
  db.close();
  return result;
}

const tasksIn = (path: string) =>
  inFile(path, (db) => db.prepare('SELECT id FROM conversations ORDER BY rowid').pluck().all());

/**
 * The highest rowid is the newest event. Without an event of the type there is nothing to parse,
 * and the test fails here.
 */
function lastPayload(type: string): unknown {
  const sql = 'SELECT payload_json FROM events WHERE type = ? ORDER BY rowid DESC';
  return JSON.parse(getDb().prepare<[string], string>(sql).pluck().get(type)!);
}

describe('backups', () => {
  test('a day has one file, with the later state and nothing beside it', async () => {
    const { path } = await backUp();
    // A log beside the backup and a half-made copy are planted, to show that the next backup
    // clears both away.
    for (const leftover of [`${path}-wal`, join(backupDir(), 'unfinished.tmp')]) writeFileSync(leftover, 'left over');
    addTask('second');
    // The status describes a backup without its reason, so the reason is taken off before the two
    // are compared.
    const { reason, ...backup } = await backUp();

    expect(filesIn(backupDir())).toEqual(['oskavel-*.db']);
    expect(tasksIn(backup.path)).toEqual(['first', 'second']);
    expect(lastPayload('persistence.backup')).toEqual({ path: backup.path, bytes: backup.bytes, reason: 'on-demand' });
    expect(await status()).toMatchObject({ backupCount: 1, latestBackup: backup, openError: null });
  });

  test('the copy is on the disk before it takes the name of a backup', async () => {
    const flushed: string[][] = [];
    vi.spyOn(jobs, 'flushFile').mockImplementation(
      async (path) => void flushed.push([basename(path), ...filesIn(backupDir())]),
    );
    await backUp();
    expect(flushed).toEqual([['unfinished.tmp', 'unfinished.tmp']]);
  });

  test('only files with the name of a backup are listed, newest first', async () => {
    await oldBackup('oskavel-2001-01-01.db', 1);
    await oldBackup('oskavel-2002-01-01.db', 20);
    await oldBackup('oskavel-2003-1-01.db', 1);
    mkdirSync(join(backupDir(), 'oskavel-2004-01-01.db'));
    // The first entry is today's backup, which `oldBackup` made on the way. The month with one
    // digit and the folder with a fitting name are both left out.
    expect((await listed()).slice(1)).toEqual(['oskavel-2001-01-01.db', 'oskavel-2002-01-01.db']);
  });

  test('no write is lost while backups and an encryption change take turns', async () => {
    const written = ['first'];
    // The name is built before the push, and the push returns the new length. With only 'first' in
    // the list, 'task 1' is added, 2 comes back, and index 1 is the task to write.
    const writer = setInterval(() => addTask(written[written.push(`task ${written.length}`) - 1]!), 2);
    try {
      await Promise.all([backUp(), desktop.call(persistence.enableEncryption, 'long enough'), backUp()]);
    } finally {
      clearInterval(writer);
    }
    expect(written.length).toBeGreaterThan(1);
    expect(taskIds()).toEqual(written);
    // A plain SQLite file begins with these words, so an empty list means that no unencrypted
    // backup is left once encryption is on.
    expect(filesIn(backupDir(), 'SQLite format 3')).toEqual([]);
  });
});

describe('the runner', () => {
  function startRunner() {
    // Only these timers are faked. `Date` stays real, so a pass of a whole day neither ages a file
    // nor changes the day that a backup is named after.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
    const warn = vi.fn();
    const stop = startBackupRunner(warn);
    onTestFinished(stop);
    async function pass(ms: number) {
      vi.advanceTimersByTime(ms);
      // Moving the clock only starts the work. The empty job ends after those queued before it,
      // and the real `setImmediate` gives follow-up work a turn before the queue is asked again.
      while (isMaintenanceRunning()) await queueMaintenance(() => {}).then(() => new Promise(setImmediate));
    }
    return { warn, stop, pass };
  }

  test('backs up after 30 seconds, prunes by age, and stops', async () => {
    const young = await oldBackup('oskavel-2001-01-01.db', 13);
    const old = await oldBackup('oskavel-2002-01-01.db', 15);
    const { pass, stop } = startRunner();
    await pass(29_999);
    expect(existsSync(old)).toBe(true);
    await pass(1);
    // At 13 days a backup stays and at 15 it goes, so the limit lies between them.
    expect([young, old].map(existsSync)).toEqual([true, false]);
    expect(lastPayload('persistence.backup')).toMatchObject({ reason: 'periodic' });
    stop();
    expect(vi.getTimerCount()).toBe(0);
  });

  test.each(['plain', 'encrypted'])('an emptied %s database ousts no backup, and warns once', async (kind) => {
    if (kind === 'encrypted') await desktop.call(persistence.enableEncryption, 'long enough');
    const old = await oldBackup('oskavel-2002-01-01.db', 15);
    const today = await backUp();
    closeDb();
    // SQLite opens an empty file as a new database without tables, so this loses every task
    // without causing an error.
    writeFileSync(dbPath(), '');
    expect(taskIds()).toEqual([]);

    const { warn, pass } = startRunner();
    // A backup of the emptied database would take today's name and replace the copy that still has
    // the task. The runner therefore skips it, prunes nothing, and warns once in four runs.
    for (const ms of [30_000, DAY_MS, DAY_MS, DAY_MS]) await pass(ms);
    expect(warn.mock.calls).toEqual([[expect.stringContaining(`no tasks, but the backup ${today.name} does`)]]);
    expect(existsSync(old)).toBe(true);

    await restore(today.path);
    expect(taskIds()).toEqual(['first']);
    // With a task in the database again, the same runner goes back to pruning.
    await pass(DAY_MS);
    expect(existsSync(old)).toBe(false);
  });

  test('a missing database is no failure, and one that never had a task is backed up', async () => {
    closeDb();
    rmSync(dbPath());
    const { warn, pass } = startRunner();
    for (const ms of [30_000, DAY_MS, DAY_MS]) await pass(ms);
    // The runner must not create the database by looking for it.
    expect(filesIn(desktop.userData)).toEqual([]);

    getDb();
    for (const ms of [DAY_MS, DAY_MS]) await pass(ms);
    expect(filesIn(backupDir())).toEqual(['oskavel-*.db']);
    expect(warn).not.toHaveBeenCalled();
  });

  test('a damaged database ousts no backup, warns from the third failure on, and is mended by a restore', async () => {
    const yesterday = await oldBackup('oskavel-2001-01-01.db', 1);
    await oldBackup('oskavel-2002-01-01.db', 15);
    const today = (await backUp()).path;
    const goodBytes = readFileSync(today);
    damageDatabase();
    expect(await status()).toMatchObject({ openError: null, lastIntegrity: { ok: false } });

    const { warn, pass } = startRunner();
    // Four runs fail, and the first two do so silently. That is why the warnings below count 3 and
    // 4.
    for (const ms of [30_000, DAY_MS, DAY_MS, DAY_MS]) await pass(ms);
    expect(warn.mock.calls.flat()).toEqual(
      [3, 4].map((count) =>
        expect.stringMatching(
          `^Database backups have failed ${count} times in a row: .+ Your data is NOT being backed up.$`,
        ),
      ),
    );
    expect(readFileSync(today).equals(goodBytes)).toBe(true);
    // Yesterday's, today's and the one of 15 days are all there: a failed run prunes nothing
    // either.
    expect(filesIn(backupDir())).toHaveLength(3);

    await restore(yesterday);
    expect((await status()).lastIntegrity).toMatchObject({ ok: true, result: 'ok' });
    await pass(DAY_MS);
    damageDatabase();
    // The good run in between has set the count back, so this failure is a first one again and
    // adds no warning.
    await pass(DAY_MS);
    expect(warn).toHaveBeenCalledTimes(2);
  });

  test.each([
    ['a copy would hide', garbleLongMessage, 'Database integrity check failed'],
    [
      'only the copy shows',
      () => getDb().exec("PRAGMA ignore_check_constraints = ON; UPDATE messages SET role = 'nobody'"),
      'Backup integrity check failed',
    ],
  ])('damage that %s fails the backup', async (_name, damage, message) => {
    damage();
    await expect(backUp()).rejects.toThrow(message);
    expect(filesIn(backupDir())).toEqual([]);
  });
});

describe('restoring', () => {
  test('keeps the replaced database with its last write, and ends read-only mode', async () => {
    const { path } = await backUp();
    // The journal mode is kept in the file itself, so the restore has to deal with a backup that
    // opens in WAL mode.
    inFile(path, (db) => db.pragma('journal_mode = WAL'));
    // This is not awaited, so that the second restore, a write and the switch to read-only mode
    // all come while it runs.
    const restoring = restore(path);
    await expect(restore(path)).rejects.toThrow('A database restore is already running');
    addTask('meanwhile');
    expect(await desktop.call(persistence.setReadOnlyMode, true)).toEqual({ readOnlyMode: true });
    taskIds();
    const { movedTo, restoredFrom } = await restoring;

    // This write would fail if read-only mode had outlasted the restore. The task added meanwhile
    // is not lost, but sits in the file that was moved aside.
    addTask('afterwards');
    expect(taskIds()).toEqual(['first', 'afterwards']);
    expect(tasksIn(movedTo)).toEqual(['first', 'meanwhile']);
    expect(lastPayload('persistence.recovery')).toEqual({ fromPath: restoredFrom, toPath: dbPath(), movedTo });
    closeDb();
    expect(filesIn(desktop.userData)).toEqual(['backups/oskavel-*.db', 'oskavel.db', 'oskavel.db.corrupt-*']);
  });

  test.each([null, 'long enough'])('waits for another connection to end (passphrase %j)', async (passphrase) => {
    if (passphrase) await desktop.call(persistence.enableEncryption, passphrase);
    const { path } = await backUp();
    const other = openWithPassphrase(dbPath(), passphrase, {});
    await expect(restore(path)).rejects.toThrow('database is in use by another process');
    // The refused restore leaves both connections usable: one still writes, and the other sees the
    // new task.
    other.exec("INSERT INTO conversations (id, model, created_at, updated_at) VALUES ('elsewhere', 'm', 1, 1)");
    expect(taskIds()).toEqual(['first', 'elsewhere']);

    other.close();
    await restore(path);
    expect(taskIds()).toEqual(['first']);
  });

  test('works when the database cannot be opened, and a crash has left its log', async () => {
    const { path } = await backUp();
    closeDb();
    writeFileSync(dbPath(), 'no database at all '.repeat(100));
    expect(await status()).toMatchObject({ openError: 'file is not a database', backupCount: 1 });
    // This log belongs to the file that is being replaced, and must not stay beside the restored
    // one.
    writeFileSync(`${dbPath()}-wal`, 'no log either '.repeat(100));
    await restore(path);
    expect(taskIds()).toEqual(['first']);
  });

  test('refuses what is not a sound backup of its own, and touches nothing', async () => {
    const good = readFileSync((await backUp()).path);
    const file = (name: string, content: Buffer | string, folder = backupDir()) => {
      writeFileSync(join(folder, name), content);
      return join(folder, name);
    };
    const outside = file('oskavel-2001-01-01.db', good, desktop.userData);
    const link = join(backupDir(), 'oskavel-2001-01-02.db');
    // The link has a valid name and lies in the right folder, yet it is refused, because what
    // counts is the place it leads to.
    symlinkSync(outside, link);
    // The first five fail by their path or name, the other four by their content. In the file
    // ending in 06 the bytes from 8192 up to 12288 are overwritten, 4096 in all, while its start
    // stays intact.
    const refusals: [path: string, message: string | RegExp][] = [
      ['', 'backupPath must be a non-empty string'],
      [join(backupDir(), 'oskavel-2001-01-03.db'), 'restoreFromBackup: backup file not found: '],
      [file('copy.db', good), 'restoreFromBackup: not a recognized backup filename: copy.db'],
      [outside, 'restoreFromBackup: backup is outside the application backup directory'],
      [link, 'restoreFromBackup: backup is outside the application backup directory'],
      [file('oskavel-2001-01-04.db', ''), /^Backup integrity check failed$/],
      [file('oskavel-2001-01-05.db', good.subarray(0, good.length / 2)), /^Backup integrity check failed$/],
      [file('oskavel-2001-01-06.db', Buffer.from(good).fill(7, 8192, 12288)), /^Backup integrity check failed$/],
      [file('oskavel-2001-01-07.db', 'a letter '.repeat(200)), 'Backup integrity check failed: the file is not a'],
    ];
    // The list is taken after the bad files were written, so a difference later can only come from
    // the restores. The connection must stay open too, as a refusal comes before the database is
    // closed.
    const [connection, files] = [getDb(), filesIn(desktop.userData)];

    for (const [path, message] of refusals) await expect(restore(path), path).rejects.toThrow(message);
    expect(connection.open).toBe(true);
    expect(filesIn(desktop.userData)).toEqual(files);
  });

  test('a backup of a newer version is taken back, and the old tasks and mode remain', async () => {
    const { path } = await backUp();
    // The number is one above the 34 that the message names as the other version, so the file is
    // sound but cannot be used.
    inFile(path, (db) => db.pragma('user_version = 35'));
    addTask('second');
    await desktop.call(persistence.setReadOnlyMode, true);

    // `ask` hands back the error as a value, where `call` would reject.
    const { error } = (await desktop.ask(persistence.restoreFromBackup, path)) as { error: string };
    expect(error).toContain(`Database restore failed. Original files retained at ${dbPath()}: `);
    expect(error).toMatch(/35.*34/);
    expect(filesIn(desktop.userData)).toEqual(['backups/oskavel-*.db', 'oskavel.db', 'oskavel.db.restore-*.failed']);
    expect(taskIds()).toEqual(['first', 'second']);
    // Only a restore that succeeds ends read-only mode. After a failed one the mode is as it was,
    // and the rejected file is kept under a name of its own.
    expect((await status()).readOnlyMode).toBe(true);
  });
});
