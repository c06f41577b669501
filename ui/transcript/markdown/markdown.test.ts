import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { artifact, research } from '#bridge';
import { hold, useView } from '#tests/view';
import { grammars } from './grammars';

const view = useView<typeof import('./answers.test-page')>({
  page: new URL('./answers.test-page.tsx', import.meta.url),
});

const fenced = (language: string, code: string) => `\`\`\`${language}\n${code}\n\`\`\``;
const link = (name: string) => view.page.getByRole('link', { name, exact: true });

async function showAnswer(content: string, sourceMessageId?: string) {
  await view.open();
  await view.inPage(({ show }, shown) => show(shown), { content, sourceMessageId });
}

async function ask() {
  await view.open();
  await view.inPage(({ useChatStore }, activeModel) => {
    useChatStore.setState({ activeModel });
    void useChatStore.getState().sendMessage('Go');
  }, view.provider.model);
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

  expect(await view.page.locator('[data-file-ref]').allTextContents()).toEqual(['src/app.py:42']);
  await link('src/app.py:42').press('Enter');
  expect([await requestedFile(), await requestedLine()]).toEqual(['src/app.py', 42]);
  await link('m').click();
  expect([await requestedFile(), await requestedLine()]).toEqual(['main.py', 10]);
  await link('win').click();
  expect(await requestedFile()).toBe('C:\\src\\a.ts');

  await link('report').click();
  await expect.poll(() => view.inPage(({ openedArtifacts }) => openedArtifacts)).toEqual([['markdown', '# Report']]);

  await link('docs/a.md').click();
  await link('badge').click({ button: 'middle' });
  await link('https://example.com/d.png').click();
  await expect
    .poll(() => view.sent(artifact.openExternal).flat())
    .toEqual(['https://example.com/a', 'https://example.com/c', 'https://example.com/d.png']);
  expect(
    view.page
      .context()
      .pages()
      .map((page) => page.url()),
  ).toEqual([address]);
});

test('a hostile answer runs nothing and calls nobody, streamed or stored', async () => {
  const calls: unknown[] = [];
  const server = createServer((request, response) => response.end(calls.push(request.url) && '')).listen(
    0,
    '127.0.0.1',
  );
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const tags = [`<img src="${host}/b" onerror="window.ran = true">`, '<script>\nwindow.ran = true\n</script>'];
  const page = fenced('html', `<img src="${host}/c">`);
  const pause = hold();
  view.provider.script([
    `![x](${host}/a?q=1) [run](javascript:window.ran=true)\n\n${tags.join('\n\n')}\n\n${page}\n`,
    pause,
  ]);

  async function check() {
    await view.page.getByRole('button', { name: 'Open artifact' }).waitFor();
    await view.page.getByText('run', { exact: true }).click();
    expect(await link('x').getAttribute('href')).toBe(`${host}/a?q=1`);
    for (const tag of tags) expect(await view.page.locator('main').innerText()).toContain(tag);
    expect(await view.page.locator('main').locator('img, script').count()).toBe(0);
    expect(await view.page.evaluate('window.ran')).toBeUndefined();
  }

  await ask();
  await check();
  pause.release();
  await view.page.locator('[data-stored]').waitFor();
  await check();
  expect(calls).toEqual([]);
});

test('code is coloured, copied byte for byte and extracted; without a language it keeps its lines', async () => {
  const code = 'def a():\n\treturn "😀", 1  \n';
  await showAnswer(`${fenced('python', code)}\n\n${fenced('', 'one\n  two')}`, 'message');
  const [coloured, plain] = await view.page.locator('pre').all();
  await coloured!.locator('span[style*=color]', { hasText: 'def' }).waitFor();
  expect(await coloured!.textContent()).toBe(code);
  expect(await plain!.innerText()).toBe('one\n  two');

  await view.page.getByRole('button', { name: 'Copy' }).click();
  await view.page.getByRole('button', { name: 'Copied' }).waitFor();
  expect(await view.page.evaluate(() => navigator.clipboard.readText())).toBe(code);
  await view.page.keyboard.press('Control+a');
  expect(await view.page.evaluate(() => String(getSelection()))).not.toMatch(/python|Extract|Cop/);

  await view.inPage(({ useChatStore }) => useChatStore.setState({ activeConversationId: 'task' }));
  await view.page.getByRole('button', { name: 'Extract' }).click();
  expect(await view.inPage(({ useUiStore }) => useUiStore.getState().sideChatSeed)).toEqual({
    sourceConversationId: 'task',
    sourceMessageId: 'message',
    seedKind: 'block',
    seedContent: code,
  });
});

test('every language and short name has a grammar that loads', async () => {
  await view.open();
  for (const language of grammars.keys()) {
    // With its fence still open, HTML is code too.
    await view.inPage(({ show }, name) => show({ content: `~~~${name}\nlet a = "b"`, streaming: true }), language);
    await view.page.locator('pre span[style*=color]').first().waitFor();
  }
}, 120_000);

test('a streaming answer shows no false heading, becomes a card only at its closing fence, and ends as if shown at once', async () => {
  const answer = `Changes:\n- one [a]\n- two[^n]\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\n${fenced('html', '1\n2\n\n4\n5')}\n\n[a]: a.md\n[^n]: Note`;
  await showAnswer(answer);
  const shown = view.page.locator('#shown');
  const atOnce = await shown.innerHTML();
  expect(await shown.locator('pre').textContent()).toBe('1\n2\n\n4');

  const seen = await view.inPage(({ show }, text) => {
    const frames = [...text].map((_, index) => {
      show({ content: text.slice(0, index + 1), streaming: true });
      return document.getElementById('shown')!.innerHTML;
    });
    show({ content: text });
    return {
      heading: frames.some((frame) => /<h\d/.test(frame)),
      firstCard: frames.findIndex((frame) => frame.includes('Open artifact')),
    };
  }, answer);
  expect(seen).toEqual({ heading: false, firstCard: answer.lastIndexOf('```') + 3 });
  expect(await shown.innerHTML()).toBe(atOnce);
});

test('growing code stays whole and coloured while its answer is stored', async () => {
  const pause = hold();
  view.provider.script(['```python\ndef a():\n', pause, '    return 1\n', '```']);
  await ask();
  await view.page.locator('pre span[style*=color]').first().waitFor();
  const watching = await view.page.evaluateHandle(() => {
    const states = new Set<string>();
    const count = (selector: string) => document.querySelectorAll(selector).length;
    new MutationObserver(() =>
      states.add(`${count('pre')} shown, ${count('pre:has([style*=color])')} coloured`),
    ).observe(document.body, { childList: true, characterData: true, subtree: true });
    return states;
  });
  pause.release();
  await view.page.locator('[data-stored] span[style*=color]', { hasText: 'return' }).waitFor();
  expect(await watching.evaluate((states) => [...states])).toEqual(['1 shown, 1 coloured']);
});
