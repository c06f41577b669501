import { expect, test } from 'vitest';
import { events, persistence, settings } from '#bridge';
import { closeDb, getDb, registerPersistenceHandlers } from '#services/db';
import { useDatabase } from '../database';
import { startKeyring } from '../keyring';
import { addTask, damageDatabase, filesIn, SAMPLE_TEXT, taskIds } from '../persistence';
import { launchProgram } from '../running';

/** Prepares the user-data folder for the program, and reads it when the program has ended. */
const folder = useDatabase();
const PASSPHRASE = 'correct horse';

function launch(env?: NodeJS.ProcessEnv) {
  closeDb();
  return launchProgram({ userData: folder.userData, env });
}

test('maintenance and encryption work through the page, and the event log tells of them', async () => {
  addTask('task');
  const program = await launch();
  const { call } = program;
  expect(await call(persistence.getStatus)).toMatchObject({
    openError: null,
    lastIntegrity: { ok: true },
    backupCount: 0,
  });
  expect(await call(persistence.forceCheckpoint)).toMatchObject({ ok: true });
  expect(await call(persistence.runIntegrityCheck)).toMatchObject({ result: 'ok' });
  expect(await call(persistence.setReadOnlyMode, 'true' as never)).toEqual({ readOnlyMode: false });
  expect(await call(persistence.setReadOnlyMode, true)).toEqual({ readOnlyMode: true });
  expect(await call(persistence.runIntegrityCheck)).toMatchObject({ result: 'no database handle available' });

  await expect(call(persistence.enableEncryption, PASSPHRASE)).rejects.toThrow("Refusing to write 'encryption' key");
  await call(settings.grantPlaintextConsent);
  await call(persistence.enableEncryption, PASSPHRASE);
  await call(persistence.changePassphrase, PASSPHRASE, 'battery staple');
  const backup = await call(persistence.createBackup);
  const [event] = await call(events.list, { type: 'persistence.backup' });
  expect(event?.payload).toEqual({ path: backup.path, bytes: backup.bytes, reason: 'on-demand' });
  expect(await call(events.get, event!.id)).toEqual(event);
  expect(await call(events.timeline, { conversationId: 'task' })).toEqual([]);
  expect(await program.stop()).toBe(0);
  expect(filesIn(folder.userData, SAMPLE_TEXT)).toEqual(['oskavel.db.preencrypt-*']);
  expect(program.output()).not.toMatch(/correct horse|battery staple/);

  const again = await launch();
  expect(await again.call(persistence.getEncryptionStatus)).toMatchObject({ databaseEncrypted: true });
  expect(await again.call(events.get, event!.id)).toEqual(event);
  await again.call(persistence.disableEncryption, 'battery staple');
  await again.stop();
  expect(taskIds()).toEqual(['task']);
});

test.each([
  ['of a newer version', () => getDb().pragma('user_version = 35'), /cannot be opened: .*35.*34/],
  ['that is damaged', damageDatabase, /failed its integrity check/],
])('with a database %s the page says so, and a backup brings the tasks back', async (_name, spoil, banner) => {
  registerPersistenceHandlers();
  addTask('task');
  await folder.call(persistence.createBackup);
  spoil();

  const { page, call, stop } = await launch();
  await page.getByText(banner).waitFor();
  const [backup] = await call(persistence.listBackups);
  await call(persistence.restoreFromBackup, backup!.path);
  expect(await call(persistence.getStatus)).toMatchObject({ openError: null, lastIntegrity: { result: 'ok' } });
  expect(await call(events.list, { type: 'persistence.recovery' })).toHaveLength(1);
  await stop();
  expect(taskIds()).toEqual(['task']);
});

test.runIf(process.platform === 'linux')(
  'an encrypted database opens at the start with the keyring, and not without',
  async () => {
    const keyring = await startKeyring();
    addTask('task');
    const first = await launch(keyring.env);
    await first.call(persistence.enableEncryption, PASSPHRASE);
    await first.stop();
    expect(filesIn(folder.userData, PASSPHRASE)).toEqual([]);

    const without = await launch();
    await without.page.getByText('requires OS keychain to decrypt').waitFor();
    await without.stop();

    const { call } = await launch(keyring.env);
    expect(await call(events.list, { type: 'persistence.integrity' })).not.toEqual([]);
    expect(await call(persistence.getStatus)).toMatchObject({ openError: null });
  },
);
