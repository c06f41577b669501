// The scheduler: an idle tick and the longest cron search.
// OSKAVEL_BENCH_LARGE=1 adds 300 automations that are due at once, which takes three minutes.

import { setTimeout as sleep } from 'node:timers/promises';
import { installDesktop } from '#platform';
import { eventRecorder } from '#services/base';
import { closeDb, getDb, transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { startAutomations, stopAutomations } from '#services/loops';
import { patchSettings } from '#services/settings';
import { tickAutomationsOnce } from '../../services/loops/automations/scheduler';
import { createAutomation } from '../../services/loops/automations/store';
import { nextFireAfter } from '../../services/loops/triggers/cron';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { startScriptedProvider } from '../provider/server';
import { figure, measure } from './figures';

const WAITING = 1000;
const DUE = 300;
const REPLY_MS = 10_000;
const REPEATS = 100;

installDesktop(createFakeDesktop(tempFolder()));
eventRecorder.fill(recordEvent);
const provider = await startScriptedProvider();
patchSettings({ ...provider.settings, loopsEnabled: true });

/**
 * Gives the mean of 100 repetitions. Each is awaited before the next begins, so synchronous and
 * asynchronous work can both be measured.
 */
async function msEach(work: () => unknown): Promise<number> {
  const { ms } = await measure(async () => {
    for (let repeat = 0; repeat < REPEATS; repeat++) await work();
  });
  return ms / REPEATS;
}

function createMany(count: number, at: number): void {
  // One transaction for all rows, so that they are committed once and not one by one.
  transaction(() => {
    for (let n = 0; n < count; n++) {
      createAutomation({ label: `${n}`, prompt: `${n}`, model: provider.model, trigger: { kind: 'one_shot', at } });
    }
  });
}

async function runManyAtOnce(): Promise<void> {
  let parallel = 0;
  let peak = 0;
  provider.otherwise(async () => {
    // Counted up before the wait and down after it, so `peak` is the largest number of replies
    // that were held open together. At about 33, the 300 automations need ten rounds of 10 s,
    // roughly 100 s.
    peak = Math.max(peak, ++parallel);
    await sleep(REPLY_MS);
    parallel--;
    return 'Done.';
  });
  // Time 0 lies in 1970, so all of them are due at the first tick.
  createMany(DUE, 0);
  const ofRuns = (what: string) => getDb().prepare(`SELECT ${what} FROM automation_runs`).pluck().get() as number;
  startAutomations();
  // `count(finished_at)` skips rows where it is null, so runs still going do not count. A failed
  // run can end the loop too, which is why the completed ones are counted separately below.
  while (ofRuns('count(finished_at)') < DUE) await sleep(100);
  stopAutomations();

  const completed = ofRuns("count(DISTINCT automation_id) FILTER (WHERE status = 'completed')");
  // Both numbers must be 300: fewer distinct automations means that some did not complete, and
  // more calls than that means that something ran twice.
  if (completed !== DUE || provider.chats.length !== DUE) {
    throw new Error(`${completed} of ${DUE} automations completed, in ${provider.chats.length} calls`);
  }
  figure(`${DUE} automations due at once, peak`, peak, 'calls', 'aim: about 33');
  const seconds = ofRuns('max(finished_at) - min(started_at)') / 1000;
  figure(`${DUE} automations due at once, first start to last end`, seconds, 's', 'aim: under 180');
}

// Due in a day (86,400,000 ms), so the measured tick has to look past 1,000 automations without
// starting one.
createMany(WAITING, Date.now() + 86_400_000);
figure('one tick over 1,000 automations', await msEach(tickAutomationsOnce), 'ms', 'aim: 20');
// 30 February does not exist, so the search runs to its limit before it gives up.
figure('search for a cron time that never comes', await msEach(() => nextFireAfter('0 0 30 2 *')), 'ms', 'aim: 1');
// Comes after the tick was measured, since it adds 300 more automations and their runs.
if (process.env.OSKAVEL_BENCH_LARGE === '1') await runManyAtOnce();
closeDb();
await provider.close();
