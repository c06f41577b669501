/*
 * Drives the view kit against a small test page and then the real interface. For the test page, an
 * action goes in through real keys, a pushed event or a direct call, and its effect is read from
 * the page's notes, the recorded requests or the database. Rules are set before the action that
 * they should meet.
 */
import { describe, expect, test } from 'vitest';
import { app, projects } from '#bridge';
import { useView } from '#tests/view';

describe('a test page', () => {
  const view = useView<typeof import('./view.test-page')>({ page: new URL('./view.test-page.tsx', import.meta.url) });
  const notes = () => view.inPage(({ useNotes }) => useNotes.getState().notes);

  async function enter(name: string): Promise<void> {
    await view.page.getByLabel('Name').fill(name);
    await view.page.keyboard.press('Enter');
  }

  test('loads its lazy pieces, style modules and fonts under the content policy', async () => {
    await view.open();
    await view.page.getByText('Loaded on demand').waitFor();
    const loadedFonts = () => [...document.fonts].filter(({ status }) => status === 'loaded').length;
    // The font package splits its characters over several faces, and the browser loads just those
    // that the text needs, here one.
    await expect.poll(() => view.page.evaluate(loadedFonts)).toBe(1);

    // The rejection is swallowed here, so the policy's own console message is the evidence.
    await view.page.evaluate(() => void fetch('http://127.0.0.1:9/').catch(() => {}));
    await expect.poll(() => view.problems.join()).toContain('Content Security Policy');
    await view.reset();
  });

  test('has its requests refused, held, answered and recorded', async () => {
    view.refuseNext(projects.create, 'The disk is full');
    // Rules are used up in order: the first request is refused, the second waits, the third goes
    // through. That is why "created plain" is noted before "created held".
    const second = view.holdNext(projects.create);
    await view.open();
    for (const name of ['refused', 'held', 'plain']) await enter(name);
    await expect.poll(notes).toEqual(['The disk is full', 'created plain']);
    second.release();
    await expect.poll(notes).toContain('created held');

    view.answer(projects.create, ({ name }) => Promise.reject(new Error(`no ${name}`)));
    await enter('more');
    await expect.poll(notes).toContain('no more');
    expect(view.sent(projects.create).map(([{ name }]) => name)).toEqual(['refused', 'held', 'plain', 'more']);
    // This asks the handler directly, past the rules. The refused and the rejected request were
    // recorded but never reached the back end, so two projects exist.
    expect((await view.call(projects.list)).map(({ name }) => name).sort()).toEqual(['held', 'plain']);
    const stored = await view.inBackEnd(({ db }) => db.getDb().prepare('SELECT name FROM projects').all());
    expect(stored).toHaveLength(2);
  });

  test('gets pushed events and composed text', async () => {
    await view.open();
    await view.push(app.onWarning, { message: 'Careful' });
    expect(await notes()).toEqual(['Careful']);

    await view.page.getByLabel('Name').click();
    await (await view.compose('か')).cancel();
    await (await view.compose('にほん')).confirm('日本');
    expect(await view.page.getByLabel('Name').inputValue()).toBe('日本');
    expect(await notes()).toEqual(['Careful', 'Enter while composing']);
    // The round trips of `push` also go through the page, but are answered before anything is
    // recorded.
    expect(view.requests).toEqual([]);
  });

  test('keeps its storage over a restart, but not over a reset', async () => {
    const stored = () => view.page.evaluate(() => localStorage.getItem('layout'));
    await view.open();
    await view.page.evaluate(() => localStorage.setItem('layout', 'wide'));
    await view.restart();
    expect(await stored()).toBe('wide');
    // Unlike the restart, this also empties the back end's copy of the local storage.
    await view.reset();
    await view.open();
    expect(await stored()).toBeNull();
  });
});

describe('the real interface', () => {
  const view = useView();

  test('shows', async () => {
    await view.open();
    await view.page.locator('#root > *').first().waitFor({ state: 'attached' });
  });
});
