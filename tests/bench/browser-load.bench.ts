// Browser Developer Mode under load: 60 recorded tabs that log and fetch without rest, while one task takes a DOM
// snapshot every second. It runs for one minute; OSKAVEL_BENCH_MINUTES=10 asks for the long run.

import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { browser, chat, conversation, settings } from '#bridge';
import { startSite } from '../kit/site';
import { startView } from '../kit/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure, round } from './figures';
import { longestPauseMs } from './pauses';

const MINUTES = Number(process.env.OSKAVEL_BENCH_MINUTES) || 1;
const TASKS = 20;
const TABS_PER_TASK = 3;
const LINES_PER_SECOND = 100;
const REQUESTS_PER_SECOND = 20;
const NODES = 5000;

/**
 * The pages wait for the word, so that all are open and recorded before the machine is busy. Where it cannot keep up,
 * they leave requests out rather than pile them up, and the rate that was reached is printed.
 */
const BUSY_SCRIPT = `<script>
  const start = new BroadcastChannel('start');
  start.onmessage = () => {
    let line = 0, waiting = 0;
    setInterval(() => {
      for (let n = 0; n < ${LINES_PER_SECOND / REQUESTS_PER_SECOND}; n++) console.log('line', line++, 'token=abc');
      if (waiting > 2) return;
      waiting++;
      fetch('/data?' + line).then((answer) => answer.text()).finally(() => waiting--);
    }, ${1000 / REQUESTS_PER_SECOND});
  };
</script>`;

const provider = await startScriptedProvider();
const site = await startSite({
  '/busy': BUSY_SCRIPT,
  '/large': `${BUSY_SCRIPT}${'<p class="row">Some text</p>'.repeat(NODES / 2)}`,
  '/start': `<script>new BroadcastChannel('start').postMessage('')</script>`,
  '/data': (_, response) => response.setHeader('Cache-Control', 'no-store').end('{}'),
});
const program = await startView({ env: { OSKAVEL_NO_SANDBOX: '1' } });
const { call, inBackEnd } = program;

async function openTabs(): Promise<{ tabs: string[]; lastTask: string }> {
  const tabs: string[] = [];
  let lastTask = '';
  for (let task = 1; task <= TASKS; task++) {
    lastTask = (await call(conversation.create, provider.model)).id;
    for (let n = 1; n <= TABS_PER_TASK; n++) {
      const path = task === TASKS && n === TABS_PER_TASK ? '/large' : '/busy';
      const { id } = await call(browser.newTab, { url: site.origin + path, ownerId: lastTask });
      await call(browser.developerAttach, { id });
      tabs.push(id);
    }
  }
  return { tabs, lastTask };
}

/** From the model's call until the model has the result. */
async function snapshotMs(conversationId: string): Promise<number> {
  provider.script({ call: 'browser_dom_snapshot', args: { max_nodes: 500 } }, 'Done');
  await call(chat.send, { conversationId, model: provider.model, content: 'Look' });
  const [asked, answered] = provider.requests.splice(0).slice(-2);
  const result = String(provider.chats.splice(0).at(-1)!.messages.at(-1)!.content);
  // A snapshot that timed out counts with the time that it was given.
  if (!result.endsWith('timed out') && !result.includes('"availableNodes":5'))
    throw new Error(`No snapshot: ${result.slice(0, 300)}`);
  return answered!.at - asked!.at;
}

/** After a collection, so that only what is kept counts. */
function backEndHeapMb(): Promise<number> {
  return inBackEnd(() => {
    process.getBuiltinModule('node:v8').setFlagsFromString('--expose-gc');
    process.getBuiltinModule('node:vm').runInNewContext('gc')();
    return process.memoryUsage().heapUsed / 2 ** 20;
  });
}

/** Memory that processes share is counted once. */
function viewBrowserMb(): number {
  const kilobytes = execFileSync('ps', ['axww', '-o', 'pid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(join(program.userData, 'view-profile')))
    .map((line) => readFileSync(`/proc/${Number.parseInt(line, 10)}/smaps_rollup`, 'utf8'))
    .map((usage) => Number(/^Pss:\s+(\d+)/m.exec(usage)?.[1]));
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024;
}

async function snapshotEverySecond(task: string, forMs: number): Promise<{ times: number[]; pauseMs: number }> {
  const times: number[] = [];
  const pauseMs = await longestPauseMs(program, async () => {
    for (const end = performance.now() + forMs; performance.now() < end; ) {
      times.push((await Promise.all([snapshotMs(task), sleep(1000)]))[0]);
    }
  });
  return { times, pauseMs };
}

try {
  await call(settings.set, {
    ...provider.settings,
    toolSurface: 'full',
    browserDeveloperModeEnabled: true,
    browserDeveloperSitePolicies: { [site.origin]: 'allow' },
  });
  await program.open();
  const { tabs, lastTask } = await openTabs();
  figure(`view browser with ${tabs.length} idle tabs, memory`, viewBrowserMb(), 'MB');
  figure(`DOM snapshot of ${NODES} nodes, the tabs idle`, await snapshotMs(lastTask), 'ms');
  await call(browser.newTab, { url: `${site.origin}/start`, ownerId: null });

  // At the full rate the lists take 25 s to fill, so memory is compared between the middle and the end.
  const startedAt = performance.now();
  const first = await snapshotEverySecond(lastTask, MINUTES * 30_000);
  const halfwayMb = await backEndHeapMb();
  const second = await snapshotEverySecond(lastTask, MINUTES * 30_000);
  const requestRate = site.requested.length / ((performance.now() - startedAt) / 1000);

  const name = `${tabs.length} busy tabs for ${MINUTES} min`;
  const times = [...first.times, ...second.times].sort((a, b) => a - b);
  const statuses = await Promise.all(tabs.map((id) => call(browser.developerStatus, { id })));
  const counts = statuses.flatMap(({ observation }) => [observation!.consoleCount, observation!.networkCount]);
  figure(`${name}, requests`, requestRate, 'a second', `asked for: ${tabs.length * REQUESTS_PER_SECOND}`);
  figure(
    `${name}, DOM snapshot`,
    times[times.length >> 1]!,
    'ms',
    `median; slowest ${round(times.at(-1)!)}; aim: under 1 s`,
  );
  figure(`${name}, longest pause of the back end`, Math.max(first.pauseMs, second.pauseMs), 'ms', 'aim: 50 ms at most');
  figure(`${name}, back-end heap`, await backEndHeapMb(), 'MB', `halfway: ${round(halfwayMb)} MB; aim: flat`);
  figure(`${name}, view browser memory`, viewBrowserMb(), 'MB');
  figure(`${name}, longest list`, Math.max(...counts), 'entries', `500 at most; shortest: ${Math.min(...counts)}`);
} finally {
  await program.stop();
  site.close();
  await provider.close();
}
