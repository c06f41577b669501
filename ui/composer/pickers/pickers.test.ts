/*
 * Tests the file and command pickers in a real composer, with files written to a temporary
 * workspace and commands answered by a stub. The rows are read by their titles, and the highlight
 * through the attribute that the picker sets on the field. Each check polls where lists load or
 * change in the background.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { chat, type SlashCommand, slash } from '#bridge';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, field, open, ready, newTask, type, press, button, shown, holds, idle } = useComposerView();

const options = () => view.page.getByRole('listbox').getByRole('option');
const listed = () => expect.poll(() => options().evaluateAll((rows) => rows.map((row) => row.getAttribute('title'))));
/**
 * The generated id may hold characters that a `#` selector would need escaped, hence the attribute
 * selector.
 */
const highlighted = async () =>
  view.page.locator(`[id="${await field().getAttribute('aria-activedescendant')}"]`).getAttribute('title');

function addFile(path: string): void {
  mkdirSync(dirname(join(view.workspace, path)), { recursive: true });
  writeFileSync(join(view.workspace, path), `in ${path}`);
}

beforeAll(() => ['src/app.txt', 'lib/mapper.txt', 'apps/web/index.txt'].forEach(addFile));

test('a mention is inserted and its file goes with the prompt', async () => {
  await open();
  await type('see @app');
  // The name that starts with `app` scores 297.25, `mapper.txt`, which contains it, 176.5, and the
  // path with `app` only in a folder 115.5.
  await listed().toEqual(['src/app.txt', 'lib/mapper.txt', 'apps/web/index.txt']);
  // From the first row, up wraps to the last, and down then wraps back to the first.
  await press('ArrowUp');
  expect(await highlighted()).toBe('apps/web/index.txt');
  await press('ArrowDown', 'Enter');
  await holds('see @app.txt ');
  // The caret stands behind the added space: 4 characters of `see `, 8 of the mention and 1 space.
  expect(await field().evaluate((field: HTMLTextAreaElement) => field.selectionStart)).toBe(13);
  await expect.poll(() => button('Send').isEnabled()).toBe(true);
  await press('Enter');
  await holds('');
  expect(view.sent(chat.send)[0]?.[0].input).toEqual([
    { type: 'text', text: 'see @app.txt' },
    { type: 'text', text: '[Attachment app.txt]\n```txt\nin src/app.txt\n```' },
  ]);
});

test('undo takes a mention back', async () => {
  await open();
  await type('see @ap');
  await options().first().click();
  await holds('see @app.txt ');
  await press('Control+z');
  await holds('see @ap');
});

test('the picker leaves the keys of input methods and other fields alone', async () => {
  await open();
  await type('@');
  const word = await view.compose('a');
  await options().first().waitFor();
  // Confirming a composed word must not apply the highlighted row, and neither must Enter in
  // another field.
  await word.confirm('a');
  await view.page.getByPlaceholder('Search tasks').press('Enter');
  await holds('@a');

  await ready();
  await options().first().waitFor();
  await press('Escape');
  await listed().toEqual([]);
  // A dismissal holds only for the text it was made on, so more typing brings the list back.
  await type('pp.');
  await options().first().waitFor();
});

test('a file that a turn has made can be mentioned', async () => {
  await open(await newTask());
  await type('@fresh');
  await shown('No file matches “@fresh”.');
  addFile('fresh.txt');
  // With no rows the picker leaves Enter alone, so the message is sent. The end of that turn drops
  // the list read before the file existed.
  await press('Enter');
  await shown('Done.');
  await idle();
  await type('@fresh');
  await listed().toEqual(['fresh.txt']);
});

test('the palette offers the stored commands that are not hidden', async () => {
  const command = (name: string, hidden = false): SlashCommand => ({
    ...{ name, hidden, description: '', args: [], body: '', filePath: '', source: 'user' },
  });
  view.answer(slash.list, () => [command('prereview')]);
  await open();
  await button('Add').click();
  await view.page.getByRole('menuitem', { name: 'Slash commands' }).click();
  await listed().toEqual(['/prereview']);
  await view.push(slash.onChanged, [command('prereview'), command('reveal', true), command('review')]);
  await type('rev');
  // `review` starts with the query and scores 50, `prereview` only contains it and scores 10.
  // `reveal` would match but is hidden.
  await listed().toEqual(['/review', '/prereview']);
  await press('Tab');
  await holds('/review ');
  await listed().toEqual([]);
  // Clearing the field unmounts the palette, which makes it forget that it was closed.
  await field().fill('');
  await type('/zz');
  await shown('No slash command matches “/zz”.');
});
