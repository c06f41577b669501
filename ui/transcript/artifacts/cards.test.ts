/*
 * Drives the artifact cards and the editor in a real page, with the bridge and the model's answers
 * under the test's control. The helpers build a task whose message carries visualizations or a
 * document, then act through roles and labels as a user would. Checks look at the page, at what
 * was sent over the bridge, and at the chat store. Within a test the order matters: a refusal or a
 * listener has to be in place before the step that triggers it.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { artifact, chat } from '#bridge';
import { hold } from '#tests/view';
import { largeTable, selfCopyingSvg, serveVisualizations } from '#tests/visualizations';
import { useTranscriptView } from '../fixtures/transcript-view';

const { view, transcript, composer, button, text, clipboard, newTask, open, send } = useTranscriptView();

const card = (id: string) => view.page.locator(`[data-visualization-id="${id}"]`);
const edit = () => transcript().getByRole('button', { name: 'Edit' });
const source = () => view.page.getByRole('textbox', { name: 'Artifact source; select the range to edit' });

async function showCards(contents: Parameters<typeof serveVisualizations>[1]) {
  await open(await newTask(['Draw', { artifacts: serveVisualizations(view, contents) }]));
}

/**
 * Answers the SVG source behind a card's image. Waiting for `decode` comes first: it rejects for
 * an image the browser cannot draw, so a result also proves that the picture is valid.
 */
async function pictureOf(id: string): Promise<string> {
  const image = card(id).locator('img');
  await image.evaluate((element: HTMLImageElement) => element.decode());
  return (await fetch((await image.getAttribute('src'))!)).text();
}

async function showDocument(content: string) {
  const doc = {
    id: crypto.randomUUID(),
    name: 'notes.md',
    mimeType: 'text/markdown',
    content,
    sizeBytes: 6,
    createdAt: 1,
  };
  await open(await newTask(['Write', { documents: [doc] }]));
}

async function openIn(name: string) {
  await button('Open in').click();
  await view.page.getByRole('menuitem', { name }).click();
}

/** With the keyboard: so many characters from the start, and so many selected. */
async function select(skipped: number, selected: number) {
  // Starts from a known caret position. One press passes a whole character, so an emoji of two
  // UTF-16 units, or a line break, takes a single step.
  await source().press('Control+Home');
  for (let step = 0; step < skipped; step++) await view.page.keyboard.press('ArrowRight');
  for (let step = 0; step < selected; step++) await view.page.keyboard.press('Shift+ArrowRight');
}

async function preview(replacement: string) {
  await view.page.getByLabel('Direct replacement').fill(replacement);
  await button('Preview direct edit').click();
  // Finds the proposal by its added line, so each replacement within a test needs its own text.
  const proposal = view.page.getByRole('article').filter({ hasText: `+ ${replacement}` });
  await proposal.waitFor();
  return proposal;
}

