/*
 * Times how the transcript's test page shows long streamed and finished answers, a text of nothing
 * but full stops, and cards with large previews. Texts go through one helper that measures inside
 * the page, while cards are timed from this process, each in a page opened anew. An empty text is
 * shown between unrelated answers, so that the next one does not start from the old content.
 */
import { startView } from '#tests/view/start';
import { largeTable, selfCopyingSvg, serveVisualizations } from '#tests/visualizations';
import { autolinkText } from '../../ui/transcript/markdown/file-links';
import { figure, measure, round } from './figures';

const view = await startView<typeof import('../../ui/transcript/markdown/answers.test-page')>({
  page: new URL('../../ui/transcript/markdown/answers.test-page.tsx', import.meta.url),
});
await view.open();

/** How long the page takes to render and lay out each of the texts, one a frame. */
function showInTurn(text: string, lengths: number[], streaming: boolean): Promise<number[]> {
  return view.inPage(
    async ({ show }, { text, lengths, streaming }) => {
      const times = [];
      for (const length of lengths) {
        await new Promise(requestAnimationFrame);
        const start = performance.now();
        show({ content: text.slice(0, length), streaming });
        // Asking for the box forces the layout at once. Without it the browser could put that work
        // off until after the clock is read.
        document.body.getBoundingClientRect();
        times.push(performance.now() - start);
      }
      return times;
    },
    { text, lengths, streaming },
  );
}

const section = (number: number) => `## Step ${number}

${'The wait comes from `backoff` in src/retry.ts:4 and has **jitter**, so nobody is hit in waves. '.repeat(6)}

- one reason
- another [reason](https://example.com)

\`\`\`typescript
export const wait${number} = (attempt: number) => Math.min(500 * 2 ** attempt, 30_000);
\`\`\`

`;
const answer = Array.from({ length: 140 }, (_, number) => section(number)).join('');
/**
 * Each step adds 20 characters: from 96,020 in the first frame to 100,000 in the last.
 */
const lengths = Array.from({ length: 200 }, (_, frame) => 96_020 + frame * 20);
/**
 * The first time is dropped, since it is the render of the whole text and no update. Of the 199
 * that remain, index 100 is next to the middle.
 */
const updates = (await showInTurn(answer, lengths, true)).slice(1).sort((a, b) => a - b);
figure('streamed update of 100,000 characters', updates[100]!, 'ms', `aim: 16; longest ${round(updates.at(-1)!)}`);
await showInTurn('', [0], false);
figure('finished answer of 100,000 characters', (await showInTurn(answer, [100_000], false))[0]!, 'ms');

await showInTurn('', [0], false);
const stops = '.'.repeat(50_000);
figure('search for paths in 50,000 full stops', (await measure(() => autolinkText(stops))).ms, 'ms', 'aim: 50');
figure(
  'answer of 50,000 full stops, with layout',
  (await showInTurn(stops, [stops.length], false))[0]!,
  'ms',
  'aim: 50',
);

const points = Array.from({ length: 5000 }, (_, x) => ({ x, a: x % 97, b: x % 89, c: x % 83, d: -(x % 79) }));
/**
 * Four keys for 5,000 points make the 20,000 bars, with `d` on the negative side. In the SVG,
 * 9,804 rectangles of 51 characters and the outer tags come to 500,015 bytes.
 */
const previews: Parameters<typeof serveVisualizations>[1] = {
  'table of 60,000 cells': ['table', largeTable(5000, 12)],
  'chart of 20,000 bars': ['chart', { type: 'bar', xKey: 'x', yKeys: ['a', 'b', 'c', 'd'], data: points }],
  'SVG of 500,000 bytes': ['svg', `<svg>${'<rect x="10" y="10" width="90" height="90" rx="4"/>'.repeat(9804)}</svg>`],
  'SVG of nested copies, refused': ['svg', selfCopyingSvg()],
};
for (const visualization of serveVisualizations(view, previews)) {
  await view.open();
  const { ms } = await measure(() =>
    view.inPage(async ({ show }, visualization) => {
      show({ visualizations: [visualization] });
      const frame = () => new Promise(requestAnimationFrame);
      // The selector covers a table cell, a chart, an image and an error message, so a refused
      // preview ends the wait as well.
      while (!document.querySelector('td, [role=img], img, [role=alert]')) await frame();
      await document.querySelector('img')?.decode();
      // The second callback can run only after the frame of the first is done, so the drawing of
      // the card is included.
      await frame().then(frame);
    }, visualization),
  );
  figure(`card with a preview, ${visualization.title}`, ms, 'ms', 'aim: 1,000');
}
await view.stop();
