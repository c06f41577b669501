// What it costs to refresh the review of a large repository, and whether a task's own git commands notice.

import { execFile } from 'node:child_process';
import { utimesSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { review } from '#bridge';
import { installDesktop } from '#platform';
import { registerReviewHandlers, shutdownReviewWatcher } from '#services/git';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { createRepository, PLAIN_GIT } from '../kit/git';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';
import { manyFiles, nameOfFile } from './many';

const ADDS = 200;

// Child processes inherit this environment, so it has to be set before the first git command runs.
Object.assign(process.env, PLAIN_GIT);
const desktop = createFakeDesktop(tempFolder());
installDesktop(desktop);
registerReviewHandlers();
const { root: cwd, write } = createRepository(manyFiles(50_000, 'old\n'));
write(manyFiles(5000, 'changed\n'));

async function refresh(): Promise<void> {
  // Both requests are under way at the same time, so a refresh lasts as long as the slower one. A
  // failed answer throws below, lest it count as a quick one.
  const asked = [review.status, review.summary].map(({ channel }) => desktop.requests.dispatch(channel, [{ cwd }]));
  for (const answer of await Promise.all(asked)) if (!answer.success) throw new Error(answer.error);
}

const { ms, longestPauseMs } = await measure(refresh);
figure('status and summary of 50,000 files, 5,000 changed', ms, 'ms');
figure('status and summary of 50,000 files, longest pause', longestPauseMs, 'ms', 'aim: under 50 ms');

/**
 * Shared by the loop of adds and the three views. Each view looks at it only between two
 * refreshes, so one that has begun is still completed.
 */
let adding = true;
let [refreshes, failures] = [0, 0];
/**
 * `map` starts all three loops at once, and they go on beside the adds below.
 */
const views = [1, 2, 3].map(async () => {
  for (; adding; refreshes++) await refresh();
});
for (let index = 0; index < ADDS; index++) {
  // A file that is touched but unchanged is what tempts a reader to rewrite the index.
  utimesSync(join(cwd, nameOfFile(10_000 + index)), 1, 1);
  // The adds run one after another, so they cannot get in each other's way, only in that of the
  // refreshes. A failure is counted and the run goes on.
  await promisify(execFile)('git', ['add', nameOfFile(index)], { cwd }).catch(() => failures++);
}
adding = false;
// Waits for the last refreshes, so that the count is final and the watcher is not shut down under
// a running request.
await Promise.all(views);
figure('`git add` while three views refresh', failures, `of ${ADDS} failed`, `${refreshes} refreshes meanwhile`);
shutdownReviewWatcher();
