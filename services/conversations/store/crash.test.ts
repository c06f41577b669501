/*
 * Kills a child process in the middle of its writes and then opens the database it left behind.
 * The writer runs from a bundle that is built once before the tests, and reports each saved id
 * through an extra pipe. What was reported must be there, and every message must be complete with
 * its index row and artifacts.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, expect, test } from 'vitest';
import { installDesktop } from '#platform';
import { closeDb, getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { createFakeDesktop, REPOSITORY } from '#tests/fakes/desktop';
import { tempFolder } from '#tests/temp';
import { countRows, newTask, say } from '#tests/transcripts';
import { bundleForNode } from '../../../scripts/bundle.js';
import { backfillSessionsFts } from '../search/backfill';

const SCRIPT = join(REPOSITORY, 'dist/test/doomed-writer.js');

const desktop = useDatabase();
beforeAll(async () => {
  await bundleForNode({ entryPoints: [join(REPOSITORY, 'tests/children/doomed-writer.ts')], outfile: SCRIPT });
});

function startWriter(userData: string, work: 'save' | 'rebuild') {
  // The fourth entry opens descriptor 3 as the pipe for the reports, while errors still show in
  // the test's output.
  return spawn(process.execPath, [SCRIPT, userData, work], { stdio: ['ignore', 'ignore', 'inherit', 'pipe'] });
}

/** Answers the ids of the messages that the writer reported as saved. */
async function killWhileSaving(userData: string, times: number): Promise<string[]> {
  let reported = '';
  for (let kills = 0; kills < times; kills++) {
    const writer = startWriter(userData, 'save');
    // Listening starts before the kill, so the event cannot be missed.
    const closed = once(writer, 'close');
    const reports = writer.stdio[3]!;
    reports.on('data', (ids) => {
      reported += ids;
    });
    // A writer that dies before its first report ends the wait too, and then fails the check for
    // `SIGKILL` below.
    await Promise.race([once(reports, 'data'), closed]);
    await sleep(Math.random() * 30);
    writer.kill('SIGKILL');
    expect(await closed).toEqual([null, 'SIGKILL']);
  }
  return reported.trim().split('\n');
}

test('killed 50 times while saving, no message is lost or half there', { timeout: 300_000 }, async () => {
  const folders = Array.from({ length: 5 }, tempFolder);
  const reported = await Promise.all(folders.map((userData) => killWhileSaving(userData, 10)));

  for (const [index, userData] of folders.entries()) {
    installDesktop(createFakeDesktop(userData));
    const sorted = (sql: string) => getDb().prepare<[], string>(sql).pluck().all().sort();
    const messages = sorted('SELECT id FROM messages');
    const twice = [...messages, ...messages].sort();
    // Only a subset is required: the kill may fall between a save and its report.
    expect(messages).toEqual(expect.arrayContaining(reported[index]!));
    expect(sorted('SELECT message_id FROM sessions_fts')).toEqual(messages);
    expect(sorted('SELECT source_message_id FROM artifacts')).toEqual(twice);
    expect(sorted('SELECT source_message_id FROM artifact_revisions')).toEqual(twice);
    closeDb();
  }
});

test('killed while it builds the search index, the next start builds all of it', async () => {
  say(newTask('A title'), 'A message');
  getDb().exec('DELETE FROM sessions_fts');
  closeDb();

  // No signal is sent from here; the child's run has to end by `SIGKILL` on its own.
  expect(await once(startWriter(desktop.userData, 'rebuild'), 'close')).toEqual([null, 'SIGKILL']);
  expect(countRows('sessions_fts')).toBe(0);
  // Two rows: the title and the message.
  expect(backfillSessionsFts()).toEqual({ rebuilt: true, rows: 2 });
});
