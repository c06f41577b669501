/*
 * Drives the composer in a real page to check how pastes of text, code and pictures end up in the
 * field, in the draft or in a sent prompt. Each test opens the composer, fills the clipboard
 * through `paste` and then polls for the result, since pictures are attached asynchronously. What
 * was sent to the back end is read from the recorded calls.
 */
import { expect, test } from 'vitest';
import { chat, conversation, settings, turn } from '#bridge';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, field, open, select, newTask, type, press, button, shown, holds, prompts } = useComposerView();

/**
 * One repeat has 40 characters and two line breaks, so 30 make 1,200 characters and, with the
 * empty end, 61 lines. The semicolons make it look like code, and `<b>` gives the attachment its
 * html extension. The entity would show any unescaping on the way.
 */
const CODE = '  if (a < b && c) say("<b>&amp;</b>");\n\n'.repeat(30);

const attachments = (id: string) => expect.poll(async () => (await view.call(conversation.getDraft, id)).attachments);

/** Through the real clipboard. The picture is noise of so many pixels a side, which does not compress. */
async function paste(content: { text?: string; html?: string; picture?: number }): Promise<void> {
  // This function runs in the page and can't see the variables of the test, so the content is
  // passed in as an argument.
  await view.page.evaluate(async ({ text, html, picture }) => {
    const parts: Record<string, string | Blob> = {};
    if (text) parts['text/plain'] = text;
    if (html) parts['text/html'] = html;
    if (picture) {
      const pixels = new ImageData(picture, picture);
      pixels.data.set(pixels.data.map(() => Math.random() * 256));
      const canvas = new OffscreenCanvas(picture, picture);
      canvas.getContext('2d')?.putImageData(pixels, 0, 0);
      parts['image/png'] = await canvas.convertToBlob();
    }
    await navigator.clipboard.write([new ClipboardItem(parts)]);
  }, content);
  await press('Control+v');
}

test('copied cells are text, although a picture of them comes along', async () => {
  await open();
  await paste({ text: '1\t2', html: '<table><td>1<td>2</table>', picture: 10 });
  await holds('1\t2');
});

test('nothing is sent while code is on offer, and undo takes it out again', async () => {
  await open();
  await type('why ?');
  await paste({ text: CODE });
  await shown('That looks like code (1,200 chars).');
  expect(await button('Send').isDisabled()).toBe(true);
  // With the offer open, the caret moves before the question mark and Enter adds a line break
  // instead of sending. The code must then land at this new caret, and one undo must remove the
  // code but not the line break.
  await press('ArrowLeft', 'Enter');
  await button('Paste inline').click();
  await holds(`why \n${CODE}?`);
  await press('Control+z');
  await holds('why \n?');
  expect(prompts()).toEqual([]);
});

test('during a turn, Escape only dismisses the offer, and code can be attached', async () => {
  view.provider.script(['Working', { stall: true }]);
  const id = await newTask();
  await open(id);
  await type('go');
  await press('Enter');
  await shown('Working');
  await paste({ text: CODE });
  await button('Paste inline').waitFor();
  // The turn is still stalled here, so an Escape that got past the offer would show up as an
  // interrupt at the end.
  await press('Escape');
  await button('Paste inline').waitFor({ state: 'detached' });
  await paste({ text: CODE });
  await button('Paste as attachment').click();
  const name = expect.stringMatching(/^pasted-[\dT-]+Z\.html$/);
  await attachments(id).toMatchObject([{ name, content: CODE, size: 1200, previewText: '61 lines · pasted' }]);
  expect(view.sent(turn.interrupt)).toEqual([]);
});

test('a large picture holds Enter back, stays with its task, and is made to fit', async () => {
  const [id, other] = [await newTask(), await newTask()];
  await open(id);
  // Decoding now waits for a `decode` event, which keeps the picture in processing while the test
  // presses Enter and changes the task.
  await view.page.evaluate(() => {
    const decode = createImageBitmap;
    const released = new Promise((resolve) => addEventListener('decode', resolve));
    window.createImageBitmap = (picture: ImageBitmapSource) => released.then(() => decode(picture));
  });
  await type('look');
  // 1500 × 1500 pixels of noise are about 9 MB, far above the limit of 749,925 bytes, so the
  // result must be a JPEG.
  await paste({ picture: 1500 });
  await press('Enter');
  await select(other);
  await view.page.evaluate(() => dispatchEvent(new Event('decode')));
  await attachments(id).toMatchObject([{ kind: 'image', mimeType: 'image/jpeg' }]);
  expect(prompts()).toEqual([]);

  await select(id);
  await field().press('Enter');
  await shown('Done.');
  expect(view.sent(chat.send)[0]?.[0].input).toMatchObject([{ text: 'look' }, { type: 'image' }]);
});

test('a picture for a text-only model stays in the draft with its text', async () => {
  const customModels = view.provider.settings.customModels.map((model) => ({ ...model, supportsVision: false }));
  await view.call(settings.set, { customModels });
  const id = await newTask();
  await open(id);
  await type('look');
  // Ten pixels a side stay far below the limit, so the picture keeps its PNG type.
  await paste({ picture: 10 });
  await attachments(id).toMatchObject([{ mimeType: 'image/png' }]);
  await press('Enter');
  await shown('does not support images');
  await holds('look');
});