test('diagrams become pictures in the theme of the page, and call nobody', async () => {
  const requested: string[] = [];
  // Listens before any card is shown, or early requests would be missed.
  view.page.on('request', (request) => requested.push(request.url()));
  await showCards({
    labels: ['mermaid', 'flowchart LR\n  A["one<br>two&nbsp;three"] --> B["<img src=//host/a>"]'],
    styled: ['mermaid', '---\nconfig:\n  themeCSS: "* { background: url(//host/b) }"\n---\nflowchart LR\n  A --> B'],
    wrong: ['mermaid', 'flowchart LR\n  A --> --> ('],
  });
  const dark = await pictureOf('labels');
  expect(dark).toContain('three');
  expect(await pictureOf('styled')).toMatch(/^<svg [^>]* width="[\d.]+"/);
  // The faulty arrow stands on the second line of the diagram, and the message has to say so.
  expect(await card('wrong').getByRole('alert').textContent()).toContain('line 2');
  // Mermaid measures diagrams in temporary elements of the page. None may stay behind, not even
  // after the diagram that failed.
  expect(await view.page.locator('body > [id*=mermaid], body > svg').count()).toBe(0);
  // Both the image in the label and the background in `themeCSS` name this host, so loading either
  // would show up here.
  expect(requested.filter((url) => url.includes('//host'))).toEqual([]);

  // Compares the hex colours of the picture before and after the theme changes. The diagram is
  // drawn again asynchronously, hence the poll.
  const colours = (svg: string) => svg.match(/#[\da-f]{6}\b/gi);
  await view.inPage(({ useSettingsStore }) => useSettingsStore.getState().toggleThemeMode());
  await expect.poll(async () => colours(await pictureOf('labels'))).not.toEqual(colours(dark));
});

test('previews hold at their limits, and a broken one stays inside its card', async () => {
  // Builds seven levels that each refer to the one below. Seven uses per mask make 7^7 = 823543
  // rectangles out of 49 written ones. A path of nine steps has eight middle points, so the
  // markers grow even faster, to 8^7.
  const nested = (level: (n: number) => string) => `<svg>${[0, 1, 2, 3, 4, 5, 6].map(level).join('')}</svg>`;
  await showCards({
    table: ['table', largeTable(5000, 12)],
    broken: ['chart', { type: 'bar', xKey: 'x', yKeys: ['y'], data: 'a text' }],
    bare: ['svg', `<svg><text id="a">😀</text><use xlink:href="#a"/><!--${'x'.repeat(500_000)}--></svg>`],
    malformed: ['svg', '<svg><g></svg>'],
    copying: ['svg', selfCopyingSvg()],
    masks: ['svg', nested((n) => `<mask id="m${n + 1}">${`<rect mask="url(#m${n})"/>`.repeat(7)}</mask>`)],
    markers: [
      'svg',
      nested((n) => `<marker id="m${n + 1}"><path d="M0 0${'h1'.repeat(9)}" marker-mid="url(#m${n})"/></marker>`),
    ],
    page: ['html', '<b>Bold</b>'],
  });
  await card('broken').getByText('This visualization cannot be shown.').waitFor();
  // This SVG declares neither its namespace nor the xlink prefix and carries half a million
  // characters of comment, yet it must still be drawn.
  expect(await pictureOf('bare')).toContain('😀');
  await card('malformed').getByText('This image cannot be shown.').waitFor();
  for (const id of ['copying', 'masks', 'markers'])
    await card(id).getByText('This image is too complex for a preview.').waitFor();
  await card('page').getByText('Interactive content is isolated from the chat.').waitFor();

  await text('0c0').hover();
  // One huge turn of the wheel reaches the last of 5000 rows. The small row count then shows that
  // rows out of sight are not kept in the page.
  await view.page.mouse.wheel(0, 1_000_000);
  await text('4999c0').waitFor();
  expect(await view.page.getByRole('row').count()).toBeLessThan(50);
});

test('a card exports and opens its content, and says when it cannot be read', async () => {
  await showCards({ 'Sales by region': ['html', '<b>Bold</b>'] });
  // The wait for the download starts together with the click, since an event that fires before
  // anybody waits is lost.
  const [download] = await Promise.all([view.page.waitForEvent('download'), button('Export').click()]);
  // Spaces in the title become hyphens, and HTML is exported as plain text.
  expect(download.suggestedFilename()).toBe('Sales-by-region.txt');
  expect(await readFile(await download.path(), 'utf8')).toBe('<b>Bold</b>');

  view.refuseNext(artifact.openInWindow, 'No window');
  await button('Open').click();
  await text('No window').waitFor();
  expect(view.sent(artifact.openInWindow)).toEqual([['html', '<b>Bold</b>']]);
  // The failure reaches the activity feed as well as the toast, with the same message.
  expect(await view.inPage(({ useChatStore }) => useChatStore.getState().artifactActivities)).toMatchObject([
    { kind: 'file-open', label: 'Open Sales by region', status: 'error', error: 'No window' },
  ]);

  // Refused before the card exists, because the card reads its content without being asked.
  view.refuseNext(artifact.read, 'Gone');
  await showCards({ lost: ['svg', '<svg/>'] });
  await text('Gone').waitFor();
  expect(await card('lost').getAttribute('aria-busy')).toBe('false');
  expect(await button('Open').isDisabled()).toBe(true);
});

test('of two edits to one revision, the first is accepted and the second conflicts', async () => {
  await showDocument('a😀b');
  await edit().click();
  await view.page.getByText('revision 1 ·').waitFor();
  await select(1, 1);
  // The emoji fills offsets 1 and 2, so one selected character gives the range 1..3 and counts as
  // two.
  await text('Selection 1..3 (2 characters)').waitFor();
  // Both proposals are made while revision 1 is current. Accepting the first moves the artifact to
  // revision 2, and the second no longer fits.
  const [first, second] = [await preview('x'), await preview('y')];
  await first.getByText('− 😀').waitFor();

  await first.getByRole('button', { name: 'Accept' }).click();
  await text('Accepted as revision 2').waitFor();
  await text('Selection 0..0 (0 characters)').waitFor();
  await second.getByRole('button', { name: 'Accept' }).click();
  await text('Error: artifact revision conflict: expected 1, current 2').waitFor();
  await second.getByText('CONFLICT').waitFor();
  // In the new text "axb" the range 1..3 would cover "xb", so the card names the range instead of
  // quoting the wrong text.
  await second.getByText('− range 1..3').waitFor();

  await view.page.keyboard.press('Escape');
  await openIn('Copy contents');
  await text('Copied notes.md').waitFor();
  expect(await clipboard()).toBe('axb');
  const [download] = await Promise.all([view.page.waitForEvent('download'), openIn('Download…')]);
  expect([download.suggestedFilename(), await readFile(await download.path(), 'utf8')]).toEqual(['notes.md', 'axb']);
  view.answer(artifact.openInWindow, () => null);
  await openIn('Artifact panel');
  await text('Opened notes.md').waitFor();
  // The window gets the accepted text, not the "a😀b" that the message still holds.
  expect(view.sent(artifact.openInWindow)).toEqual([['markdown', 'axb']]);
});

test('a range after CRLF hits the selected text, in an annotation and in a rejected edit', async () => {
  await showDocument('a\r\nb\r\ncd');
  await edit().click();
  await view.page.getByText('revision 1 ·').waitFor();
  // The text field counts each CRLF as one character, which puts "c" at 4. In the stored text two
  // carriage returns come before it, so the range sent must be 6..7.
  await select(4, 1);
  // The source can be selected but not typed over, so this key must change nothing.
  await view.page.keyboard.press('Backspace');
  await view.page.getByLabel('Annotation').fill(' Why? ');
  await button('Annotate').click();
  await text('Annotation saved with user provenance').waitFor();
  expect(view.sent(artifact.annotate)).toMatchObject([[{ startOffset: 6, endOffset: 7, body: 'Why?' }]]);

  const proposal = await preview('x');
  await proposal.getByText('− c', { exact: true }).waitFor();
  await button('Reject').click();
  await proposal.getByText('REJECTED').waitFor();
});

test('"Ask Oskavel" waits for the running turn and leaves the draft alone; an accepted edit redraws the card', async () => {
  const table = { columns: [{ key: 'a', label: 'Fruit' }], rows: [{ a: 'apple' }] };
  const args = { type: 'table', title: 'Fruit', content: JSON.stringify(table), fallbackText: 'One apple' };
  const pause = hold();
  // The first turn uses up the two tool calls and the held text. The last answer is left for the
  // request that the editor sends.
  view.provider.script(
    { call: 'create_visualization', args },
    { call: 'read_file', args: { path: 'none' } },
    ['Nearly', pause],
    'As you wish.',
  );
  await open(await newTask());
  await send();
  await text('Nearly').waitFor();
  await composer().fill('Half a thought');
  const file = {
    clientId: 'a',
    name: 'secret.txt',
    kind: 'text',
    content: 'secret',
    previewText: '',
    mimeType: 'text/plain',
    size: 6,
  } as const;
  await view.inPage(({ useChatStore }, file) => useChatStore.getState().addAttachments([file]), file);

  await edit().click();
  await button('Ask Oskavel').click();
  await text('Describe the revision you want Oskavel to propose.').waitFor();
  await view.page.getByLabel('Revision instruction').fill(' Add pears ');
  await button('Ask Oskavel').click();
  await text('Oskavel is still answering. Try again when the turn has ended.').waitFor();
  pause.release();
  await expect.poll(() => view.inPage(({ useChatStore }) => useChatStore.getState().isStreaming)).toBe(false);

  // The table's JSON is plain ASCII on one line, so the string index equals the number of key
  // presses.
  await select(args.content.indexOf('apple'), 5);
  await (await preview('plum')).getByRole('button', { name: 'Accept' }).click();
  await view.page.locator('td', { hasText: 'plum' }).waitFor();
  await view.page.getByText('revision 2 ·').waitFor();
  await button('Ask Oskavel').click();
  await text('As you wish.').waitFor();
  // The second message sent is the editor's. It names the accepted revision, trims the
  // instruction, and has the range 0..0 because the new revision reset the selection.
  expect(view.sent(chat.send)[1]![0].content).toMatch(
    /at exact revision 2\.\n\nSelected UTF-16 range: 0\.\.0\.\n\nThe selection is an insertion point\.\n\nRevision request: Add pears\n\n/,
  );
  // Neither the draft nor its attachment may travel with the editor's request, and both must still
  // be there afterwards.
  expect(JSON.stringify(view.sent(chat.send))).not.toContain('secret');
  expect(await composer().inputValue()).toBe('Half a thought');
  expect(await view.inPage(({ useChatStore }) => useChatStore.getState().pendingAttachments)).toMatchObject([file]);
});
