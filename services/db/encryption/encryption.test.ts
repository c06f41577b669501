/*
 * Turns encryption on and off and changes the passphrase through the bridge calls, working on real
 * database files in the user data folder. Every test starts from a plain database with one task,
 * and then looks at rows, file names, the marker or the key store. Failures are staged by spying
 * on the key store, the marker and the driver's rekey, or by spoiling and deleting files. After
 * closeDb the next read has to open the file afresh and find the passphrase again.
 */
import { copyFileSync, existsSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { app, persistence } from '#bridge';
import { closeDb, dbPath, getDb, registerPersistenceHandlers } from '#services/db';
import * as keysFile from '#services/settings';
import { getKey, grantPlaintextConsent, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import {
  addChunks,
  addTask,
  filesIn,
  garbleLongMessage,
  readContent,
  SAMPLE_CONTENT,
  SAMPLE_TEXT,
  taskIds,
} from '#tests/persistence';
import { type Db, openSqlite } from '../sqlite';
import * as marker from './marker';
import { openWithPassphrase } from './open';

const desktop = useDatabase();
beforeEach(() => {
  registerPersistenceHandlers();
  addTask('task');
});

/**
 * The outer spaces and the quote must reach the cipher unchanged. SECOND has exactly 8 characters,
 * the shortest length accepted.
 */
const FIRST = " it's first ";
const SECOND = 'zweitens';
const { enableEncryption, disableEncryption, changePassphrase, getEncryptionStatus, getStatus } = persistence;

/** A backup that the one after the next encryption change does not replace. */
async function backUpYesterday() {
  const today = await desktop.call(persistence.createBackup);
  const path = join(dirname(today.path), 'oskavel-2001-01-01.db');
  renameSync(today.path, path);
  return { path };
}

test('every row, word and vector survives turning on, a new passphrase, backup, restore and turning off', async () => {
  addChunks();
  // A second entry in the key store shows that rewriting the passphrase entries carries the others
  // along.
  setKey('deepseek', 'sk-1');

  const { migratedFrom } = await desktop.call(enableEncryption, FIRST);
  expect(migratedFrom).toMatch(/oskavel\.db\.preencrypt-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/);
  expect(readContent()).toEqual(SAMPLE_CONTENT);
  expect(await desktop.call(getEncryptionStatus)).toEqual({
    bindingAvailable: true,
    bindingError: null,
    databaseEncrypted: true,
    passphraseStored: true,
  });
  expect(statSync(marker.flagPath()).mode & 0o777).toBe(0o600);

  await desktop.call(changePassphrase, FIRST, SECOND);
  // Opens the file directly, past the marker and the stored passphrase, so only the key of the
  // file itself decides.
  expect(() => openWithPassphrase(dbPath(), FIRST, {})).toThrow('passphrase rejected');
  expect(readContent()).toEqual(SAMPLE_CONTENT);

  const backup = await backUpYesterday();
  addTask('after the backup');
  await desktop.call(persistence.restoreFromBackup, backup.path);
  expect(readContent()).toEqual(SAMPLE_CONTENT);
  // The file set aside when encryption was turned on stays readable; the live database and the
  // backups no longer show the text.
  expect(filesIn(desktop.userData, SAMPLE_TEXT)).toEqual(['oskavel.db.preencrypt-*']);
  expect(filesIn(desktop.userData, SECOND)).toEqual([]);

  await desktop.call(disableEncryption, SECOND);
  // Closing folds the write-ahead log into the database, so no side files appear in the list.
  closeDb();
  // The passphrase change and the turning off each left an "encrypted" file, and the turning on
  // left the "preencrypt" one. The staged copies and the marker are gone.
  expect(filesIn(desktop.userData)).toEqual([
    'backups/oskavel-*.db',
    'backups/oskavel-*.db',
    'keys.json',
    'oskavel.db',
    'oskavel.db.corrupt-*',
    'oskavel.db.encrypted-*',
    'oskavel.db.encrypted-*',
    'oskavel.db.preencrypt-*',
  ]);
  expect(readContent()).toEqual(SAMPLE_CONTENT);
  expect(Object.keys(keysFile.readKeys())).toEqual(['deepseek']);
  expect(getKey('deepseek')).toBe('sk-1');
  // This backup is encrypted with SECOND, which turning encryption off has removed from the key
  // store.
  await expect(desktop.call(persistence.restoreFromBackup, backup.path)).rejects.toThrow('an earlier passphrase');
});

test('a plain backup restored while encryption is on becomes encrypted', async () => {
  const backup = await backUpYesterday();
  addTask('later');
  await desktop.call(enableEncryption, FIRST);
  await desktop.call(persistence.restoreFromBackup, backup.path);
  expect(taskIds()).toEqual(['task']);
  // Only the plain backup itself and the file from before the change hold readable text, so the
  // restored database was encrypted on its way in.
  expect(filesIn(desktop.userData, SAMPLE_TEXT)).toEqual(['backups/oskavel-*.db', 'oskavel.db.preencrypt-*']);
});

test('a change stands when the backup after it fails, and the user is warned', async () => {
  // With a file in its place the backup folder cannot be used, so only the step after the finished
  // change fails.
  writeFileSync(join(desktop.userData, 'backups'), 'a file in the place of the folder');
  await desktop.call(enableEncryption, FIRST);
  expect(marker.isDatabaseEncrypted()).toBe(true);
  expect(desktop.received(app.onWarning)).toEqual([{ message: expect.stringContaining('the backup after it failed') }]);
});

test('without secret storage the passphrase is stored only after consent', async () => {
  desktop.secrets.unlocked = false;
  await expect(desktop.call(enableEncryption, FIRST)).rejects.toThrow("Refusing to write 'encryption' key");
  // Consent is checked before anything is staged or written, so there is neither a key store nor a
  // marker.
  expect(filesIn(desktop.userData)).toEqual(['oskavel.db']);
  grantPlaintextConsent();
  await desktop.call(enableEncryption, FIRST);
  // The pending entry has been renamed to the final one, with nothing left under
  // "encryption:pending".
  expect(keysFile.readKeys()).toEqual({ encryption: `plain:${FIRST}` });
});

describe('a change that fails leaves everything as it was', () => {
  const diskFull = () => {
    throw new Error('disk full');
  };
  /** Lets the pending passphrase be written, and fails the write after the swap. */
  function failSecondKeyWrite() {
    const { writeKeys } = keysFile;
    // The first write is the pending passphrase, the second its promotion after the swap. Later
    // calls reach the real function again, which the undo needs to drop the pending entry.
    vi.spyOn(keysFile, 'writeKeys').mockImplementationOnce(writeKeys).mockImplementationOnce(diskFull);
  }
  // Turning off writes no pending passphrase, so the first write to fail is the removal of the
  // stored one, after the swap.
  const failKeyWrites = () => vi.spyOn(keysFile, 'writeKeys').mockImplementation(diskFull);
  // Fails only the call in "finish"; the one in "undo" must work to put the marker back.
  const failMarker = () => vi.spyOn(marker, 'markEncrypted').mockImplementationOnce(diskFull);
  const spoilKeys = () => writeFileSync(keysFile.getKeysPath(), '{"deepseek": "pla');
  /** Runs `work` on the copy, just before it is given its new key. */
  function whileRekeying(work: (copy: Db) => void) {
    // Taken before the spy replaces it, or the mock would call itself without end.
    const { rekey } = Database.prototype;
    vi.spyOn(Database.prototype, 'rekey').mockImplementation(function (this: Db, key: Buffer) {
      work(this);
      return rekey.call(this, key);
    });
  }
  const spoilRekeyedCopy = () =>
    whileRekeying((copy) => copy.exec("PRAGMA ignore_check_constraints = ON; UPDATE messages SET role = 'nobody'"));
  const on = (passphrase = FIRST) => desktop.call(enableEncryption, passphrase);
  const off = (passphrase = FIRST) => desktop.call(disableEncryption, passphrase);
  const change = (from = FIRST, to = SECOND) => desktop.call(changePassphrase, from, to);
  const REJECTED = 'encrypted database: passphrase rejected (file is not a database)';
  const TAKEN_BACK = /^Encryption change failed\. Original files retained at .*oskavel\.db: disk full$/;

  // Each row gives a name, the state to start from, the attempt, the expected error and, for some,
  // a fault to arrange. The short passphrase has 7 characters, one below the minimum.
  test.each<[string, 'plain' | 'encrypted', () => Promise<unknown>, string | RegExp, (() => unknown)?]>([
    ['no passphrase', 'plain', () => on(''), 'passphrase must be a non-empty string'],
    ['a short passphrase', 'plain', () => on('1234567'), 'encryption passphrase must be at least 8 characters'],
    ['turning off twice', 'plain', off, 'database is not encrypted'],
    ['a damaged database', 'plain', on, 'Database integrity check failed', garbleLongMessage],
    ['a copy that the new key spoils', 'plain', on, 'Database integrity check failed', spoilRekeyedCopy],
    ['corrupt keys', 'plain', on, 'keys.json is unreadable; refusing to write passphrase', spoilKeys],
    ['no room for the marker', 'plain', on, TAKEN_BACK, failMarker],
    ['no room for the passphrase', 'plain', on, TAKEN_BACK, failSecondKeyWrite],
    ['turning on twice', 'encrypted', on, 'database is already encrypted; use changePassphrase()'],
    ['a wrong passphrase to turn off', 'encrypted', () => off(SECOND), REJECTED],
    ['a marker that cannot be removed', 'encrypted', off, TAKEN_BACK, failMarker],
    ['a passphrase that cannot be removed', 'encrypted', off, TAKEN_BACK, failKeyWrites],
    ['a wrong old passphrase', 'encrypted', () => change(SECOND), REJECTED],
    ['no new passphrase', 'encrypted', () => change(FIRST, null as never), 'both passphrases must be strings'],
    ['a short new passphrase', 'encrypted', () => change(FIRST, 'short'), 'new passphrase must be at least 8'],
    ['no room for the new passphrase', 'encrypted', change, TAKEN_BACK, failSecondKeyWrite],
  ])('%s', async (_name, state, attempt, message, arrange) => {
    // Also makes sure that keys.json exists in the plain state, where the snapshot below would
    // otherwise fail to read it.
    setKey('deepseek', 'sk-1');
    if (state === 'encrypted') await on();
    closeDb();
    // Comes after encryption is turned on, so that the fault hits the attempt and not the
    // preparation.
    arrange?.();
    const files = () => [
      filesIn(desktop.userData),
      statSync(dbPath()).ino,
      readFileSync(keysFile.getKeysPath(), 'utf8'),
    ];
    const before = files();

    await expect(attempt()).rejects.toThrow(message);
    // Compared before taskIds, which opens the database and may add files beside it.
    expect(files()).toEqual(before);
    expect(taskIds()).toEqual(['task']);
  });

  test('no database', async () => {
    closeDb();
    rmSync(dbPath());
    await expect(on()).rejects.toThrow(`source database not found at ${dbPath()}`);
    // The missing file is noticed before any connection is opened, so no empty database is created
    // in its place.
    expect(filesIn(desktop.userData)).toEqual([]);
  });

  test('another connection, whose writes would go to the replaced file', async () => {
    const other = openSqlite(dbPath());
    other.exec("UPDATE conversations SET title = 'from elsewhere'");
    // The other connection keeps the write-ahead log in existence after ours has closed, and that
    // is what stops the change.
    await expect(on()).rejects.toThrow('database is in use by another process');
    other.close();
    await on();
    expect(getDb().prepare('SELECT title FROM conversations').pluck().get()).toBe('from elsewhere');
  });

  test('a write from elsewhere while the copy is made, which the copy would lack', async () => {
    // This connection closes at once and leaves no write-ahead log behind. Only the changed
    // modification time, compared again after the copy is made, gives the write away.
    whileRekeying(() => openSqlite(dbPath()).exec("UPDATE conversations SET title = 'meanwhile'").close());
    await expect(on()).rejects.toThrow('database is in use by another process');
    expect(getDb().prepare('SELECT title FROM conversations').pluck().get()).toBe('meanwhile');
  });
});

describe('opening', () => {
  test('works while a backup reads the file that was just swapped in', async () => {
    await desktop.call(enableEncryption, FIRST);
    closeDb();
    // BEGIN alone takes no lock; the SELECT starts the read that stays open. Switching to WAL now
    // would fail, so the file must have been swapped in already in that mode.
    const backup = openWithPassphrase(dbPath(), FIRST, { readonly: true }).exec('BEGIN; SELECT * FROM messages');
    addTask('meanwhile');
    backup.close();
    expect(taskIds()).toEqual(['task', 'meanwhile']);
  });

  test('believes the file where the marker disagrees', async () => {
    const { migratedFrom } = await desktop.call(enableEncryption, FIRST);
    closeDb();
    rmSync(marker.flagPath());
    // Without the marker the plain open is tried first and refused, then the stored passphrase
    // fits, and the marker is written again.
    expect(taskIds()).toEqual(['task']);
    expect(marker.isDatabaseEncrypted()).toBe(true);

    closeDb();
    // Now the marker is wrong the other way: the stored passphrase is refused, the plain open
    // succeeds and the marker is removed.
    copyFileSync(migratedFrom, dbPath());
    expect(taskIds()).toEqual(['task']);
    expect(marker.isDatabaseEncrypted()).toBe(false);
  });

  test('waits for a locked keyring, and works once it is unlocked', async () => {
    await desktop.call(enableEncryption, FIRST);
    closeDb();
    desktop.secrets.unlocked = false;
    expect((await desktop.call(getStatus)).openError).toBe(
      'stored encryption passphrase requires OS keychain to decrypt',
    );
    expect((await desktop.call(getEncryptionStatus)).passphraseStored).toBe(false);

    // The keyring unlocks only inside this call, so the status can recover only by asking the
    // secret storage again.
    vi.spyOn(desktop.secrets, 'refresh').mockImplementation(async () => (desktop.secrets.unlocked = true));
    expect((await desktop.call(getStatus)).openError).toBeNull();
    expect(taskIds()).toEqual(['task']);
  });

  test('says when the passphrase is lost, and the typed one still decrypts', async () => {
    await desktop.call(enableEncryption, FIRST);
    closeDb();
    writeFileSync(keysFile.getKeysPath(), '{');
    expect(getDb).toThrow('keys.json is unreadable');
    // The corrupt file stays where it is, since it may hold the only copy of the passphrase.
    expect(existsSync(join(desktop.userData, 'keys.json'))).toBe(true);

    // A missing key store counts as an empty one, so the error changes from unreadable to no
    // stored passphrase.
    rmSync(keysFile.getKeysPath());
    expect(getDb).toThrow('database is encrypted but no stored passphrase is available');
    // Turning off needs only the marker and the typed passphrase, and does not look for a stored
    // one.
    await desktop.call(disableEncryption, FIRST);
    expect(taskIds()).toEqual(['task']);
  });
});
