/*
 * Runs the transcript in a browser page and checks what an answer turns into there: links, code
 * blocks, cards, diagrams and text direction. Stored answers are seeded through `showAnswer`.
 * Streamed ones come either from a scripted provider followed by `ask`, or from writing partial
 * text straight into the chat store. Callbacks given to `inPage` and `evaluate` run inside the
 * page, so values from the test must be passed in as arguments.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { artifact, research } from '#bridge';
import { hold } from '#tests/view';
import { fenced, useTranscriptView } from '../fixtures/transcript-view';
import { grammars } from './grammars';

const { view, transcript, button, clipboard, newTask, open, send } = useTranscriptView();

const link = (name: string) => view.page.getByRole('link', { name, exact: true });

/**
 * Waits for the fork button, which stands under an answer with text but not under one still
 * streaming. The returned id lets a test check where extracted code came from.
 */
async function showAnswer(content: string): Promise<string> {
  const taskId = await newTask(['Ask', content]);
  await open(taskId);
  await button('Fork from here').waitFor();
  return taskId;
}

/**
 * The provider must be scripted before this call, because sending starts the answer.
 */
async function ask() {
  await open(await newTask());
  await send();
}

test('links open files, reports and the browser, and the page stays', async () => {
  view.answer(artifact.openExternal, () => null);
  const entry = { runId: 'r.md', filename: 'r.md', path: 'r.md', question: 'Why', createdAt: 1, sizeBytes: 8 };
  view.answer(research.read, () => ({ entry, content: '# Report' }));
  await showAnswer(
    `see src/app.py:42 now. I edited src/app.py. [m](main.py#L10) [win](C:\\src\\a.ts) [report](artifact://research/r.md)

[**docs/a.md**](https://example.com/a) [![badge](https://example.com/b.png)](https://example.com/c) ![](https://example.com/d.png)`,
  );
  const address = view.page.url();
  const requestedFile = () => view.inPage(({ useUiStore }) => useUiStore.getState().requestedOpenFilePath);
  const requestedLine = () => view.inPage(({ useUiStore }) => useUiStore.getState().requestedOpenFileLine);

  // The list has one entry: the bare `src/app.py.` at the end of a sentence stays text, and the
  // links written in Markdown do not carry this attribute.
  expect(await view.page.locator('[data-file-ref]').allTextContents()).toEqual(['src/app.py:42']);
  await link('src/app.py:42').press('Enter');
  await expect.poll(requestedFile).toBe(`${view.workspace}/src/app.py`);
  expect(await requestedLine()).toBe(42);
  await link('m').click();
  await expect.poll(requestedFile).toBe(`${view.workspace}/main.py`);
  expect(await requestedLine()).toBe(10);
  // An absolute path is kept as written, while the relative ones above are joined to the
  // workspace.
  await link('win').click();
  expect(await requestedFile()).toBe('C:\\src\\a.ts');

  await link('report').click();
  await expect.poll(() => view.sent(artifact.render)).toEqual([['markdown', '# Report', { preview: false }]]);

  // Three ways to name a link: bold text, the alt text of an image inside it, and the address of
  // an image without alt text. The badge must open its link target `/c`, not its picture `/b.png`.
  // A middle click is used because a browser would normally open a new tab for it.
  await link('docs/a.md').click();
  await link('badge').click({ button: 'middle' });
  await link('https://example.com/d.png').click();
  await expect
    .poll(() => view.sent(artifact.openExternal).flat())
    .toEqual(['https://example.com/a', 'https://example.com/c', 'https://example.com/d.png']);
  // One unchanged address shows both that the page did not navigate and that no second tab was
  // opened.
  expect(
    view.page
      .context()
      .pages()
      .map((page) => page.url()),
  ).toEqual([address]);
});

test('a hostile answer runs nothing and calls nobody, streamed or stored', async () => {
  const calls: unknown[] = [];
  // `push` returns the new length, which is at least 1, so `&& ''` always ends the response with
  // an empty body. Port 0 lets the system pick a free port.
  const server = createServer((request, response) => response.end(calls.push(request.url) && '')).listen(
    0,
    '127.0.0.1',
  );
  onTestFinished(() => void server.close());
  // The server has no address until it listens, so the port can be read only after this.
  await once(server, 'listening');
  // The inputs below use the paths `/a` to `/f`, so a recorded request tells which of them got
  // through.
  const host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const tags = [`<img src="${host}/b" onerror="window.ran = true">`, '<script>\nwindow.ran = true\n</script>'];
  const page = fenced('html', `<img src="${host}/c">`);
  const diagrams = [
    `flowchart LR\n  A["<img src=${host}/d>"] --> B@{ img: "${host}/e" }\n  click A "javascript:window.ran=true"`,
    `---\nconfig:\n  themeCSS: "* { background: url(${host}/f) }"\n---\nflowchart LR\n  A --> B`,
  ].map((content) => ({
    call: 'create_visualization',
    args: { type: 'mermaid', title: 'Flow', content, fallbackText: 'A to B' },
  }));
  // Keeps the answer streaming until it is released, so that the same checks can run on the
  // streamed text and then on the stored one.
  const pause = hold();
  view.provider.script(diagrams, [
    `![x](${host}/a?q=1) [run](javascript:window.ran=true)\n\n${tags.join('\n\n')}\n\n${page}\n`,
    pause,
  ]);

  async function check() {
    await view.page.getByRole('button', { name: 'Open artifact' }).waitFor();
    // Clicking the text would set `window.ran` if the script address had become a live link.
    await view.page.getByText('run', { exact: true }).click();
    expect(await link('x').getAttribute('href')).toBe(`${host}/a?q=1`);
    for (const tag of tags) expect(await transcript().innerText()).toContain(tag);
    // A diagram ends as an image or as an alert, and either will do. Waiting for both to settle
    // keeps the counts below from being taken before anything was drawn.
    await expect
      .poll(() => transcript().locator('[data-visualization-id]').locator('img, [role=alert]').count(), {
        timeout: 20_000,
      })
      .toBe(2);
    expect(await transcript().locator('img:not([src^="data:"]), script').count()).toBe(0);
    expect(await view.page.evaluate('window.ran')).toBeUndefined();
  }

  await ask();
  await check();
  pause.release();
  // This button comes with the stored answer. Without the wait, the second check could look at the
  // streamed text again.
  await button('Extract').waitFor();
  await check();
  expect(calls).toEqual([]);
});

