// 10,000 tasks with 200,000 messages. The open one has 20,000 tool calls and a folder of 5,000 files, and its answer
// streams at 200 chunks a second. Each tool is opened in turn, and then 20 letters are typed into the command menu.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chat, settings } from '#bridge';
import { TOOL_LABELS } from '../../ui/state/layout/tools';
import { startView } from '../kit/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure, round } from './figures';
import { storeTasks } from './many';

const TASKS = 10_000;
const MESSAGES_A_TASK = 20;
const TOOL_CALLS = 20_000;
const FILES = 5000;
const LARGE_FOLDER = 50_000;
const CHUNK_PACE_MS = 5;
const LOOK_MS = 1000;
/** Slow enough for the history to be searched after every letter. */
const LETTER_PACE_MS = 250;
const QUERY = 'message retry ledger';
/**
 * The id that `storeTasks` gives to number 0, whose title is "Task 0" and which is the most
 * recent.
 */
const TASK = '0'.repeat(36);

const provider = await startScriptedProvider();
const view = await startView({ env: { OSKAVEL_NO_SANDBOX: '1' } });
const { page } = view;
await view.call(settings.set, provider.settings);

function fillFolder(name: string, count: number): void {
  mkdirSync(join(view.workspace, name));
  for (let file = 0; file < count; file++) writeFileSync(join(view.workspace, name, `module-${file}.ts`), '');
}

// 50 folders of 100 empty files each make the 5,000.
for (let folder = 0; folder < FILES / 100; folder++) fillFolder(`package-${folder}`, 100);
await storeTasks(view, TASKS, MESSAGES_A_TASK);
await view.inBackEnd(
  ({ db }, { calls, task }) => {
    db.getDb().exec(`
      WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${calls})
      INSERT INTO tool_calls (id, tool_id, name, conversation_id, args_json, status, started_at)
        SELECT 'call-' || n, 'read_file', 'read_file', '${task}', json_object('path', n || '.ts'), 'done', n
        FROM numbers`);
  },
  { calls: TOOL_CALLS, task: TASK },
);

// Has to be registered before the page is opened, so that the counting is in place when the page's
// own code adds its first interval or listener.
await page.addInitScript(countWhatRuns);
await view.open();
await page.getByTitle('Task 0', { exact: true }).first().click();
await page.getByRole('button', { name: 'Expand artifacts panel' }).click();
const composer = page.locator('[data-chat-input]');
const menu = page.getByRole('dialog', { name: 'Command menu' });

/**
 * Words 49, 99 and so on end a paragraph. 40,000 chunks at 5 ms last at least 200 seconds, unless
 * the turn is cancelled first, as it is at the end.
 */
const words = Array.from({ length: 40_000 }, (_, word) => (word % 50 === 49 ? 'end.\n\n' : 'word '));
provider.script({ steps: words, paceMs: CHUNK_PACE_MS });
/**
 * Not awaited here, because the promise belongs to the whole turn. The answer has to go on
 * streaming while the panels are measured.
 */
const turn = view.ask(chat.send, { conversationId: TASK, content: 'Go on', model: provider.model });
await page.getByText('word word').first().waitFor();

/**
 * The handle keeps one object alive in the page. The frame loop and the chunk listener write to
 * it, and `longestDuring` resets and reads it.
 */
const longest = await page.evaluateHandle(() => {
  const longest = { frame: 0, gap: 0 };
  const since = (name: keyof typeof longest) => {
    let last = performance.now();
    return () => {
      longest[name] = Math.max(longest[name], performance.now() - last);
      last = performance.now();
    };
  };
  const frame = since('frame');
  requestAnimationFrame(function tick() {
    frame();
    requestAnimationFrame(tick);
  });
  window.api.chat.onChunk(since('gap'));
  return longest;
});

async function longestDuring(work: () => Promise<unknown>) {
  // The fields are overwritten in place, since the callbacks hold this very object. Their clocks
  // run on, so a frame that began just before the reset counts in full.
  await longest.evaluate((longest) => void Object.assign(longest, { frame: 0, gap: 0 }));
  await work();
  return longest.jsonValue();
}

/** From the next key or click to the end of the first frame that holds the element. */
async function timeUntil(selector: string, act: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle((selector) => {
    const acted = new Promise<Event>((resolve) => {
      // Capturing on the window comes before the handlers of the elements, so none of them can
      // keep the event from being seen.
      for (const name of ['keydown', 'click']) addEventListener(name, resolve, { once: true, capture: true });
    });
    // The event's own time stamp is the start, so the time it waited for a busy page is included.
    const ms = acted.then(async ({ timeStamp }) => {
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - timeStamp;
    });
    // The promise is wrapped in an object because the call would otherwise wait for it, and it
    // cannot end before `act` has run.
    return { ms };
  }, selector);
  await act();
  return watch.evaluate(({ ms }) => ms);
}

