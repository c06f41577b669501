/*
 * Kills a child process in the middle of a restore or an encryption change, then opens what it
 * left behind. One uninterrupted run first tells how many steps the change has and how long it
 * takes. From that come the deaths: one at each step and some at random moments. Each run works on
 * its own copy of the prepared user data, so several can go side by side, and each must end in the
 * complete old state or the complete new one.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, expect, test } from 'vitest';
import { persistence } from '#bridge';
import { installDesktop } from '#platform';
import { closeDb, dbPath, getDb, registerPersistenceHandlers } from '#services/db';
import { useDatabase } from '#tests/database';
import { createFakeDesktop, REPOSITORY } from '#tests/fakes/desktop';
import { addTask, taskIds } from '#tests/persistence';
import { tempFolder } from '#tests/temp';
import { bundleForNode } from '../../scripts/bundle.js';
import { isDatabaseEncrypted } from './encryption/marker';
import { openWithPassphrase } from './encryption/open';
import { readStoredPassphrase } from './encryption/passphrase';
import { getLastIntegrityResult } from './integrity';

const SCRIPT = join(REPOSITORY, 'dist/test/doomed-change.js');
const AT_ONCE = 4;
/** At random moments, for each change. Besides, every step is the last one once. */
const KILLS = Number(process.env.KILLS ?? 4);
const MESSAGES_A_TASK = 500;
const [OLD, NEW] = ['old passphrase', 'new passphrase'];

const desktop = useDatabase();
beforeAll(async () => {
  await bundleForNode({ entryPoints: [join(REPOSITORY, 'tests/children/doomed-change.ts')], outfile: SCRIPT });
});

/** What the next start finds. The marker and the stored passphrase must be the ones that open the file. */
function nextStart(userData: string) {
  installDesktop(createFakeDesktop(userData));
  const tasks = taskIds();
  expect(getLastIntegrityResult()?.result).toBe('ok');
  // Two tasks must have exactly 1000 messages, so a partly copied table is noticed even if the
  // integrity check passes.
  expect(getDb().prepare('SELECT count(*) FROM messages').pluck().get()).toBe(tasks.length * MESSAGES_A_TASK);
  closeDb();
  const passphrase = isDatabaseEncrypted() ? readStoredPassphrase() : null;
  openWithPassphrase(dbPath(), passphrase, {}).close();
  return { tasks, passphrase };
}

const both = ['backed up', 'later'];

// The backup is made between the two tasks, so a restore loses 'later', while the encryption
// changes keep both.
test.each([
  { name: 'a restore', request: persistence.restoreFromBackup, from: null, to: null, tasks: ['backed up'] },
  { name: 'turning on', request: persistence.enableEncryption, from: null, to: NEW, tasks: both },
  { name: 'turning off', request: persistence.disableEncryption, from: OLD, to: null, tasks: both },
  { name: 'a new passphrase', request: persistence.changePassphrase, from: OLD, to: NEW, tasks: both },
])(
  'killed during $name, it starts with all of the old database or all of the new',
  { timeout: 300_000 },
  async (change) => {
    const { request, from, to, tasks } = change;
    registerPersistenceHandlers();
    addTask('backed up', MESSAGES_A_TASK, 'word '.repeat(200));
    const backup = await desktop.call(persistence.createBackup);
    addTask('later', MESSAGES_A_TASK, 'word '.repeat(200));
    if (from) await desktop.call(persistence.enableEncryption, from);
    // Closed before the folder is copied, so that no copy is taken from a database in use.
    closeDb();
    const [before, after] = [
      { tasks: both, passphrase: from },
      { tasks, passphrase: to },
    ];

    async function run(death: { fatalStep?: number; afterMs?: number }) {
      const userData = tempFolder();
      cpSync(desktop.userData, userData, { recursive: true });
      // The path must point into the copied folder, as a restore refuses a backup outside its own
      // backup directory.
      const args = from || to ? [from, to].filter(Boolean) : [join(userData, 'backups', backup.name)];
      const order = JSON.stringify({ userData, channel: request.channel, args, ...death });
      const child = fork(SCRIPT, [order], {
        cwd: REPOSITORY,
        execArgv: [],
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      });
      // Listened for from the beginning, since the child may die before the code below gets to
      // wait for it.
      const exit = once(child, 'exit');
      await once(child, 'message');
      child.send('go');
      // The first message said the child was ready; the next one carries the report. A timed death
      // resolves to an empty list, which leaves `report` undefined.
      const [report] = (await Promise.race([
        exit,
        death.afterMs ? sleep(death.afterMs, []) : once(child, 'message'),
      ])) as [{ answer: unknown; steps: number; ms: number }];
      child.kill('SIGKILL');
      expect(await exit).toEqual([null, 'SIGKILL']);
      const found = nextStart(userData);
      rmSync(userData, { recursive: true });
      return { report, found };
    }

    const { report, found } = await run({});
    expect(report.answer).toMatchObject({ success: true });
    expect(report.steps).toBeGreaterThan(1);
    expect(found).toEqual(after);

    // With 12 steps and 4 random kills this makes 16 deaths, run in four batches.
    const deaths = [
      ...Array.from({ length: report.steps }, (_, step) => ({ fatalStep: step + 1 })),
      ...Array.from({ length: KILLS }, () => ({ afterMs: 1 + Math.random() * report.ms })),
    ];
    while (deaths.length > 0) {
      const some = deaths.splice(0, AT_ONCE);
      for (const [index, { found }] of (await Promise.all(some.map(run))).entries()) {
        // Either state will do, but not a mixture, such as new tasks under the old passphrase. The
        // second argument names the death in the failure message.
        expect([before, after], JSON.stringify(some[index])).toContainEqual(found);
      }
    }
  },
);
