/*
 * Piles up the window's overlays and checks that each Escape takes away only the topmost, while a
 * chat turn keeps running underneath. OVERLAYS tells how each opens and from which other one;
 * openOverlay follows that chain, shown reads the pile from the page and closeAll takes it down
 * step by step. Several overlays can be reached only with a changed repository, an assigned GitHub
 * repository and a running turn, so the test sets these up first.
 */
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { chat, github, turn } from '#bridge';
import { createRepository } from '#tests/git';
import { TOKEN, useGitHub } from '#tests/github';
import { hold } from '#tests/view';
import { useEnvironmentView } from '../git/fixtures/environment-view';

/**
 * Awaited before the view is set up, because the view needs the environment of this server.
 */
const hub = await useGitHub();
const { view, open, show, taskIn } = useEnvironmentView({ env: hub.env });

/** It also reaches what is covered: a view that loads slowly opens over whatever the user has opened meanwhile. */
const click = (control: Locator) => control.first().dispatchEvent('click');
/**
 * Returns a function, so that the table can name a press without carrying it out. includeHidden is
 * needed because buttons beneath an overlay may be hidden from the accessibility tree.
 */
const press =
  (name: string | RegExp, within = 'body') =>
  () =>
    click(view.page.locator(within).getByRole('button', { name, exact: true, includeHidden: true }));
const pressInPanel = (name: string) => press(name, '#workspace-content');
const pressRow = (column: string, text: string) => () =>
  click(view.page.locator(`[aria-label="${column}"] li button`, { hasText: text }));

/** Locked while a turn runs, but the user may have pressed it before. */
const pressBeforeTurn = (name: string) => async () => {
  // Changes only the flag in the page's store; the turn itself goes on. It is set back to true
  // afterwards, so that Escape meets the state of a running turn.
  const setStreaming = (isStreaming: boolean) =>
    view.inPage(({ useChatStore }, isStreaming) => useChatStore.setState({ isStreaming }), isStreaming);
  await setStreaming(false);
  await pressInPanel(name)();
  await setStreaming(true);
};

type OpenAction = `open${'Customize' | 'Memory' | 'QuickOpen' | 'Settings' | 'WorkflowPalette' | 'WorktreeModal'}`;
/**
 * The action is handed over by name, since the function runs in the page and takes what it needs
 * as an argument.
 */
const call = (action: OpenAction) => () =>
  view.inPage(({ useUiStore }, action) => useUiStore.getState()[action](), action);

/** By name: how each opens, and the one that it opens from. */
const OVERLAYS: Record<string, [open: () => Promise<unknown>, from?: string]> = {
  'Workspace panel': [() => show('environment')],
  'Add workspace resource': [press('Add workspace tab'), 'Workspace panel'],
  'Work mode': [pressInPanel('Local'), 'Workspace panel'],
  Branches: [pressBeforeTurn('feat/x'), 'Workspace panel'],
  'Commit changes': [pressBeforeTurn('Commit'), 'Workspace panel'],
  'Choose a GitHub repository': [pressInPanel('octo/app local'), 'Workspace panel'],
  'Pull requests': [pressInPanel('Pull requests'), 'Workspace panel'],
  'New pull request — octo/app': [pressInPanel('New PR (feat/x → main)'), 'Workspace panel'],
  'Task context details': [press(/^Task context/)],
  Worktrees: [call('openWorktreeModal')],
  Memory: [call('openMemory')],
  'Memory actions': [press('Memory actions'), 'Memory'],
  'Quick open': [call('openQuickOpen')],
  'Command menu': [call('openWorkflowPalette')],
  Settings: [call('openSettings')],
  Customize: [call('openCustomize')],
  'Edit skill': [pressRow('Skills', 'verify'), 'Customize'],
  'New skill': [press('+ New'), 'Customize'],
  'Add connector': [press('+ Add'), 'Customize'],
  'Resource preview': [
    () => view.inPage(({ useMcpStore }) => useMcpStore.getState().readResource('gone', 'note:1')),
    'Customize',
  ],
  'Install plugin': [press('+ Install'), 'Customize'],
  Maintenance: [pressRow('Plugins', 'Maintenance'), 'Customize'],
  'Remove plugin "Maintenance"? Files on disk will be deleted.': [press('Remove'), 'Maintenance'],
};

