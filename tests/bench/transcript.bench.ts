/*
 * Measures how long a transcript takes to draw and how long it blocks the page, with a task of
 * thousands of messages, a long streamed answer, a long run of full stops and heavy previews.
 * Tasks are written straight into the back end's database and then opened through the page's
 * store, while the page itself records its long tasks. The steps share one view and one provider
 * and depend on their order: the streamed answer goes into the large task that is still open, and
 * a freeze figure covers what happened since the previous reading.
 */
import { type Message, settings } from '#bridge';
import { FRAME } from '#tests/program';
import { startView } from '#tests/view/start';
import { largeTable, selfCopyingSvg, serveVisualizations } from '#tests/visualizations';
import { autolinkText } from '../../ui/transcript/markdown/file-links';
import { hold, startScriptedProvider } from '../provider/server';
import { figure, measure, round } from './figures';

const MESSAGES = 5000;

const view = await startView<typeof import('../../ui/transcript/transcript.test-page')>({
  page: new URL('../../ui/transcript/transcript.test-page.tsx', import.meta.url),
});

const provider = await startScriptedProvider();
const { customModels } = provider.settings;
// The window holds the whole task, so that nothing is folded away.
await view.call(settings.set, {
  ...provider.settings,
  customModels: customModels.map((model) => ({ ...model, contextWindow: 2_000_000 })),
});

const prose = 'The wait comes from `backoff` in src/retry.ts:4 and has **jitter**, so nobody is hit in waves. ';
const code = (number: number) =>
  `\`\`\`typescript\nexport const wait${number} = (attempt: number) => Math.min(500 * 2 ** attempt, 30_000);\n\`\`\`\n\n`;
const section = (number: number, withCode: boolean) =>
  `## Step ${number}\n\n${number}: ${prose.repeat(8)}\n\n- one reason\n- another [reason](https://example.com/${number})\n\n${withCode ? code(number) : ''}`;
/**
 * A section with code has about 930 characters, so 120 of them exceed 110,000 and the slice ends
 * the text at exactly 100,000, in the middle of a section.
 */
const longAnswer = Array.from({ length: 120 }, (_, number) => section(number, true))
  .join('')
  .slice(0, 100_000);

function newTask(contents: Partial<Message>[]): Promise<string> {
  return view.inBackEnd(({ conversations, db }, contents) => {
    const { id } = conversations.createConversation('scripted');
    db.transaction(() => {
      for (const [index, { artifacts, ...fields }] of contents.entries()) {
        // Even positions default to the user and odd ones to the assistant. The spread of fields
        // comes later and wins, which is how a task can consist of a single answer at position 0.
        const role = index % 2 ? 'assistant' : 'user';
        conversations.saveMessage({ id: `${id}-${index}`, conversationId: id, role, content: '', ...fields });
        // The artifacts are kept out of saveMessage and written as JSON by an update, so the row
        // must exist first.
        if (artifacts)
          db.getDb()
            .prepare('UPDATE messages SET artifacts = ? WHERE id = ?')
            .run(JSON.stringify(artifacts), `${id}-${index}`);
      }
    });
    return id;
  }, contents);
}

/** The longest task of the page since the last call. Those under 50 ms are not reported. */
async function longestFreeze(): Promise<number> {
  // The wait lets pending work finish and its long tasks be reported before they are read and
  // cleared. With none recorded, the result is 0.
  await view.page.waitForTimeout(1500);
  return view.page.evaluate(() => {
    const durations = performance.getEntriesByName('freeze').map(({ duration }) => duration);
    performance.clearMeasures('freeze');
    return Math.max(0, ...durations);
  });
}

async function openWindow(): Promise<void> {
  await view.open();
  await view.page.locator(FRAME).waitFor();
  // Long tasks reach observers but not the getters of the performance timeline, so each is copied
  // into a measure that longestFreeze can read. The observer belongs to the loaded page and has to
  // be set up again after each open.
  await view.page.evaluate(() =>
    new PerformanceObserver((tasks) => {
      for (const { startTime, duration } of tasks.getEntries())
        performance.measure('freeze', { start: startTime, duration });
    }).observe({ type: 'longtask' }),
  );
  // Read and dropped, so that the start of the page does not count in the next figure.
  await longestFreeze();
}

/** The times until the task's last row and its first row are drawn. */
function openTask(taskId: string): Promise<{ newest: number; all: number }> {
  return view.inPage(async ({ useChatStore }, id) => {
    const start = performance.now();
    async function drawn(selector: string) {
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
      // The selector is found in an animation frame, before that frame is painted. The timer moves
      // the reading of the clock behind it.
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - start;
    }
    void useChatStore.getState().selectConversation(id);
    // The first selector matches whichever row of the task appears first, and the second only the
    // row at position 0. They are awaited in turn, so `all` is never below `newest`.
    return { newest: await drawn(`[data-message-id^="${id}"]`), all: await drawn(`[data-message-id="${id}-0"]`) };
  }, taskId);
}

