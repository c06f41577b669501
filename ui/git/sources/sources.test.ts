/*
 * Runs the sources and the GitHub store in a page while the test decides how the bridge calls end.
 * `view.answer` fixes a reply, `view.refuseNext` makes a call fail, and `view.push` delivers an
 * event. Each must be set up before the step that depends on it. Results are read from the
 * buttons, the stores and the toast history.
 */
import { expect, test } from 'vitest';
import { conversation, type GitHubConnectionStatus, github, projects, type RepoLink } from '#bridge';
import { useView } from '#tests/view';

const view = useView<typeof import('./sources.test-page')>({
  page: new URL('./sources.test-page.tsx', import.meta.url),
});

const toasts = () => view.inPage(({ useToastStore }) => useToastStore.getState().history.map(({ message }) => message));

test('a linked repository leaves the sources only once it has been unlinked', async () => {
  const { id: projectId } = await view.call(projects.create, { name: 'Ledger' });
  const task = await view.call(conversation.create, 'm', { projectId });
  const link = { projectId, fullName: 'ada/ledger', defaultBranch: 'main', localPath: '/ledger' } as RepoLink;
  view.answer(github.getProjectRepo, () => link);
  await view.open();
  await view.inPage(async ({ useChatStore }, id) => {
    await useChatStore.getState().loadConversations();
    await useChatStore.getState().selectConversation(id);
  }, task.id);

  const item = view.page.getByRole('button', { name: 'ada/ledger main · cloned' });
  // The refusal holds for one call. The first click therefore fails and must leave the button in
  // place, and the second click on that same button removes it.
  view.refuseNext(github.unlinkRepo, 'The disk is full');
  await item.click();
  // Polled, because the click resolves before the refused call has been turned into a toast.
  await expect.poll(toasts).toEqual(['Unlink failed: The disk is full']);
  await item.click();
  await item.waitFor({ state: 'detached' });
});

test('repositories need a connection, and a rejected token ends it without turning an open settings page', async () => {
  const refresh = () =>
    view.inPage(async ({ useGitHubStore }) => {
      await useGitHubStore.getState().refreshStatus();
      await useGitHubStore.getState().refreshRepos();
      return useGitHubStore.getState().reposError;
    });
  const settingsPage = () => view.inPage(({ useUiStore }) => useUiStore.getState().settingsInitialTab);
  await view.open();
  view.refuseNext(github.status, 'The keyring is locked');
  // The status call failed, so the store counts as not connected and reports that instead of the
  // keyring message.
  expect(await refresh()).toBe('Not connected to GitHub');
  view.answer(github.status, () => ({ connected: true, login: 'ada' }) as GitHubConnectionStatus);
  view.refuseNext(github.repositories, 'Rate limit');
  expect(await refresh()).toBe('Rate limit');
  // One request after two refreshes: the first, without a connection, never asked for
  // repositories.
  expect(view.sent(github.repositories)).toEqual([[{ perPage: 100 }]]);

  await view.push(github.onTokenRejected, undefined);
  const status = await view.inPage(({ useGitHubStore }) => useGitHubStore.getState().status);
  // The login outlives the rejection; only the connection ends and a reason is added.
  expect(status).toEqual({ connected: false, login: 'ada', reason: 'Token rejected — reconnect from Settings' });
  expect(await toasts()).toEqual(['GitHub rejected the token. Open Settings → GitHub to reconnect.']);
  expect(await settingsPage()).toBe('github');

  // The first rejection chose the "github" tab. With the settings now open on "general", a second
  // one must leave the tab alone.
  await view.inPage(({ useUiStore }) => useUiStore.getState().openSettings('general'));
  await view.push(github.onTokenRejected, undefined);
  expect(await settingsPage()).toBe('general');
});
