/*
 * Drives the library and retrieval settings in the running app, from the page through to the back
 * end. Each test acts as a user would and then checks both what is on screen and which requests
 * were sent. Files are written to the test workspace, and a tiny model is installed beforehand so
 * that they can really be embedded.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { DEFAULT_EMBEDDER_ID, files, rag, settings } from '#bridge';
import { installTinyModel } from '#tests/tiny-model';
import { useSettingsView } from '../fixtures/settings-view';

const { view, open, show, dialog, panel, button, field, stored, toasts, focusedName, answer, expectNamedControls } =
  useSettingsView();

const shows = (text: string) => panel().getByText(text, { exact: true }).waitFor();
const collection = (name: string) => panel().getByTitle(name, { exact: true });

/**
 * The default text is short enough to make a single chunk, which the row check below counts on.
 */
function write(name: string, text = `# ${name}\nThis short section is long enough to tell about a dog.\n`): string {
  const path = join(view.workspace, name);
  writeFileSync(path, text);
  return path;
}

beforeAll(() => installTinyModel(view.userData));

test('picked and dropped files are indexed, and not attached to the draft', async () => {
  await open('library');
  await field('New collection name').fill(' Notes ');
  await button('+ Collection').click();
  // Waits for the new collection to show its count, so that the files are added once it is there.
  await shows(`0 docs · ${DEFAULT_EMBEDDER_ID}`);
  await panel()
    .locator('input[type=file]')
    .setInputFiles([write('a.md'), write('b.pdf', 'No PDF')]);

  const { x, y } = (await panel().getByText('Drop files here').boundingBox())!;
  // The drag goes through a devtools session, which can hand the page real file paths as a drag
  // from the desktop does.
  const session = await view.page.context().newCDPSession(view.page);
  const data = { items: [], files: [write('c.md')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 4, y: y + 4, data });
  }
  const rows = panel().getByRole('rowgroup').getByRole('row');
  // Each row's cells run together: name, status, chunks, time. The broken PDF gives "b.pdf",
  // "error", "0", a dash for the missing time, then its reason. Sorting makes the order of the
  // rows irrelevant.
  await expect
    .poll(async () => (await rows.allTextContents()).sort(), { timeout: 60_000 })
    .toEqual([/^a\.mdready1/, /^b\.pdferror0—\w/, /^c\.mdready1/].map((row) => expect.stringMatching(row)));
  // No file was processed for the draft, so the window did not see the drop.
  expect(view.sent(files.process)).toEqual([]);
  await expectNamedControls();

  const deletes = panel().getByRole('button', { name: /^Delete document/ });
  // Read before the deletion, because the second row moves up to first place afterwards. Focus is
  // expected to land on its button.
  const second = await deletes.nth(1).getAttribute('aria-label');
  await deletes.first().press('Enter');
  await answer('Delete "');
  await expect.poll(focusedName).toBe(second);
});

test('a collection is renamed and deleted by keyboard, and Escape leaves only the field', async () => {
  await view.call(rag.collection.create, { name: 'Papers', embedderId: DEFAULT_EMBEDDER_ID });
  await open('library');
  const { keyboard } = view.page;
  // F2 opens the field with the old name selected, so typing replaces it.
  await collection('Papers').press('F2');
  await keyboard.type('Dropped');
  await keyboard.press('Escape');
  // Pressed without choosing a target, so it works only if Escape gave the focus back to the row.
  await keyboard.press('F2');
  await keyboard.type(' Books ');
  await keyboard.press('Enter');
  await collection('Books').waitFor();
  // A single update shows that Escape sent nothing, and that the spaces around the name were
  // trimmed.
  expect(view.sent(rag.collection.update).map(([, patch]) => patch)).toEqual([{ name: 'Books' }]);

  await keyboard.press('Tab');
  await keyboard.press('Enter');
  await answer('Delete collection "Books" and all its documents?');
  await collection('Books').waitFor({ state: 'detached' });
  // The dialog survived the Escape pressed during renaming.
  expect(await dialog().isVisible()).toBe(true);
});

test('a job is followed while the page is closed, and its files cause one reload a second', async () => {
  await view.call(rag.collection.create, { name: 'Many', embedderId: DEFAULT_EMBEDDER_ID });
  // The page's clock is faked before the page opens, so that its timers can be stepped by hand
  // later.
  await view.page.clock.install({ time: 0 });
  await open('library');
  await collection('Many').click();
  const job = { jobId: 'j1', documentId: 'd1', displayName: 'big.pdf', progress: 0.5 };
  await view.push(rag.document.onProgress, { ...job, phase: 'embedding' });
  await button('Cancel ingest, big.pdf').click();
  await expect.poll(() => view.sent(rag.document.cancel)).toEqual([['j1']]);

  // Leaves the library, so the events that follow arrive while it is not shown.
  await show('general');
  await view.page.clock.pauseAt(3_600_000);
  // With the clock paused, all 20 events fall at the same moment of page time.
  for (let file = 0; file < 20; file++) await view.push(rag.document.onProgress, { ...job, phase: 'ready' });
  await view.page.clock.runFor(5000);
  await view.page.clock.resume();
  await show('library');
  await shows('Drop files here');
  expect(await panel().getByRole('progressbar').count()).toBe(0);
  // Counts every list request of the test: 20 finished files must not cause 20 reloads.
  await expect.poll(() => view.sent(rag.document.list)).toHaveLength(3);
});

test('a chunk size is stored as typed beside what the page does not know, and the model outlasts a restart', async () => {
  // The page has no field for "other", so it must survive a save of the chunk size.
  await view.call(settings.set, { rag: { enabled: false, lexK: 7, other: 1 } });
  await open('rag');
  const size = field('Chunk size (chars)');
  await size.clear();
  // Typed key by key; the list of requests at the end shows that 5 and 50 were not stored on the
  // way.
  await size.pressSequentially('500');
  await size.press('Tab');
  await expect.poll(() => stored('rag')).toMatchObject({ chunkSize: 500, enabled: false, lexK: 7, other: 1, vecK: 30 });

  view.refuseNext(settings.set, 'The disk is full');
  // Out of range: 2500 is sent as 2000. As that save is refused, the field falls back to the
  // stored 500.
  await size.fill('2500');
  await size.press('Enter');
  await expect.poll(toasts).toEqual(['Could not save settings: The disk is full']);
  await expect.poll(() => size.inputValue()).toBe('500');
  expect(view.sent(settings.set)).toMatchObject([[{ rag: { chunkSize: 500 } }], [{ rag: { chunkSize: 2000 } }]]);

  // Picks the second model and keeps its value, to compare with the field after the restart.
  const [other] = await field('Embeddings model').selectOption({ index: 1 });
  await expect.poll(toasts, { timeout: 60_000 }).toContain('Embedder switched');
  await view.restart();
  await open('rag');
  await expect.poll(() => field('Embeddings model').inputValue()).toBe(other);
});
