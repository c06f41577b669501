import { chat } from '#bridge';
import { FRAME } from '#tests/program';
import { startView } from '#tests/view/start';
import { figure, round } from './figures';

const MESSAGES = 5000;
const UPDATES = 200;

const view = await startView<typeof import('../../ui/transcript/list/list.test-page')>({
  page: new URL('../../ui/transcript/list/list.test-page.tsx', import.meta.url),
});

const prose = 'The wait comes from `backoff` in src/retry.ts:4 and has **jitter**, so nobody is hit in waves. ';
const code = (number: number) =>
  `\`\`\`typescript\nexport const wait${number} = (attempt: number) => Math.min(500 * 2 ** attempt, 30_000);\n\`\`\`\n\n`;
const section = (number: number, withCode: boolean) =>
  `## Step ${number}\n\n${number}: ${prose.repeat(8)}\n\n- one reason\n- another [reason](https://example.com/${number})\n\n${withCode ? code(number) : ''}`;
const longAnswer = Array.from({ length: 120 }, (_, number) => section(number, true))
  .join('')
  .slice(0, 100_000);

function newTask(contents: string[]): Promise<string> {
  return view.inBackEnd(({ conversations, db }, contents) => {
    const { id } = conversations.createConversation('scripted');
    db.transaction(() => {
      for (const [index, content] of contents.entries()) {
        const role = index % 2 ? 'assistant' : 'user';
        conversations.saveMessage({ id: `${id}-${index}`, conversationId: id, role, content });
      }
    });
    return id;
  }, contents);
}

/** The longest task of the page since the last call. Those under 50 ms are not reported. */
async function longestFreeze(): Promise<number> {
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
  await view.page.evaluate(() =>
    new PerformanceObserver((tasks) => {
      for (const { startTime, duration } of tasks.getEntries())
        performance.measure('freeze', { start: startTime, duration });
    }).observe({ type: 'longtask' }),
  );
  await longestFreeze();
}

/** The times until the task's last row and its first row are drawn. */
function openTask(taskId: string): Promise<{ newest: number; all: number }> {
  return view.inPage(async ({ useChatStore }, id) => {
    const start = performance.now();
    async function drawn(selector: string) {
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - start;
    }
    void useChatStore.getState().selectConversation(id);
    return { newest: await drawn('[data-message-id]'), all: await drawn(`[data-message-id="${id}-0"]`) };
  }, taskId);
}

const conversationId = await newTask(
  Array.from({ length: MESSAGES }, (_, index) => (index % 2 ? section(index, index % 3 === 0) : `Question ${index}`)),
);
await openWindow();
const { newest, all } = await openTask(conversationId);
figure('5,000 messages, newest rows', newest, 'ms', 'aim: 300');
figure('5,000 messages, all rows', all, 'ms', 'aim: 8,000');
figure('5,000 messages, longest freeze', await longestFreeze(), 'ms', 'aim: 200');

// From the change of the store, at the start of a frame, until that frame is painted.
const updates = await view.inPage(
  async ({ useChatStore }, { text, count }) => {
    const times = [];
    for (let update = 1; update <= count; update++) {
      await new Promise(requestAnimationFrame);
      const start = performance.now();
      useChatStore.setState({ isStreaming: true, streamingContent: text.slice(0, (text.length * update) / count) });
      await new Promise((resolve) => setTimeout(resolve));
      times.push(performance.now() - start);
    }
    return times.sort((a, b) => a - b);
  },
  { text: longAnswer, count: UPDATES },
);
const longest = `aim: 16; longest ${round(updates.at(-1)!)}`;
figure('update of 500 characters, up to 100,000 below them', updates[UPDATES / 2]!, 'ms', longest);

await longestFreeze();
const message = { id: 'long', conversationId, role: 'assistant', content: longAnswer, timestamp: Date.now() } as const;
await view.push(chat.onDone, { conversationId, message });
figure('that answer finishes, longest freeze', await longestFreeze(), 'ms', 'aim: 200');

const stored = await newTask(['Question', longAnswer]);
await openWindow();
await openTask(stored);
figure('that answer in a new window, longest freeze', await longestFreeze(), 'ms', 'aim: 200');
await view.stop();
