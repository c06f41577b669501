/*
 * Times the reading of settings and the recording and listing of events on a fresh database in a
 * temporary folder, then the pauses of a periodic checkpoint. The steps share that one database
 * and build on each other. Listing needs the 20,000 events recorded just before it, and the
 * checkpoint needs a reader that is still open.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { DEFAULT_APP_SETTINGS } from '#bridge';
import { installDesktop } from '#platform';
import { closeDb, dbPath, getDb, patchSettings, readSettings, startPeriodicCheckpoint } from '#services/db';
import { listEvents, recordEvent } from '#services/event-log';
import { openSqlite } from '../../services/db/sqlite';
import { createFakeDesktop } from '../fakes/desktop';
import { tempFolder } from '../temp';
import { figure, measure } from './figures';

async function microsecondsEach(times: number, work: () => unknown): Promise<number> {
  const { ms } = await measure(() => Array.from({ length: times }, work));
  return (ms * 1000) / times;
}

const record = () => recordEvent({ type: 'chat.error', actorKind: 'system', conversationId: 'c', payload: { n: 1 } });

installDesktop(createFakeDesktop(tempFolder()));
patchSettings(DEFAULT_APP_SETTINGS);
// Makes sure that the database is open before the first figure, which would otherwise include it.
getDb();
figure('read the settings', await microsecondsEach(20_000, readSettings), 'µs');
figure('record an event', await microsecondsEach(20_000, record), 'µs');
figure('list the newest 200 of 20,000 events', (await microsecondsEach(50, () => listEvents())) / 1000, 'ms');

const reader = openSqlite(dbPath()).exec('BEGIN; SELECT count(*) FROM events');
// Comes after the reader's snapshot, so that the checkpoint has something newer than what the
// reader still holds.
record();
const stop = startPeriodicCheckpoint(50);
const { longestPauseMs } = await measure(() => sleep(200));
figure('periodic checkpoint beside a reader, longest pause', longestPauseMs, 'ms', 'under 100');
stop();
reader.close();
closeDb();