/** Counts the page's intervals and the listeners on its window and document. */
function countWhatRuns(): void {
  // Holds the ids of intervals and the listeners themselves, so that clearing or removing one
  // takes out exactly what was added.
  const running = new Set<unknown>();
  const { setInterval: start, clearInterval: clear } = window;
  // The originals were taken first, and the replacements still call them. `running` is put on the
  // window so that the benchmark can read its size from outside.
  Object.assign(window, {
    running,
    setInterval(work: () => void, ms: number) {
      const id = start(work, ms);
      running.add(id);
      return id;
    },
    clearInterval(id: number) {
      running.delete(id);
      clear(id);
    },
  });
  for (const target of [window, document] as EventTarget[]) {
    const { addEventListener: add, removeEventListener: remove } = target;
    target.addEventListener = (name, listener, options) => {
      // Listeners with `once` or a signal can go without a call to `removeEventListener`. Counted
      // here, they would seem to be left over for good.
      if (!(typeof options === 'object' && (options.once || options.signal))) running.add(listener);
      add.call(target, name, listener, options);
    };
    target.removeEventListener = (name, listener, options) => {
      running.delete(listener);
      remove.call(target, name, listener, options);
    };
  }
}

const running = () => page.evaluate<number>('running.size');
const addTab = page.locator('[aria-label="Add workspace tab"]');
const closeTabs = page.locator('[aria-label="Workspace resources"] [aria-label^="Close"]');
/**
 * Taken with the panel open but before the tools are opened, so the later difference is what their
 * tabs left behind.
 */
const runningBefore = await running();
const alone = await longestDuring(() => sleep(LOOK_MS));

async function openTool(label: string): Promise<void> {
  await addTab.click();
  await page.locator('[role="menuitem"]', { hasText: label }).first().click();
}

const frames: [label: string, ms: number][] = [];
for (const label of Object.values(TOOL_LABELS).filter((label) => label !== TOOL_LABELS.terminal)) {
  // The measured span holds the opening itself and the second after it, in which the tool loads
  // and the answer streams on.
  const { frame } = await longestDuring(() => openTool(label).then(() => sleep(LOOK_MS)));
  frames.push([label, frame]);
}
// Slowest first: the first entry becomes the figure, and the note lists the rest in the same
// order.
frames.sort(([, a], [, b]) => b - a);
const each = frames.map(([label, ms]) => `${label} ${round(ms)}`).join(', ');
figure('panels, longest frame', frames[0]![1], 'ms', `aim: 50; the stream alone ${round(alone.frame)}; ${each}`);

await composer.focus();
const firstRows = await timeUntil('[aria-label="Command results"] [role="option"]', () =>
  page.keyboard.press('Control+k'),
);
figure('command menu, first rows', firstRows, 'ms', 'aim: 100');
/**
 * 20 letters at 250 ms each take about five seconds, during which the stream goes on, so one run
 * yields both the longest frame and the longest gap.
 */
const typing = await longestDuring(() => page.keyboard.type(QUERY, { delay: LETTER_PACE_MS }));
figure('command menu, longest frame while typing', typing.frame, 'ms', 'aim: 50');
figure('command menu, longest gap in a stream while it searches', typing.gap, 'ms', 'aim: 250');
await page.keyboard.press('Escape');
// Tabs are clicked next, so the dialog has to be gone from the page first.
await menu.waitFor({ state: 'detached' });

// Counted anew after each click, because a closed tab takes its button with it and the next one
// becomes the first.
while (await closeTabs.count()) await closeTabs.first().click();
figure(
  'panels, intervals and window listeners left after closing',
  (await running()) - runningBefore,
  'left',
  'aim: 0',
);
// Emptied in place, so the figure covers only what is requested from here on.
view.requests.length = 0;
await sleep(3 * LOOK_MS);
const channels = [...new Set(view.requests.map(({ channel }) => channel))].join(', ');
figure('panels, requests in the three seconds after closing', view.requests.length, 'requests', channels);

// Made only now, so that the tools above were measured with the smaller workspace.
fillFolder('large', LARGE_FOLDER);
await openTool(TOOL_LABELS.files);
const large = page.locator('#workspace-content button[title$="large"]');
await large.waitFor();
const listed = await timeUntil('#workspace-content [title$="module-0.ts"]', () => large.click());
figure('files, first rows of a folder of 50,000', listed, 'ms', 'aim: 1000');

// Ends the stream early, which lets the turn's promise settle. It is awaited before the view is
// stopped, so no request is left open then.
await view.call(chat.cancel, TASK);
await turn;
await view.stop();
await provider.close();