test('code is coloured, copied byte for byte and extracted; without a language it keeps its lines', async () => {
  // The tab, the emoji, the two trailing spaces and the last line break are what careless
  // rendering or copying would lose.
  const code = 'def a():\n\treturn "😀", 1  \n';
  const taskId = await showAnswer(`${fenced('python', code)}\n\n${fenced('', 'one\n  two')}`);
  const [coloured, plain] = await view.page.locator('pre').all();
  // Colouring arrives later than the text, so the comparison waits until it covers the coloured
  // spans.
  await coloured!.locator('span[style*=color]', { hasText: 'def' }).waitFor();
  expect(await coloured!.textContent()).toBe(code);
  expect(await plain!.innerText()).toBe('one\n  two');

  await button('Copy').first().click();
  await button('Copied').waitFor();
  expect(await clipboard()).toBe(code);

  // The side chat takes the seed away as soon as it has opened.
  await view.inPage(({ useUiStore }) => {
    // The `&&` skips the update that clears the seed, so the saved copy survives it.
    useUiStore.subscribe(({ sideChatSeed }) => sideChatSeed && Object.assign(window, { seed: sideChatSeed }));
  });
  await view.page.getByRole('button', { name: 'Extract' }).click();
  expect(await view.page.evaluate('window.seed')).toEqual({
    sourceConversationId: taskId,
    sourceMessageId: `1-${taskId}`,
    seedKind: 'block',
    seedContent: code,
  });
});

test('every language and short name has a grammar that loads', async () => {
  await open(await newTask());
  for (const language of grammars.keys()) {
    // With its fence still open, HTML is code too.
    await view.inPage(
      ({ useChatStore }, name) =>
        useChatStore.setState({ isStreaming: true, streamingContent: `~~~${name}\nlet a = "b"` }),
      language,
    );
    await view.page.locator('pre span[style*=color]').first().waitFor();
  }
}, 120_000);

test('a streaming answer shows no false heading, and becomes a card only at its closing fence', async () => {
  const answer = `Changes:\n- one [a]\n- two[^n]\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\n${fenced('html', '1\n2\n\n4\n5')}\n\n[a]: a.md\n[^n]: Note`;
  await showAnswer(answer);
  // The card previews four of the five lines.
  expect(await transcript().locator('pre').textContent()).toBe('1\n2\n\n4');

  const frames = await view.inPage(({ useChatStore, flushSync }, text) => {
    // Frame `index` shows `index + 1` characters. `flushSync` renders each prefix before its HTML
    // is read. Spreading counts code points and `slice` counts UTF-16 units, which agree here
    // because the answer is plain ASCII.
    return [...text].map((_, index) => {
      flushSync(() => useChatStore.setState({ isStreaming: true, streamingContent: text.slice(0, index + 1) }));
      return document.querySelector('[data-streaming]')!.innerHTML;
    });
  }, answer);
  expect(frames.filter((frame) => /<h\d/.test(frame))).toEqual([]);
  // The three closing backticks start at `lastIndexOf`, and the line break follows at + 3. Until
  // that break arrives, a last line of backticks is undecided and held back, so the card appears
  // exactly there.
  expect(frames.findIndex((frame) => frame.includes('Open artifact'))).toBe(answer.lastIndexOf('```') + 3);
});

test('growing code stays whole and coloured while its answer is stored', async () => {
  const pause = hold();
  view.provider.script(['```python\ndef a():\n', pause, '    return 1\n', '```']);
  await ask();
  await view.page.locator('pre span[style*=color]').first().waitFor();
  // The handle keeps the set alive in the page, so it can be read after the answer is stored. A
  // set drops repeats, so a single entry means that no observed change showed zero or two code
  // blocks, or an uncoloured one.
  const watching = await view.page.evaluateHandle(() => {
    const states = new Set<string>();
    const count = (selector: string) => document.querySelectorAll(selector).length;
    new MutationObserver(() =>
      states.add(`${count('pre')} shown, ${count('pre:has([style*=color])')} coloured`),
    ).observe(document.body, { childList: true, characterData: true, subtree: true });
    return states;
  });
  pause.release();
  await view.page.locator('[data-message-id] span[style*=color]', { hasText: 'return' }).waitFor();
  expect(await watching.evaluate((states) => [...states])).toEqual(['1 shown, 1 coloured']);
});

test('each block runs the way of its script, and code always from left to right', async () => {
  await open(await newTask(['شكرا', 'Done:\n\nعدّلت الملف `a.py` الآن\n\n- عنصر\n\n| عمود |\n|---|']));
  await transcript().getByRole('table').waitFor();
  const blocks = transcript().locator('article :is(p, code, ul, table)');
  const directions = await blocks.evaluateAll((all) => all.map((block) => getComputedStyle(block).direction));
  // In page order: the Arabic prompt, "Done:", the Arabic paragraph, the inline code within it,
  // the list and the table.
  expect(directions).toEqual(['rtl', 'ltr', 'rtl', 'ltr', 'rtl', 'rtl']);
});
