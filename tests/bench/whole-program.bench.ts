// The program with everything on, as a user has it open: its start, at rest, and a day's work of turns. What the way of
// a message and a round with a command cost is told by turns.bench.ts.

import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { chat, conversation, permissions, settings } from '#bridge';
import { startBackEnd } from '#tests/back-end';
import { keylessUserData, launchHeadless, openPage } from '#tests/program';
import { startView } from '#tests/view/start';
import { hold, startScriptedProvider } from '../provider/server';
import { figure, round } from './figures';
import { longestPauseMs } from './pauses';

const IDLE_MS = 60_000;
const MESSAGES = 5000;
const KEYS = 100;
const KEY_INTERVAL_MS = 100;
const TASKS = 4;
const TURNS = 500;
const CALLS_A_TURN = 2;
const FIELD = '[data-chat-input]';
/** A tick of the processor times in /proc. */
const TICK_MS = 10;

// Run one after another, so that they do not compete for the processor. The calls must stay below
// the constants, which are not initialised before their lines, while the functions are hoisted.
await startAndRest();
await workInLongTask();
await workAllDay();

async function startAndRest(): Promise<void> {
  // The browser is up before the back end starts, so its own launch is not part of the first
  // figure.
  const browser = await launchHeadless();
  const backEnd = await startBackEnd({ userData: keylessUserData() });
  const page = await openPage(browser, await backEnd.nextAddress());
  const field = page.locator(FIELD);
  await field.press('a');
  // The letter has to be in the field's value, which shows that the field accepts input and is not
  // merely visible.
  await page.waitForFunction((field) => document.querySelector<HTMLTextAreaElement>(field)?.value === 'a', FIELD);
  figure('process start to the first letter in the message field', Date.now() - backEnd.startedAt, 'ms', 'aim: 1,200');
  await field.press('Backspace');

  // The decoded size is counted, so the figure does not depend on how the scripts were compressed
  // on the way.
  const scriptBytes = await page.evaluate(() =>
    performance
      .getEntriesByType('resource')
      .filter(({ name }) => name.endsWith('.js'))
      .reduce((sum, script) => sum + (script as PerformanceResourceTiming).decodedBodySize, 0),
  );
  figure('scripts of the first page, before compression', scriptBytes / 1e6, 'MB', 'aim: 1');

  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  async function processorMs() {
    const { metrics } = await session.send('Performance.getMetrics');
    // The metric is in seconds. If it is missing, NaN carries through to the figure, where a 0
    // would pass for an idle page.
    const pageMs = 1000 * (metrics.find(({ name }) => name === 'ProcessTime')?.value ?? Number.NaN);
    const children = readFileSync(`/proc/${backEnd.pid}/task/${backEnd.pid}/children`, 'utf8').trim().split(' ');
    const ticks = [backEnd.pid, ...children].flatMap((pid) => {
      // The second field is the program's name in brackets and may itself contain spaces, so the
      // split starts after the last bracket. Counted from there, positions 11 to 14 are the user
      // and system times of the process, then the same two of its ended children.
      const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
      // Its own times, and those of the processes that it has started and that have ended, like git.
      return stat
        .slice(stat.lastIndexOf(')') + 2)
        .split(' ')
        .slice(11, 15);
    });
    return { pageMs, backEndMs: TICK_MS * ticks.reduce((sum, ticks) => sum + Number(ticks), 0) };
  }
  // The first minute lets the work of the start die down. The processor is measured over the
  // second minute only, as the difference of two readings.
  await sleep(IDLE_MS);
  const before = await processorMs();
  const memory = /^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${backEnd.pid}/status`, 'utf8'))?.[1];
  figure('memory of the back end, a minute after the start', Number(memory) / 1000, 'MB', 'aim: 120');
  await sleep(IDLE_MS);
  const after = await processorMs();
  // Processor time becomes a share of one core: 600 ms of work in 60,000 ms is 1 percent.
  const [backEndShare, pageShare] = [after.backEndMs - before.backEndMs, after.pageMs - before.pageMs].map(
    (ms) => (100 * ms) / IDLE_MS,
  ) as [number, number];
  const beside = `aim: under 1; back end ${round(backEndShare)}, page ${round(pageShare)}`;
  figure('processor at rest', backEndShare + pageShare, '% of a core', beside);
  await Promise.all([backEnd.stop(), browser.close()]);
}

async function workInLongTask(): Promise<void> {
  const provider = await startScriptedProvider();
  const view = await startView();
  const { page } = view;
  await view.call(settings.set, provider.settings);
  const other = (await view.call(conversation.create, provider.model)).id;
  const { id } = await view.call(conversation.create, provider.model);
  // The rows are written before the page opens, so it finds both tasks with the titles that the
  // clicks below look for. The recursive query counts from 1 to 5,000. Odd numbers are the user's
  // messages, so the newest row, message-5000, is an answer.
  await view.inBackEnd(
    ({ db }, { id, other, count }) =>
      db.getDb().exec(`
        UPDATE conversations SET title = iif(id = '${id}', 'The long task', 'The short task');
        INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES ('short', '${other}', 'user', 'Hi', 1);
        WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})
        INSERT INTO messages (id, conversation_id, role, content, created_at)
          SELECT 'message-' || i, '${id}', iif(i % 2, 'user', 'assistant'), 'A message of **ordinary** length, ' || i, i FROM n`),
    { id, other, count: MESSAGES },
  );
  await view.open();
  await page.getByTitle('The short task', { exact: true }).first().click();
  await page.locator('[data-message-id="short"]').waitFor();
  await sleep(1000);
  // Playwright has the browser copy every socket message to it, and has no switch for that.
  const { delegate } = Reflect.get(page, '_connection').toImpl(page);
  await delegate._mainFrameSession._client.send('Network.disable');

  // Started before the click and awaited after it, since the listener must already be there. It
  // listens in the capture phase, ahead of handlers further down, and counts from the event's own
  // timestamp, so time the click spent waiting in the queue is included.
  const switched = page.evaluate(async (selector) => {
    const { timeStamp } = await new Promise<Event>((resolve) => addEventListener('click', resolve, { capture: true }));
    while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - timeStamp;
  }, `[data-message-id="message-${MESSAGES}"]`);
  await page.getByTitle('The long task', { exact: true }).first().click();
  figure('switch to a task of 5,000 messages, newest rows', await switched, 'ms', 'aim: 300');
  // The older rows follow in pieces.
  await page.locator('[data-message-id="message-1"]').waitFor({ state: 'attached', timeout: 120_000 });

  const end = hold();
  // 20,000 words at 5 ms take at least 100 seconds, while 100 keys at 100 ms take about 10, so the
  // stream outlasts the typing. The hold at the end is never released; the turn ends by the cancel
  // below.
  provider.script({ steps: [...Array.from({ length: 20_000 }, () => 'word '), end], paceMs: 5 });
  const turn = view.ask(chat.send, { conversationId: id, model: provider.model, content: 'Go on' });
  await page.getByText('word word').first().waitFor();
  await page.locator(FIELD).focus();
  // A handle keeps the live array in the page, to be copied once the typing is over. A plain
  // evaluate would return it while still empty.
  const paints = await page.evaluateHandle(() => {
    const paints: number[] = [];
    addEventListener('keydown', ({ timeStamp }) => {
      const { port1, port2 } = new MessageChannel();
      // A message that is posted in an animation frame arrives once that frame is painted.
      port1.onmessage = () => paints.push(performance.now() - timeStamp);
      requestAnimationFrame(() => port2.postMessage(null));
    });
    return paints;
  });
  for (let key = 0; key < KEYS; key++) {
    await sleep(KEY_INTERVAL_MS);
    await page.keyboard.press('a');
  }
  // Gives the last key time to be painted before the times are read.
  await sleep(KEY_INTERVAL_MS);
  const sorted = (await paints.jsonValue()).sort((a, b) => a - b);
  const median = round(sorted[sorted.length >> 1]!);
  figure(
    'key press to paint beside a stream, p95',
    sorted[Math.floor(sorted.length * 0.95)]!,
    'ms',
    `aim: 33; median ${median}`,
  );
  // The cancel has to come first, because the turn would otherwise wait for the hold.
  await view.call(chat.cancel, id);
  await turn;
  await view.stop();
  await provider.close();
}

async function workAllDay(): Promise<void> {
  const provider = await startScriptedProvider();
  const view = await startView();
  await view.call(settings.set, provider.settings);
  await view.call(permissions.setGlobalPolicy, 'shell_command', 'allow');
  await view.open();
  provider.otherwise(({ messages }) => {
    // Kept, the requests would fill this process.
    provider.requests.length = provider.chats.length = 0;
    // A task goes through many turns, so only the tool results after the newest question count.
    // None or one brings another call, and two bring the answer: three requests a turn.
    const lastQuestion = messages.findLastIndex(({ role }) => role === 'user');
    const calls = messages.slice(lastQuestion).filter(({ role }) => role === 'tool').length;
    return calls < CALLS_A_TURN ? { call: 'shell_command', args: { command: 'echo hi' } } : 'Done';
  });

  const memory = () =>
    view.inBackEnd(() => {
      // Resident memory is read before the collection, so it includes garbage, while the heap is
      // read after it and shows live objects. The gc function exists only in contexts made after
      // the flag is set, hence the new one.
      const rss = process.memoryUsage.rss() / 1e6;
      process.getBuiltinModule('node:v8').setFlagsFromString('--expose-gc');
      process.getBuiltinModule('node:vm').runInNewContext('gc')();
      return { rss, heapUsed: process.memoryUsage().heapUsed / 1e6 };
    });
  const before = await memory();
  let turns = 0;
  async function workOnTask(): Promise<void> {
    const { id } = await view.call(conversation.create, provider.model);
    // The four tasks draw from one counter. Test and increment happen without an await between
    // them, so together they run exactly 500 turns, however unevenly these fall.
    while (turns++ < TURNS) {
      await view.call(chat.send, { conversationId: id, model: provider.model, content: 'Go on' });
    }
  }
  // Each worker stays in one conversation, so the histories grow during the measurement.
  const pause = await longestPauseMs(view, () => Promise.all(Array.from({ length: TASKS }, workOnTask)));
  const after = await memory();
  const name = `${TURNS} turns with tools, ${TASKS} at once`;
  figure(`${name}, longest pause`, pause, 'ms', 'aim: 50');
  const heap = `aim: 50; of live JavaScript objects ${round(after.heapUsed - before.heapUsed)}`;
  figure(`${name}, growth of the back end`, after.rss - before.rss, 'MB', heap);
  await view.stop();
  await provider.close();
}
