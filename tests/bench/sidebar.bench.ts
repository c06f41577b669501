// 10,000 tasks with 400,000 messages. The list stands at row 500 while four tasks finish a turn every five seconds.
// "Needs attention" and "Activity" are open.

import { setTimeout as sleep } from 'node:timers/promises';
import { chat, settings } from '#bridge';
import { startView } from '../kit/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure } from './figures';
import { storeTasks } from './many';
import { longestPauseMs } from './pauses';

const TASKS = 10_000;
const MESSAGES_A_TASK = 40;
const WORKING_TASKS = 4;
const TURN_INTERVAL_MS = 5000;
const ROUNDS = 5;
const ROW = 500;

const provider = await startScriptedProvider();
const view = await startView();
const { page } = view;
await view.call(settings.set, provider.settings);

await storeTasks(view, TASKS, MESSAGES_A_TASK);

let bytes = 0;
// Has to listen before `view.open()`, because a socket that is already open is not reported again.
page.on('websocket', (socket) =>
  socket.on('framereceived', ({ payload }) => {
    bytes += Buffer.byteLength(payload);
  }),
);

const opening = performance.now();
await view.open();
const rows = page.getByRole('list', { name: 'recent tasks' }).locator('li:has(button)');
await rows.first().waitFor();
figure('10,000 tasks, until the list shows', performance.now() - opening, 'ms');

await rows.first().click();
for (const name of [/^Needs attention \d/, /^Activity \d/]) await page.getByRole('button', { name }).click();
// Scrolling to the last row makes the list load more. It goes on to at least 550 rows, so that row
// 500 has others below it. The locator looks the rows up anew on each pass.
while ((await rows.count()) < ROW + 50) await rows.last().evaluate((row) => row.scrollIntoView());
const watchedRow = page.getByTitle(`Task ${ROW}`, { exact: true });
await watchedRow.evaluate((row) => row.scrollIntoView({ block: 'center' }));

async function finishTurns(rounds: number): Promise<void> {
  for (let turn = 0; turn < rounds * WORKING_TASKS; turn++) {
    // Scripted before the message is sent, so that the answer is ready when the provider is asked.
    provider.script(['A ', 'short ', 'answer.']);
    // The tasks take turns: turn 5 goes to task 1, whose id is that number padded with zeros to 36
    // characters.
    const conversationId = String(turn % WORKING_TASKS).padStart(36, '0');
    const sent = view.call(chat.send, { conversationId, content: 'Go on', model: provider.model });
    // A turn takes at least 1,250 ms, so each of the four tasks finishes one about every 5 s. A
    // slower answer delays the next turn, and turns never overlap.
    await Promise.all([sent, sleep(TURN_INTERVAL_MS / WORKING_TASKS)]);
  }
}

// The first turn of a run loads much that the later ones find ready.
await finishTurns(1);
const topOfRow = () => watchedRow.evaluate((row) => row.getBoundingClientRect().top);
const topBefore = await topOfRow();
// The counters start again here, so that opening, scrolling and the first round stay out of the
// figures for each turn.
view.requests.length = 0;
bytes = 0;

/**
 * Watches the frames from here on and returns an object, not a number, so that the handle still
 * sees the maximum change later.
 */
const frames = await page.evaluateHandle(() => {
  const longest = { ms: 0 };
  let last = performance.now();
  requestAnimationFrame(function tick() {
    longest.ms = Math.max(longest.ms, performance.now() - last);
    last = performance.now();
    requestAnimationFrame(tick);
  });
  return longest;
});
const longestPause = await longestPauseMs(view, () => finishTurns(ROUNDS));

/**
 * 20 turns. With 400,000 bytes received, for example, the figure below would be 20 KB a turn.
 */
const turns = ROUNDS * WORKING_TASKS;
figure('10,000 tasks, longest frame', await frames.evaluate(({ ms }) => ms), 'ms', 'aim: under 50');
figure('10,000 tasks, longest pause of the back end', longestPause, 'ms', 'aim: under 50');
figure('10,000 tasks, requests for each finished turn', view.requests.length / turns, 'requests');
figure('10,000 tasks, received for each finished turn', bytes / turns / 1000, 'KB');
// Turns that finish reorder or change what stands above the row, and the view should hold still
// nevertheless.
figure(`10,000 tasks, row ${ROW} has moved by`, Math.abs((await topOfRow()) - topBefore), 'px');

await view.stop();
await provider.close();
