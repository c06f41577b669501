/*
 * Drives the browser panel against two local sites, one with three linked pages and one with a
 * single page. The first test checks that tab strip and address bar stay in step with the page
 * through links, history and a change of panel. The second covers the developer site policy and a
 * screenshot. Both start from openSite, and they call the bridge directly where the page has to
 * move without the user.
 */
import { afterAll, expect, test } from 'vitest';
import { browser, settings } from '#bridge';
import { startSite } from '#tests/site';
import { usePanelView } from '../fixtures/panel-view';

const { view, open, show, newTask, panel, button } = usePanelView({ env: { OSKAVEL_NO_SANDBOX: '1' } });

/**
 * Each link covers a band 100 pixels high, at 0 on the first page and at 100 on the second. A
 * repeated click at the first height thus misses the second page's link and can't skip a page.
 */
const link = (href: string, top: number) =>
  `<a href="${href}" style="position: fixed; inset: ${top}px 0 auto; height: 100px">On</a>`;
const site = await startSite({
  '/1': `<title>One</title>${link('/2', 0)}`,
  '/2': `<title>Two</title>${link('/3', 100)}`,
  '/3': '<title>Three</title>',
});
const otherSite = await startSite({ '/': '<title>Elsewhere</title>' });
afterAll(site.close);
afterAll(otherSite.close);

const address = () => panel().getByRole('textbox', { name: 'Address' });
const pageTab = (name: string) => panel().getByRole('tab', { name, exact: true });
const tabsOf = async (ownerId: string) => (await view.call(browser.listTabs, { ownerId })).tabs;
/**
 * The one-element array also demands that the task has exactly one tab.
 */
const loaded = (task: string, title: string) =>
  expect.poll(() => tabsOf(task)).toMatchObject([{ title, loading: false }]);

/** A new task whose only tab shows the first page. */
async function openSite(): Promise<{ task: string; id: string }> {
  const task = await newTask();
  await open(task, 'browser');
  // The blank tab must have loaded before an address is typed; its title doesn't matter.
  await loaded(task, expect.any(String));
  await address().fill(`${site.origin}/1`);
  await address().press('Enter');
  await loaded(task, 'One');
  return { task, id: (await tabsOf(task))[0]!.id };
}

test('history and the address bar are right after a look elsewhere', async () => {
  const { task, id } = await openSite();
  const picture = view.page.locator('[data-browser-view]');
  await expect
    .poll(() => picture.boundingBox())
    .toEqual(await panel().getByRole('region', { name: 'Browser page' }).boundingBox());
  for (const [index, title] of ['Two', 'Three'].entries()) {
    // A page drops the clicks that come before its first paint.
    const follow = () => picture.click({ position: { x: 50, y: 50 + 100 * index } }).then(() => tabsOf(task));
    // Clicks again every 500 ms until the title changes, in the middle of the link's band: at
    // height 50 on the first page, 150 on the second.
    await expect.poll(follow, { interval: 500 }).toMatchObject([{ title }]);
    await loaded(task, title);
  }

  // Unsent text survives a visit to another panel as long as the page stays put; going back then
  // replaces it.
  await address().fill('github.com');
  await show('files');
  await picture.waitFor({ state: 'hidden' });
  await show('browser');
  await expect.poll(() => address().inputValue()).toBe('github.com');
  await button('Back').click();
  await pageTab('Two').waitFor();
  await expect.poll(() => address().inputValue()).toBe(`${site.origin}/2`);

  // A navigation from outside leaves a draft alone while the panel is open. If the page moves
  // while another panel is shown, the draft gives way to the new address.
  await address().fill('still typing');
  await view.call(browser.navigate, { id, url: `${site.origin}/1` });
  await pageTab('One').waitFor();
  expect(await address().inputValue()).toBe('still typing');
  await show('files');
  await view.call(browser.navigate, { id, url: otherSite.origin });
  await loaded(task, 'Elsewhere');
  await show('browser');
  await expect.poll(() => address().inputValue()).toBe(`${otherSite.origin}/`);

  const [tab] = await tabsOf(task);
  await panel().getByTitle('Close tab').click();
  await pageTab('Elsewhere').waitFor({ state: 'detached' });
  // Late news of the closed tab, or of another task's tab, must not add a tab to the strip.
  await view.push(browser.onTabUpdated, tab!);
  await view.push(browser.onTabUpdated, { ...tab!, id: 'tab-99', ownerId: 'another task' });
  expect(await panel().getByRole('tab').count()).toBe(0);
});

test('trust goes to the site that was named when the list opened, and then a screenshot can be taken', async () => {
  const { id } = await openSite();
  const policy = panel().getByLabel('Browser Developer site policy');
  await button('Dev').click();
  await panel().getByText(`Site: ${site.origin}`).waitFor();
  // The list opens on the first site and the page moves before the choice is made. The choice is
  // refused with an alert, and the second origin must not turn up in the settings.
  await policy.click();
  await view.call(browser.navigate, { id, url: otherSite.origin });
  await panel().getByText(`Site: ${otherSite.origin}`).waitFor();
  await view.page.keyboard.press('ArrowDown');
  await view.page.keyboard.press('Enter');
  await panel().getByRole('alert').getByText('The page has moved to another site.').waitFor();
  expect(JSON.stringify(await view.call(settings.get))).not.toContain(otherSite.origin);

  // Attaching is enabled only with an 'allow' decision and Developer Mode on, so both come first.
  await policy.press('ArrowDown');
  await panel().getByRole('checkbox', { name: 'Developer Mode' }).click();
  await button('Attach + record').click();
  await panel().getByText('Recording').waitFor();
  // The label is trimmed and the empty y is read as 0, which gives "Logo @ 12,0".
  await panel().getByPlaceholder('Annotation label (optional)').fill(' Logo ');
  await panel().getByLabel('Annotation x coordinate').fill('12');
  await panel().getByLabel('Annotation y coordinate').fill('');
  await button('Capture screenshot').click();
  await panel().getByLabel('Captured browser evidence').getByText('Annotations: Logo @ 12,0').waitFor();
});
