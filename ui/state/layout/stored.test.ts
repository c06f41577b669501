/*
 * Checks what the layout store keeps over a restart, what it makes of stored text it cannot use,
 * and how it behaves when storage refuses a write. The tests drive the store inside a page and
 * compare snapshots of its state with the raw text in localStorage. Where a test needs prepared
 * storage, it fills it before opening the page again, so that the store starts from it.
 */
import { expect, test } from 'vitest';
import { conversation } from '#bridge';
import { useView } from '#tests/view';
import { STORAGE_KEYS } from './persisted';

const view = useView<typeof import('../stores.test-page')>({
  page: new URL('../stores.test-page.tsx', import.meta.url),
});

/**
 * The trip through JSON drops the store's actions and leaves plain data that can leave the page
 * and be compared.
 */
const layout = () => view.inPage(({ useUiStore }) => JSON.parse(JSON.stringify(useUiStore.getState())));
const stored = (key: string) => view.page.evaluate((key) => localStorage.getItem(key), key);

async function openWith(items: Record<string, string>): Promise<void> {
  // `Object.assign` returns localStorage itself. The `&& null` keeps that object from being sent
  // back as the result.
  await view.page.evaluate((items) => Object.assign(localStorage, items) && null, items);
  await view.open();
}

test('tabs, sizes and choices survive a restart', async () => {
  await view.open();
  await view.inPage(({ useUiStore, currentWorkspace }) => {
    const ui = useUiStore.getState;
    ui().hydrateRightPanelForConv('a', 'project');
    ui().setActiveTool('review');
    ui().updateWorkspace({ ...currentWorkspace(ui()), reviewMode: 'pr', reviewSelection: { path: 'a', staged: true } });
    ui().requestOpenFile('/src/main.ts');
    ui().hydrateRightPanelForConv('b');
    ui().setActiveTool('browser');
    ui().setTerminalOpen(true);
    ui().setRightPanelCollapsed(true);
    // Out of range on purpose: 1000 is clamped to the dock's maximum of 600, and 300.6 below is
    // rounded to 301. The restart has to bring back the fitted values.
    ui().setTerminalHeight(1000);
    ui().setSidebarWidth(300.6);
    ui().toggleSidebar();
    ui().setActiveShell('wsl');
    ui().setPermissionsMode('full');
  });
  const { workspaces, rightPanelByConv } = await layout();
  // Makes sure that both tasks have a workspace, so the comparison after the restart cannot pass
  // on an empty map.
  expect(Object.keys(workspaces)).toEqual(['a', 'b']);

  await view.restart();

  expect(await stored(STORAGE_KEYS.terminalHeight)).toBe('600');
  expect(await layout()).toMatchObject({
    workspaces,
    rightPanelByConv,
    terminalHeight: 600,
    sidebarWidth: 301,
    sidebarCollapsed: true,
    activeShell: 'wsl',
    permissionsMode: 'full',
  });
});

test('stored values that do not fit give the defaults', async () => {
  await view.open();
  const defaults = await layout();
  // The texts fail at different steps: JSON of the wrong shape, a map with an unusable entry,
  // numbers that are not finite (1e999 parses as Infinity), JSON that is cut off, and no text at
  // all. Each goes under every key in turn.
  for (const junk of ['null', '[]', '{"x":null}', 'NaN', '1e999', '{"a":{"tabs":[{"ki', '']) {
    await openWith(Object.fromEntries(Object.values(STORAGE_KEYS).map((key) => [key, junk])));
    // A flag is false for every text but "1" and "true".
    expect(await layout(), junk).toEqual({ ...defaults, rightPanelCollapsed: false });
  }
});

test('a tab of an unknown tool goes, and the others stay', async () => {
  await view.open();
  const tab = (kind: string) => ({ id: `${kind}:${kind}`, kind, ref: kind, title: kind, projectId: null });
  // An unknown kind, a null and a repeated tab leave one plan tab. The active id names the tab
  // that was dropped, so it becomes null. The entry `b` is no record and goes as a whole.
  const a = { tabs: [tab('hologram'), null, tab('plan'), tab('plan')], activeId: 'hologram:hologram' };
  await openWith({ [STORAGE_KEYS.workspaces]: JSON.stringify({ a, b: 7 }) });
  expect((await layout()).workspaces).toEqual({ a: { tabs: [tab('plan')], activeId: null, terminalOpen: false } });
});

test('a deleted task leaves the storage', async () => {
  const [gone, kept] = [await view.call(conversation.create, 'm'), await view.call(conversation.create, 'm')];
  await view.open();
  await view.inPage(
    async ({ useUiStore, useChatStore }, { gone, kept }) => {
      await useChatStore.getState().loadConversations();
      // Null stands for the new-task screen and comes last, so the task deleted below is not the
      // one on show.
      for (const id of [gone, kept, null]) {
        useUiStore.getState().hydrateRightPanelForConv(id);
        useUiStore.getState().setActiveTool('plan');
      }
      await useChatStore.getState().deleteConversation(gone);
    },
    { gone: gone.id, kept: kept.id },
  );
  // A missing key becomes an empty text, which `JSON.parse` rejects, so the test fails instead of
  // reading it as a list without tasks.
  const tasksUnder = async (key: string) => Object.keys(JSON.parse((await stored(key)) ?? ''));
  expect(await tasksUnder(STORAGE_KEYS.workspaces)).toEqual([kept.id, '__new__']);
  expect(await tasksUnder(STORAGE_KEYS.rightPanelByConv)).toEqual([kept.id]);
});

test('a full storage does not stop a change', async () => {
  await view.open();
  await view.page.evaluate(() => {
    // Replaced on the prototype, where localStorage finds the method, so the page's later
    // `setItem` calls throw.
    Storage.prototype.setItem = () => {
      throw new DOMException('Full', 'QuotaExceededError');
    };
  });
  await view.inPage(({ useUiStore }) => useUiStore.getState().setTerminalHeight(50));
  // 50 is below the dock's minimum, so 120 shows that the change was fitted and applied although
  // it could not be saved.
  expect((await layout()).terminalHeight).toBe(120);
});
