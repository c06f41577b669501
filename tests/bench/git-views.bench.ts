// A repository of 50,000 files, 5,000 of them changed, with the header, the footer and the right panel on it, while
// five files a second are written. The panel shows the environment for the first half, and the review for the second,
// where files are staged. It runs for one minute; OSKAVEL_BENCH_MINUTES=10 asks for the long run.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createRepository, PLAIN_GIT } from '../kit/git';
import { tempFolder } from '../kit/temp';
import { startScriptedProvider } from '../provider/server';
import { startBarePage } from './bare-page';
import { figure, round } from './figures';
import { manyFiles, nameOfFile } from './many';

/**
 * Without the variable, or with zero or something that is no number, the run takes one minute.
 */
const MINUTES = Number(process.env.OSKAVEL_BENCH_MINUTES) || 1;
const HALF_MS = MINUTES * 30_000;
const CHANGED = 5000;
const WRITE_PACE_MS = 200;
const STAGE_PACE_MS = 3000;
const SCROLL_TOP = 50_000;
const DIFF_LINES = 200_000;

/**
 * The two special files start out empty and get their content only after the figures of the timed
 * run are taken.
 */
const { root, write } = createRepository({ ...manyFiles(50_000, 'old\n'), '.large': '', '.wide': '' });
write(manyFiles(CHANGED, 'changed\n'));

// Every git process writes one such line to the trace.
const trace = join(tempFolder(), 'trace');
/**
 * Splitting gives one piece more than there are markers: three commands leave four pieces, hence
 * the subtraction.
 */
const gitProcesses = () => readFileSync(trace, 'utf8').split('trace: built-in: git').length - 1;

/** Runs in the page, and can capture nothing. */
function createDriver() {
  const LIST = '[aria-label="Changed files"]';
  let longestFrame = 0;

  /** Ends with the first frame in which `found` answers something. */
  async function until<Found>(found: () => Found): Promise<NonNullable<Found>> {
    // Looks once a frame for up to 60 seconds. The result is handed over through a timeout, whose
    // third argument goes to `resolve`, so the caller continues after that frame's callbacks have
    // run.
    for (const end = performance.now() + 60_000; performance.now() < end; ) {
      const result = found();
      if (result) return new Promise((resolve) => setTimeout(resolve, 0, result));
      await new Promise(requestAnimationFrame);
    }
    throw new Error(`It did not appear. The page reads: ${document.body.textContent}`);
  }
  // The text only has to be contained, so the empty default accepts the first node that the
  // selector matches.
  const find = (selector: string, text = '') =>
    until(() => [...document.querySelectorAll<HTMLElement>(selector)].find((node) => node.textContent.includes(text)));
  const click = async (selector: string, text?: string) => (await find(selector, text)).click();
  const settled = () => find('#workspace-content [aria-busy="false"]');

  /** When the answer to the page's next such request arrives. Until then the time is git's and the back end's. */
  function nextAnswer(channel: string): Promise<number> {
    // `send` is replaced on the prototype, which reaches sockets that are already open, and put
    // back once a message naming the channel has passed. Two overlapping calls would restore each
    // other's replacement, so one has to see its request before the next begins.
    const { send } = WebSocket.prototype;
    return new Promise((resolve) => {
      WebSocket.prototype.send = function (message) {
        send.call(this, message);
        if (!String(message).includes(`"${channel}"`)) return;
        WebSocket.prototype.send = send;
        // The request's id finds its answer among the other messages. The word boundary keeps id
        // 17 from matching 170, and looking at the first 40 characters only spares a search
        // through a large answer.
        const isAnswer = new RegExp(`"id":${JSON.parse(String(message)).id}\\b`);
        this.addEventListener('message', (event) => isAnswer.test(event.data.slice(0, 40)) && resolve(event.timeStamp));
      };
    });
  }

  return {
    async openTask(title: string) {
      await click(`[title="${title}"]`);
      await find('main', 'changed files');
      await click('[aria-label="Expand artifacts panel"]');
    },
    async openTool(label: string) {
      await click('[aria-label="Add workspace tab"]');
      await click('[role="menuitem"]', label);
    },
    watchFrames() {
      let last = performance.now();
      // The loop goes on until the page is left, so the maximum covers both halves of the run and
      // whatever the driver does in them.
      requestAnimationFrame(function tick() {
        longestFrame = Math.max(longestFrame, performance.now() - last);
        last = performance.now();
        requestAnimationFrame(tick);
      });
    },
    longestFrame: () => longestFrame,
    scrollList: async (top: number) => (await find(LIST)).scrollTo(0, top),
    async stage() {
      await settled();
      const list = await find(LIST);
      // The node itself is kept, since its index may belong to another file after the redraw. Its
      // leaving the document is the sign that the list was drawn anew.
      const row = list.querySelectorAll('[data-index]')[15]!;
      // The watch has to be in place before the click, or the request could be sent unseen.
      const answered = nextAnswer('review:status');
      row.querySelector<HTMLElement>('[aria-label="Stage"]')!.click();
      await until(() => !row.isConnected);
      // Both times are on the page's clock, so the difference leaves out the wait for the answer
      // and keeps what the page did after it.
      return { ms: performance.now() - (await answered), top: list.scrollTop };
    },
    async showDiff({ path, text }: { path: string; text: string }) {
      await click('#workspace-content [aria-label="Refresh"]');
      await settled();
      const file = await find(`${LIST} button[title="${path}"]`);
      // Work that the refresh still sets off gets two seconds to end before the clock starts.
      await new Promise((resolve) => setTimeout(resolve, 2000));
      // `nextAnswer` is called here but not awaited: it must watch before the click, while its
      // promise is read only after the lines are drawn.
      const [start, answered] = [performance.now(), nextAnswer('review:diff')];
      file.click();
      await find('[aria-label="Diff lines"] [data-tone="success"]', text);
      return { ms: performance.now() - start, waitedMs: (await answered) - start };
    },
  };
}