/** The names of what lies over the window, the topmost last. */
const shown = () =>
  view.page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('body > [style*="z-index"]')]
      .map((layer) => ({ layer, height: Number(getComputedStyle(layer).zIndex) }))
      .sort((a, b) => a.height - b.height)
      .map(({ layer }) => (layer.role ? layer : layer.querySelector('[role]')!))
      .map((surface) => surface.ariaLabel ?? surface.querySelector('h1')!.textContent),
  );

/**
 * Opens what it stands on first, by recursion: the question about removing Maintenance needs
 * 'Maintenance', which needs 'Customize'. One that is already shown is left alone, so a pile that
 * names both parent and child opens each once.
 */
async function openOverlay(name: string): Promise<void> {
  if ((await shown()).includes(name)) return;
  const [open, from] = OVERLAYS[name]!;
  if (from) await openOverlay(from);
  await open();
  await expect.poll(shown).toContain(name);
}

async function closeAll(): Promise<void> {
  // The whole list is compared after each Escape, so closing two at once or one from the middle
  // fails as well. From ['Customize', 'Command menu'] it must go to ['Customize'] and then to [].
  for (let left = await shown(); left.length > 0; ) {
    left = left.slice(0, -1);
    await view.page.keyboard.press('Escape');
    await expect.poll(shown).toEqual(left);
  }
}

test('Escape closes exactly the topmost overlay, whichever lie beneath, and the turn runs on', async () => {
  hub.addRepository('octo/app');
  await view.inBackEnd(
    ({ settings }, token) => settings.setKey('github-access-token', token, { allowPlaintext: true }),
    TOKEN,
  );
  // The branch and the uncommitted change supply the 'feat/x', 'Commit' and 'New PR (feat/x →
  // main)' buttons that the table presses.
  const repository = createRepository({ a: '' });
  repository.git('checkout', '-b', 'feat/x');
  repository.write({ a: 'changed' });
  const { taskId, projectId } = await taskIn(repository.root);
  await view.call(github.assignRepoToProject, { projectId, owner: 'octo', repo: 'app' });
  const reply = hold();
  // The reply stops after 'Working' until reply.release(), which keeps the turn running through
  // all the piles.
  view.provider.script(['Working', reply, ' until the end']);
  await open(taskId);
  await view.page.locator('[data-chat-input]').fill('Go');
  await view.page.keyboard.press('Enter');
  await view.page.getByText('Working').first().waitFor();
  // Narrow enough for the right panel to be a drawer.
  await view.resize({ width: 800, height: 600 });

  // Each alone, and then all at once: there every two meet, in either order of opening.
  const names = Object.keys(OVERLAYS);
  // In the reversed pile a child is named before its parent; the parent is then opened on the way
  // and skipped when its own turn comes.
  for (const pile of [...names.map((name) => [name]), names, names.toReversed()]) {
    for (const name of pile) await openOverlay(name);
    await closeAll();
  }

  // The Customize view is a page and no dialog, so the application's shortcuts go on working there.
  await openOverlay('Customize');
  await view.page.keyboard.press('Control+k');
  await expect.poll(shown).toEqual(['Customize', 'Command menu']);
  await closeAll();
  // An Escape that got through to the chat would show up here as an interrupt or a cancel.
  expect([view.sent(turn.interrupt), view.sent(chat.cancel)]).toEqual([[], []]);
  reply.release();
  // The rest of the reply arrives, so the turn was still alive after all those presses.
  await view.page.getByText('Working until the end').first().waitFor();
});
