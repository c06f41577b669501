/*
 * Drives backups, integrity checks, encryption and restores through the program's page, and
 * compares the files on disk before and after. The test process opens the same database to prepare
 * and to read it. Since an open connection there counts as another process, it is closed before a
 * launch, and one test leaves it open to provoke the refusal. Most steps build on the state the
 * previous one left in the folder.
 */
import { copyFileSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { app, conversation, events, persistence, sessions, settings } from '#bridge';
import { closeDb, dbPath, getDb, registerPersistenceHandlers } from '#services/db';
import type { BackEndOptions } from '../kit/back-end';
import { useDatabase } from '../kit/database';
import { startKeyring } from '../kit/keyring';
import {
  addChunks,
  addTask,
  damageDatabase,
  filesIn,
  readContent,
  SAMPLE_CONTENT,
  SAMPLE_TEXT,
  taskIds,
} from '../kit/persistence';
import type { Program } from '../kit/program';
import { launchProgram } from '../kit/running';

/** Prepares the user-data folder for the program, and reads it when the program has ended. */
const folder = useDatabase();
const PASSPHRASE = 'correct horse';

/**
 * Closes the test's own connection first; left open, it would make the program refuse a restore.
 */
function launch(options?: BackEndOptions) {
  closeDb();
  return launchProgram({ userData: folder.userData, ...options });
}

/**
 * The handlers are registered in the test process, so the backup is made without starting the
 * program. The result holds the path of a file with one task in it.
 */
function backUpTask() {
  registerPersistenceHandlers();
  addTask('task');
  return folder.call(persistence.createBackup);
}

test('maintenance works through the page, and the event log tells of it', async () => {
  const { call } = await launch();
  expect(await call(persistence.getStatus)).toMatchObject({
    openError: null,
    lastIntegrity: { ok: true },
    backupCount: 0,
  });
  expect(await call(persistence.forceCheckpoint)).toMatchObject({ ok: true });
  expect(await call(persistence.runIntegrityCheck)).toMatchObject({ result: 'ok' });

  const backup = await call(persistence.createBackup);
  const [event] = await call(events.list, { type: 'persistence.backup', order: 'asc' });
  expect(event?.payload).toMatchObject({ path: backup.path });
  expect(await call(events.get, event!.id)).toEqual(event);
  // A backup belongs to no conversation, so the timeline of one stays empty.
  expect(await call(events.timeline, { conversationId: 'task' })).toEqual([]);

  // The string is not taken for a boolean: the mode stays off, and the answer tells the actual
  // state.
  expect(await call(persistence.setReadOnlyMode, 'true' as never)).toEqual({ readOnlyMode: false });
  expect(await call(persistence.setReadOnlyMode, true)).toEqual({ readOnlyMode: true });
  expect(await call(persistence.getStatus)).toMatchObject({ readOnlyMode: true, lastIntegrity: { ok: true } });
});

test('rows, words and vectors last through encryption, a new passphrase, a restore and a restart after each', async () => {
  addTask('task');
  addChunks();
  /** One run of the program. Answers the files that hold a message in the clear afterwards. */
  async function run(change: (call: Program['call']) => Promise<unknown>) {
    const { call, stop, output } = await launch();
    // The word must be found before the change is made, which shows that search works after the
    // restart that follows the previous change.
    await expect.poll(() => call(sessions.search, 'heron')).not.toEqual([]);
    await change(call);
    expect(await stop()).toBe(0);
    // Neither passphrase may turn up in what the program prints, whichever run used it.
    expect(output()).not.toMatch(/correct horse|battery staple/);
    expect(readContent()).toEqual(SAMPLE_CONTENT);
    // On a slow machine the daily backup comes before the database is encrypted.
    return filesIn(folder.userData, SAMPLE_TEXT).filter((name) => !name.startsWith('backups'));
  }
  // Turning encryption on leaves one plain copy of the old database behind. After that run and the
  // next two it must be the one file outside the backups with readable text.
  const keptPlainFile = ['oskavel.db.preencrypt-*'];

  const turnedOn = await run(async (call) => {
    // Without the consent the key cannot be stored, so encryption is refused. The same call
    // succeeds once consent is given.
    await expect(call(persistence.enableEncryption, PASSPHRASE)).rejects.toThrow("Refusing to write 'encryption' key");
    await call(settings.grantPlaintextConsent);
    await call(persistence.enableEncryption, PASSPHRASE);
  });
  const changed = await run(async (call) => {
    await call(settings.grantPlaintextConsent);
    await call(persistence.changePassphrase, PASSPHRASE, 'battery staple');
  });
  const restored = await run(async (call) => {
    const { path } = await call(persistence.createBackup);
    // A backup of an encrypted database is encrypted as well, so the sample text is not found in
    // its bytes.
    expect(readFileSync(path).includes(SAMPLE_TEXT)).toBe(false);
    await call(persistence.restoreFromBackup, path);
  });
  expect([turnedOn, changed, restored]).toEqual([keptPlainFile, keptPlainFile, keptPlainFile]);
  // Once encryption is off, the database file itself is readable again.
  expect(await run((call) => call(persistence.disableEncryption, 'battery staple'))).toContain('oskavel.db');
});

test('after every change of encryption the newest backup can be restored', async () => {
  await backUpTask();
  const { call } = await launch();
  await call(settings.grantPlaintextConsent);
  // Each change works on what the one before left, so the passphrases have to follow in this
  // order.
  const changes = [
    () => call(persistence.enableEncryption, PASSPHRASE),
    () => call(persistence.changePassphrase, PASSPHRASE, 'battery staple'),
    () => call(persistence.disableEncryption, 'battery staple'),
  ];
  for (const [index, change] of changes.entries()) {
    // The conversation exists before the change and is in no earlier backup. It comes back with
    // the restore just if the change made a new backup that can be opened afterwards.
    await call(conversation.create, 'm');
    await change();
    await call(persistence.restoreFromBackup, (await call(persistence.getStatus)).latestBackup!.path);
    // One task was there at the beginning and each round adds a conversation: 2, 3 and 4. A backup
    // from before the round would give one less.
    expect(await call(conversation.list)).toHaveLength(index + 2);
  }
});

test('a restore is refused while another process has the database open', async () => {
  const { path } = await backUpTask();
  const { call } = await launch();
  // Writing opens the database in the test process again, which thereby becomes the other process.
  addTask('from another process');
  await expect(call(persistence.restoreFromBackup, path)).rejects.toThrow('database is in use by another process');
  closeDb();
  // Both tasks are still there. The backup held one, so the refused restore has changed nothing.
  expect(await call(conversation.list)).toHaveLength(2);
});

test('a newer database is refused in the window and left as it is, and so is a newer backup', async () => {
  const { path } = await backUpTask();
  const [older, newer] = [join(dirname(path), 'oskavel-2001-01-01.db'), join(dirname(path), 'oskavel-2001-01-02.db')];
  copyFileSync(path, older);
  // The schema version is set one above the 34 that the message names as its counterpart.
  getDb().pragma('user_version = 35');
  // Closing before the copy brings pending writes into the main file, so the copy is complete on
  // its own.
  closeDb();
  copyFileSync(dbPath(), newer);

  const { page, call } = await launch();
  await page.getByText(/cannot be opened: .*35.*34/).waitFor();
  // Both files were equal at the copy, so equality now means that the refused start wrote nothing
  // to the database.
  expect(readFileSync(dbPath()).equals(readFileSync(newer))).toBe(true);

  // A restore works although the database could not be opened, and so leads out of the refusal.
  await call(persistence.restoreFromBackup, older);
  await expect(call(persistence.restoreFromBackup, newer)).rejects.toThrow(
    `Database restore failed. Original files retained at ${dbPath()}: `,
  );
  // The failed second restore has left the database from the first one in use.
  expect(await call(sessions.list)).toMatchObject([{ id: 'task' }]);
});

test('damage shows in a banner, ousts no backup, warns at the third failed backup, and a restore mends it', async () => {
  const { path } = await backUpTask();
  // A copy under an old date is kept beside the day's backup, to compare with it later and to
  // restore from.
  const yesterday = join(dirname(path), 'oskavel-2001-01-01.db');
  copyFileSync(path, yesterday);
  damageDatabase();

  const { page, call, received, stdin, stop } = await launch({ entry: 'tests/program/entries/passing-days.ts' });
  await page.getByText('Database integrity issue detected').waitFor();
  // The special entry reads these three lines, and the banner for three failed backups in a row
  // follows them.
  stdin.write('\n\n\n');
  await page.getByText(/Database backups have failed 3 times in a row: .+ NOT being backed up/).waitFor();
  expect((await received(app.onWarning))[0]?.message).toContain('failed 3 times');
  // The good backup of the day still equals its copy, so no attempt has replaced it with a damaged
  // one.
  expect(readFileSync(path).equals(readFileSync(yesterday))).toBe(true);

  await call(persistence.restoreFromBackup, yesterday);
  expect(await call(persistence.getStatus)).toMatchObject({ openError: null, lastIntegrity: { result: 'ok' } });
  // The restore is entered in the log of the restored database, once.
  expect(await call(events.list, { type: 'persistence.recovery' })).toHaveLength(1);
  await stop();
  expect(taskIds()).toEqual(['task']);
});

test.runIf(process.platform === 'linux')(
  'an encrypted database opens at the start with the keyring, and not without',
  async () => {
    const keyring = await startKeyring();
    addTask('task');
    const first = await launch({ env: keyring.env });
    await first.call(persistence.enableEncryption, PASSPHRASE);
    await first.stop();
    // With the keyring in use, the passphrase is in no file of the folder in the clear.
    expect(filesIn(folder.userData, PASSPHRASE)).toEqual([]);

    // The same folder without the keyring's environment: the program starts, but says why it
    // cannot decrypt.
    const without = await launch();
    await without.page.getByText('requires OS keychain to decrypt').first().waitFor();
    await without.stop();

    const { call } = await launch({ env: keyring.env });
    expect(await call(events.list, { type: 'persistence.integrity' })).not.toEqual([]);
    expect(await call(persistence.getStatus)).toMatchObject({ openError: null });
  },
);