const provider = await startScriptedProvider();
const { session, evaluate, stop } = await startBarePage({ cwd: root, env: { ...PLAIN_GIT, GIT_TRACE: trace } });
await evaluate(
  async ({ settings, model }) => {
    await window.api.settings.set(settings);
    const task = await window.api.conversation.create(model);
    if (task.success) await window.api.conversation.updateTitle(task.data.id, 'Load');
  },
  { settings: provider.settings, model: provider.model },
);
// tsx wraps named functions in `__name`.
const source = `globalThis.__name = (wrapped) => wrapped; globalThis.driver = (${createDriver})()`;
// The driver travels as source text and is set up in each new document ahead of the page's own
// scripts. The page that is already open gets it through the reload below.
await session.send('Page.addScriptToEvaluateOnNewDocument', { source });
await session.send('Emulation.setDeviceMetricsOverride', {
  width: 1280,
  height: 800,
  deviceScaleFactor: 1,
  mobile: false,
});
// The listener is added before the reload is sent. In the other order the load event could pass
// unheard.
await Promise.all([new Promise((resolve) => session.on('Page.loadEventFired', resolve)), session.send('Page.reload')]);

type Driver = ReturnType<typeof createDriver>;
/**
 * Only the step's name and its arguments cross into the page, where the method is looked up on the
 * driver. The types tie the arguments and the result to the chosen step.
 */
const drive = <Step extends keyof Driver>(step: Step, ...args: Parameters<Driver[Step]>) =>
  evaluate(({ step, args }): ReturnType<Driver[Step]> => Reflect.get(window, 'driver')[step](...args), { step, args });

/**
 * Scales the count by the time that really passed: 90 new processes in 30 seconds give 180 a
 * minute.
 */
async function processesAMinute(work: () => Promise<unknown>): Promise<number> {
  const [before, start] = [gitProcesses(), performance.now()];
  await work();
  return ((gitProcesses() - before) * 60_000) / (performance.now() - start);
}

await drive('openTask', 'Load');
let written = 0;
/**
 * The name is worked out before the text, so file 0 gets "written 1". The remainder keeps the
 * writes within the 5,000 files that are changed already, so the list does not grow. At five a
 * second they start over after 1,000 seconds.
 */
const agent = setInterval(() => write({ [nameOfFile(written++ % CHANGED)]: `written ${written}\n` }), WRITE_PACE_MS);
await drive('openTool', 'Environment');
await drive('watchFrames');
const watching = await processesAMinute(() => sleep(HALF_MS));

await drive('openTool', 'Review');
await drive('scrollList', SCROLL_TOP);
const stagings: { ms: number; top: number }[] = [];
const staging = await processesAMinute(async () => {
  // The end is checked only before each pause, so the last staging may run past it. Half a minute
  // has room for ten at most.
  for (const end = performance.now() + HALF_MS; performance.now() < end; ) {
    await sleep(STAGE_PACE_MS);
    stagings.push(await drive('stage'));
  }
});
clearInterval(agent);

const redraws = stagings.map(({ ms }) => ms).sort((a, b) => a - b);
const slowest = `slowest of ${redraws.length}: ${round(redraws.at(-1)!)}`;
// Halving the length picks the middle of an odd number of times, such as index 4 of 9, and the
// upper of the two middle ones of an even number.
figure('review, redraw after Stage besides git', redraws[redraws.length >> 1]!, 'ms', `aim: 100; ${slowest}`);
const moved = Math.max(...stagings.map(({ top }) => Math.abs(top - SCROLL_TOP)));
figure('review, scroll position moved by Stage', moved, 'px', 'aim: 0');
// Read before the two huge files are written, so their diffs do not count in it.
figure('git views, longest frame', await drive('longestFrame'), 'ms', 'aim: 50');
figure('git views, git processes', watching, 'a minute', `${round(staging)} while files are staged`);

// The timer is cleared by now, so these are the last writes: 200,000 short lines in one file, and
// a single line of 5,000,000 characters in the other.
write({
  '.large': Array.from({ length: DIFF_LINES }, (_, line) => `export const value${line} = ${line};\n`).join(''),
  '.wide': 'word '.repeat(1_000_000),
});
// The staged files stand above these two, 28 pixels each.
await drive('scrollList', stagings.length * 28);
const large = await drive('showDiff', { path: '.large', text: 'export' });
figure('review, first lines of a diff of 200,000', large.ms, 'ms', `aim: 300; the request ${round(large.waitedMs)}`);
const wide = await drive('showDiff', { path: '.wide', text: 'word' });
figure('review, a line of 5 MB', wide.ms, 'ms', `the request ${round(wide.waitedMs)}`);

await stop();
await provider.close();
