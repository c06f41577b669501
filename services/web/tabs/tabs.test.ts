/*
 * Checks address coercion, tab ownership and first loads against a desktop whose browser views
 * report a page event when the test triggers it. Requests go through the registered channels, with
 * `call` for the plain result and `ask` where the failure is the expected answer; what the tabs
 * push back is read from `desktop`. A pending `newTab` therefore stays open until its view ends
 * the load, and this lets a test put closing, switching or a time limit in between. Tab ids and
 * view numbers both count from one in order of opening, so `tab-2` is drawn by view 2.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { browser, type TabOwner } from '#bridge';
import { useDesktop } from '#tests/desktop';
import { registerTabChannels } from '../browser-channels/tab-channels';
import { executeBrowserOpen } from '../browser-tools/open';
import { coerceUrl } from './coerce-url';
import { closeTabsOf, getActiveTabId, listTabs, newTab } from './tabs';

const desktop = useDesktop();
beforeEach(registerTabChannels);

const view = (number: number) => desktop.views.browsers[number - 1]!;
const onScreen = () =>
  desktop.views.browsers.flatMap(({ visible, closed }, index) => (visible && !closed ? [index + 1] : []));

/**
 * `newTab` resolves after the first load has ended, so its promise is kept and awaited last;
 * awaiting it straight away would block the events that it waits for.
 */
async function loadedTab(ownerId?: TabOwner): Promise<void> {
  const opening = newTab('https://a.test/', ownerId);
  desktop.views.browsers.at(-1)!.commit('A');
  desktop.views.browsers.at(-1)!.endLoad();
  await opening;
}

// `localhost:3000` has no dot and `what is node.js` has spaces, so both become searches.
// `JavaScript:alert(1.5)` has a dot and no space, and would pass for a host if its scheme were not
// refused first.
test.each([
  [' example.com/a ', 'https://example.com/a'],
  ['HTTP://localhost:3000', 'HTTP://localhost:3000'],
  ['localhost:3000', 'https://www.google.com/search?q=localhost%3A3000'],
  ['what is node.js', 'https://www.google.com/search?q=what%20is%20node.js'],
  ['JavaScript:alert(1.5)', 'about:blank'],
  ['file:///etc/hosts', 'about:blank'],
  ['', 'about:blank'],
])('"%s" opens %s', (typed, address) => expect(coerceUrl(typed)).toBe(address));

test('only the active tab of the visible owner is on screen, and only while the panel is', async () => {
  expect(await desktop.ask(browser.setOwner, { ownerId: 7 as never })).toEqual({
    success: false,
    error: 'A task owner is required.',
  });
  await desktop.call(browser.setOwner, { ownerId: 'A' });
  // `undefined` falls back to the visible owner, so tabs 1 and 2 belong to A and tab 3 to `null`.
  // The later load wins, which makes tab 2 the active one of A.
  for (const owner of [undefined, 'A', null]) await loadedTab(owner);
  await desktop.call(browser.setVisible, { visible: true, ownerId: null });
  expect(onScreen()).toEqual([]);
  await desktop.call(browser.setBounds, { x: 1.4, y: 2.5, width: 0, height: 99.6 });
  await desktop.call(browser.setVisible, { visible: true });
  expect(onScreen()).toEqual([2]);

  await desktop.call(browser.closeTab, { id: 'tab-2' });
  expect([onScreen(), view(1).bounds]).toEqual([[1], { x: 1, y: 3, width: 1, height: 100 }]);
  expect(desktop.received(browser.onTabClosed)).toEqual([{ id: 'tab-2', ownerId: 'A', activeTabId: 'tab-1' }]);
  // The `null` comes from `setOwner`, when A had no tabs yet. Tab 3 is absent because its owner is
  // out of sight, and the successor of a closed tab is announced with `onTabClosed` instead.
  expect(desktop.received(browser.onActiveTab).map(({ id }) => id)).toEqual([null, 'tab-1', 'tab-2']);
  expect(await desktop.call(browser.listTabs, { ownerId: null })).toEqual({
    tabs: [
      {
        id: 'tab-3',
        ownerId: null,
        title: 'A',
        url: 'https://a.test/',
        loading: false,
        canGoBack: false,
        canGoForward: false,
      },
    ],
    activeTabId: 'tab-3',
  });

  closeTabsOf('A');
  expect([view(1).closed, view(3).closed, getActiveTabId()]).toEqual([true, false, null]);
  desktop.windows.main()!.close();
  expect(await desktop.ask(browser.newTab, {})).toEqual({ success: false, error: 'no main window' });
});

test('tabs may finish out of order, be closed and lose the panel during their first load', async () => {
  await desktop.call(browser.setOwner, { ownerId: 'A' });
  await desktop.call(browser.setVisible, { visible: true });
  const openings = [1, 2, 3].map((number) => newTab(`https://${number}.test`));
  view(3).endLoad();
  await openings[2];
  await desktop.call(browser.closeTab, { id: 'tab-2' });
  desktop.pushed.length = 0;
  await desktop.call(browser.setOwner, { ownerId: 'B' });
  await desktop.call(browser.setVisible, { visible: true });
  // This load ends after its tab was closed: `setActiveTab` and `update` no longer find the tab,
  // so nothing is pushed and it cannot become active.
  view(2).endLoad();
  view(1).endLoad();
  await Promise.all(openings);
  expect([getActiveTabId('A'), onScreen()]).toEqual(['tab-1', []]);
  expect(JSON.stringify(desktop.pushed)).not.toContain('tab-2');
  expect(desktop.received(browser.onActiveTab)).toEqual([{ id: null, ownerId: 'B' }]);
});

test.each([
  ['a new', true],
  ['the active', false],
])('opening a page in %s tab ends after 15 s, with whatever has arrived', async (_, new_tab) => {
  await loadedTab('A');
  // The clock is replaced after the first tab has loaded, so that just the time limit of the two
  // openings runs on it.
  vi.useFakeTimers();
  const silent = executeBrowserOpen({ url: 'silent.test', new_tab }, 'A');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await silent).toBe('Error: failed to load https://silent.test — timed out');
  expect(listTabs('A').at(-1)!.loading).toBe(false);

  const endless = executeBrowserOpen({ url: 'endless.test', new_tab }, 'A');
  desktop.views.browsers.at(-1)!.commit('Endless');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await endless).toBe(`Opened https://endless.test (tab ${getActiveTabId('A')}, title "Endless")`);
  expect(listTabs('A').at(-1)).toMatchObject({ id: getActiveTabId('A'), loading: true });
});
