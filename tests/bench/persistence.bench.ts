// What storage costs: in everyday use, and with a large database at the start, in a backup and when a task is deleted.
// OSKAVEL_BENCH_LARGE=1 adds the start with 2 GB.

import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { DEFAULT_APP_SETTINGS, persistence } from '#bridge';
import { installDesktop } from '#platform';
import { backfillSessionsFts } from '#services/conversations';
import { closeDb, dbPath, getDb, startPeriodicCheckpoint } from '#services/db';
import { listEvents, recordEvent } from '#services/event-log';
import { patchSettings, readSettings } from '#services/settings';
import { createBackup } from '../../services/db/backups/create';
import { openSqlite } from '../../services/db/sqlite';
import { startBackEnd } from '../kit/back-end';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { addTask } from '../kit/persistence';
import { drive, launchHeadless, openPage } from '../kit/program';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';

/**
 * 45 characters repeated 40 times, so each message holds 1,800 characters.
 */
const MESSAGE = 'A line of an answer, neither short nor long. '.repeat(40);
const WRITE_INTERVAL_MS = 50;

const userData = tempFolder();
installDesktop(createFakeDesktop(userData));

/**
 * Numbers the task names and also tells `backUpWhileWriting` how many writes got through. The task
 * `doomed` bypasses `addNextTask` and is not counted.
 */
let tasks = 0;
const addNextTask = (messages: number) => addTask(`task ${++tasks}`, messages, MESSAGE);

async function everydayUse(): Promise<void> {
  const record = () => recordEvent({ type: 'chat.error', actorKind: 'system', conversationId: 'c', payload: { n: 1 } });
  // `Array.from` calls `work` `times` times in a row, and the whole span is divided by that
  // number. It would not wait for promises, so `work` has to be synchronous.
  const msEach = async (times: number, work: () => unknown) =>
    (await measure(() => Array.from({ length: times }, work))).ms / times;

  patchSettings(DEFAULT_APP_SETTINGS);
  figure('create a new database', await msEach(1, getDb), 'ms');
  figure('read the settings', 1000 * (await msEach(20_000, readSettings)), 'µs');
  figure('record an event', 1000 * (await msEach(20_000, record)), 'µs');
  // Relies on the 20,000 events that the figure before has just recorded.
  figure('list the newest 200 of 20,000 events', await msEach(50, () => listEvents()), 'ms');
}

async function checkpointBesideReader(): Promise<void> {
  // In SQLite a plain BEGIN takes no snapshot yet. The SELECT starts the read, which then stays
  // open until `reader.close()`.
  const reader = openSqlite(dbPath()).exec('BEGIN; SELECT count(*) FROM events');
  // Written after the reader's snapshot, so the log holds pages that a checkpoint cannot finish
  // with while the reader is open.
  addNextTask(1);
  const stop = startPeriodicCheckpoint(50);
  // The measured work only sleeps, so a long pause in this span comes from something else in this
  // process, here the checkpoint.
  const { longestPauseMs } = await measure(() => sleep(200));
  figure('periodic checkpoint beside a reader, longest pause', longestPauseMs, 'ms', 'aim: under 100 ms');
  stop();
  reader.close();
}

/**
 * Adds tasks of 500 messages until the main database file has reached the size, so it may end
 * slightly above it. A file that is large enough already stays as it is. For 250 the limit is
 * 262,144,000 bytes.
 */
function growTo(megabytes: number): void {
  while (statSync(dbPath()).size < megabytes * 2 ** 20) addNextTask(500);
}

/**
 * Hands the database over to a back end of its own on the same folder, which is why this process
 * closes it first. Both figures count from `startedAt`, so the second contains the first.
 */
async function startUp(size: string): Promise<void> {
  closeDb();
  // Launched before the back end, so that the browser's own start is not part of the figures.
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

/**
 * The writer shares the event loop with the backup, so its count shows how often the backup let
 * other work in. A backup of 4 s leaves room for at most about 80 writes at 50 ms each.
 */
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
  // The 2,000 revisions name the oldest messages, not those of `doomed`, which was added last. Ten
  // thousand random bytes give 20,000 hex digits, about 40 MB in all.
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

await everydayUse();
await checkpointBesideReader();
// With an empty search index the start would also index every message, which an ordinary start does not.
backfillSessionsFts();
growTo(250);
await startUp('250 MB');
await deleteTask();
growTo(400);
await backUpWhileWriting('back up 400 MB');
// Runs the same backup a second time, so that it meets what the first one left behind.
await backUpWhileWriting("back up 400 MB over the day's file");
if (process.env.OSKAVEL_BENCH_LARGE === '1') {
  growTo(2048);
  await startUp('2 GB');
}
closeDb();
