// What a large database costs: at the start, in a backup, and when a task is deleted.
// OSKAVEL_BENCH_LARGE=1 adds the start with 2 GB.

import { statSync } from 'node:fs';
import { persistence } from '#bridge';
import { installDesktop } from '#platform';
import { closeDb, dbPath, getDb } from '#services/db';
import { createBackup } from '../../services/db/backups/create';
import { startBackEnd } from '../back-end';
import { createFakeDesktop } from '../fakes/desktop';
import { addTask } from '../persistence';
import { drive, launchHeadless, openPage } from '../program';
import { tempFolder } from '../temp';
import { figure, measure } from './figures';

const MESSAGE = 'A line of an answer, neither short nor long. '.repeat(40);
const WRITE_INTERVAL_MS = 50;

const userData = tempFolder();
installDesktop(createFakeDesktop(userData));

let tasks = 0;
const addNextTask = (messages: number) => addTask(`task ${++tasks}`, messages, MESSAGE);

function growTo(megabytes: number): void {
  getDb();
  while (statSync(dbPath()).size < megabytes * 2 ** 20) addNextTask(500);
}

async function startUp(size: string): Promise<void> {
  closeDb();
  const browser = await launchHeadless();
  const backEnd = await startBackEnd({ userData });
  try {
    const page = await openPage(browser, await backEnd.nextAddress());
    figure(`start with ${size}, until the page has loaded`, Date.now() - backEnd.startedAt, 'ms');
    const { lastIntegrity } = await drive(page).call(persistence.getStatus);
    const check = `${lastIntegrity?.durationMs} ms of it the integrity check`;
    figure(`start with ${size}, until the database answers`, Date.now() - backEnd.startedAt, 'ms', check);
  } finally {
    await backEnd.stop();
    await browser.close();
  }
}

async function backUpWhileWriting(name: string): Promise<void> {
  const tasksBefore = tasks;
  const writer = setInterval(() => addNextTask(1), WRITE_INTERVAL_MS);
  const { ms, longestPauseMs } = await measure(() => createBackup('on-demand'));
  clearInterval(writer);
  figure(name, ms / 1000, 's', `aim: under 10 s; ${tasks - tasksBefore} writes meanwhile`);
  figure(`${name}, longest pause`, longestPauseMs, 'ms', 'aim: under 50 ms');
}

async function deleteTask(): Promise<void> {
  addTask('doomed', 500, MESSAGE);
  getDb().exec(`
    INSERT INTO artifacts (id, source_kind, artifact_type, title, sandbox_policy, created_at, updated_at)
      VALUES ('artifact', 'native', 'code', 'Large', 'text', 0, 0);
    INSERT INTO artifact_revisions
        (artifact_id, revision, content, content_sha256, size_bytes, actor_kind, source_message_id, created_at)
      SELECT 'artifact', rowid, hex(randomblob(10000)), hex(randomblob(32)), 20000, 'user', id, 0
      FROM messages ORDER BY rowid LIMIT 2000;
  `);
  const { ms } = await measure(() => getDb().exec("DELETE FROM conversations WHERE id = 'doomed'"));
  figure('delete a task of 500 messages beside 2,000 revisions of 20 KB', ms, 'ms', 'aim: under 100 ms');
}

growTo(250);
await startUp('250 MB');
await deleteTask();
growTo(400);
await backUpWhileWriting('back up 400 MB');
await backUpWhileWriting("back up 400 MB over the day's file");
if (process.env.OSKAVEL_BENCH_LARGE === '1') {
  growTo(2048);
  await startUp('2 GB');
}
closeDb();