const conversationId = await newTask(
  Array.from({ length: MESSAGES }, (_, index) => ({
    content: index % 2 ? section(index, index % 3 === 0) : `Question ${index}`,
  })),
);
await openWindow();
const { newest, all } = await openTask(conversationId);
figure('5,000 messages, newest rows', newest, 'ms', 'aim: 300');
figure('5,000 messages, all rows', all, 'ms', 'aim: 8,000');
figure('5,000 messages, longest freeze', await longestFreeze(), 'ms', 'aim: 200');

/**
 * The first hold keeps the text back until the page can be timed, and the second keeps the answer
 * open after its last words, so that finishing is measured by itself.
 */
const [start, end] = [hold(), hold()];
/**
 * Makes 200 chunks of 500 characters. Without the s flag the dot would skip line breaks and they
 * would be lost from the answer.
 */
const chunks = longAnswer.match(/.{1,500}/gs)!;
provider.script([start, ...chunks.flatMap((chunk) => [chunk, { wait: 30 }]), 'The end', end]);
const composer = view.page.getByRole('textbox', { name: 'Message Oskavel' });
await composer.fill('Go');
await composer.press('Enter');
await view.page.locator('[data-streaming]').waitFor();
figure('a message is sent below them, longest freeze', await longestFreeze(), 'ms', 'aim: 200');

// From the change of the store, at the start of a frame, until that frame is painted.
const timing = view.inPage(
  ({ useChatStore }) =>
    new Promise<number[]>((resolve) => {
      const times: number[] = [];
      useChatStore.subscribe(({ streamingContent }, before) => {
        // Other changes of the store are not updates of the answer and are left out.
        if (streamingContent === before.streamingContent) return;
        const changed = performance.now();
        setTimeout(() => {
          times.push(performance.now() - changed);
          if (streamingContent.endsWith('The end')) resolve(times.sort((a, b) => a - b));
        });
      });
    }),
);
start.release();
/**
 * Awaited only after the release: no text arrives while the hold lasts, so awaiting it earlier
 * would never end. The times come sorted, which puts the longest last and the median in the
 * middle.
 */
const updates = await timing;
const longest = `aim: 16; longest ${round(updates.at(-1)!)}`;
figure('update of an answer of 100,000 characters below them', updates[updates.length >> 1]!, 'ms', longest);

// Drops the freezes of the streaming phase before the answer is allowed to finish.
await longestFreeze();
end.release();
await view.page.locator('[data-streaming]').waitFor({ state: 'detached' });
figure('that answer finishes, longest freeze', await longestFreeze(), 'ms', 'aim: 200');

const stored = await newTask([{ content: 'Question' }, { content: longAnswer }]);
await openWindow();
await openTask(stored);
figure('that answer in a new window, longest freeze', await longestFreeze(), 'ms', 'aim: 200');

const stops = '.'.repeat(50_000);
figure('search for paths in 50,000 full stops', (await measure(() => autolinkText(stops))).ms, 'ms', 'aim: 50');
const dotted = await openTask(await newTask([{ role: 'assistant', content: stops }]));
figure('task with an answer of 50,000 full stops', dotted.newest, 'ms', 'aim: 1,000');

const points = Array.from({ length: 5000 }, (_, x) => ({ x, a: x % 97, b: x % 89, c: x % 83, d: -(x % 79) }));
const previews: Parameters<typeof serveVisualizations>[1] = {
  'table of 60,000 cells': ['table', largeTable(5000, 12)],
  'chart of 20,000 bars': ['chart', { type: 'bar', xKey: 'x', yKeys: ['a', 'b', 'c', 'd'], data: points }],
  'SVG of 500,000 bytes': ['svg', `<svg>${'<rect x="10" y="10" width="90" height="90" rx="4"/>'.repeat(9804)}</svg>`],
  'SVG of nested copies, refused': ['svg', selfCopyingSvg()],
};
for (const visualization of serveVisualizations(view, previews)) {
  const taskId = await newTask([{ role: 'assistant', artifacts: [visualization] }]);
  const { ms } = await measure(() =>
    view.inPage(async ({ useChatStore }, id) => {
      await useChatStore.getState().selectConversation(id);
      const frame = () => new Promise(requestAnimationFrame);
      const inCard = (selector: string) =>
        document.querySelector<HTMLImageElement>(`[data-message-id="${id}-0"] :is(${selector})`);
      // Ends on whichever result the card shows: a table cell, a chart, an image or an alert. A
      // refused preview therefore ends the wait too.
      while (!inCard('td, [role=img], img, [role=alert]')) await frame();
      // An image element can be present before its pixels are decoded. Cards without one skip this
      // step.
      await inCard('img')?.decode();
      await frame().then(frame);
    }, taskId),
  );
  figure(`task with a preview, ${visualization.title}`, ms, 'ms', 'aim: 1,000');
}
await provider.close();
await view.stop();
