/*
 * Tests the frame as a whole in a page: the gate at start-up, what Escape closes or stops, a
 * reload in mid-answer, the sidebar, the right panel and the notices. The tests steer the back end
 * through `view`, which scripts the model, replaces, refuses or holds the answer to a request, and
 * pushes events. Results are read from the page, from the stores through `view.inPage`, or from
 * the requests that were sent. Order matters: an answer set before `open` reaches the first loads,
 * while one set later counts only for requests that follow.
 */
import { describe, expect, test } from 'vitest';
import {
  app,
  artifact,
  chat,
  clipboard,
  conversation,
  type DeepResearchOutcome,
  memory,
  model,
  notifications,
  persistence,
  plan,
  projects,
  research,
  settings,
  shortcuts,
  tools,
  tray,
  turn,
  update,
  windowControls,
} from '#bridge';
import { FRAME } from '#tests/program';
import { hold } from '#tests/view';
import { useFrameView } from './fixtures/frame-view';

const { view, open, rest, newTask, startTurn, askApproval, askQuestion, button, dialog, toasts } = useFrameView();

const text = (shown: string) => view.page.getByText(shown);
const layout = () => view.inPage(({ useUiStore }) => ({ ...useUiStore.getState() }));
const expandPanel = () => view.inPage(({ useUiStore }) => useUiStore.getState().setRightPanelCollapsed(false));

describe('the gate', () => {
  test('shows a failure, repeats every request, and keeps what was pushed meanwhile', async () => {
    // The refusal is spent on the first load, so the same request succeeds when Retry sends it
    // again.
    view.refuseNext(model.list, 'The catalogue is unreadable');
    await view.open();
    await view.page.getByRole('alert').getByText('The catalogue is unreadable').waitFor();
    // The request arrives while the gate still stands and no dialog host is mounted. It has to
    // wait in its store until the frame is drawn, which the wait for the dialog below proves.
    await askApproval('early');
    // Set before the click, because otherwise the second round could finish before "Loading..." is
    // seen.
    const held = view.holdNext(settings.get);
    await button('Retry').click();
    await text('Loading...').waitFor();
    const repeated = [settings.listProviderKeys, conversation.list, model.list, settings.get];
    // Two of each: one from opening the page and one from Retry. The requests that had succeeded
    // the first time are repeated as well.
    await expect.poll(() => repeated.map((request) => view.sent(request).length)).toEqual([2, 2, 2, 2]);
    held.release();
    await dialog('Allow this action?').waitFor();
    expect(await toasts()).toEqual([]);
  });

  // The cases separate the two sources of the decision. In the first the list of keys arrives and
  // no key is wanted although `hasApiKey` says false; in the other two the list is refused, so
  // `hasApiKey` alone decides.
  test.each([
    { why: 'the active model needs none', listed: true, hasKey: false, asks: false },
    { why: 'the list fails and the single key is stored', listed: false, hasKey: true, asks: false },
    { why: 'none is known', listed: false, hasKey: false, asks: true },
  ])('asks for a key ($asks) when $why', async ({ listed, hasKey, asks }) => {
    if (!listed) view.refuseNext(settings.listProviderKeys, 'No list');
    view.answer(settings.hasApiKey, () => hasKey);
    await open();
    expect(await dialog('Welcome to the Oskavel Harness').isVisible()).toBe(asks);
    if (!asks) return;
    // Replaces the store's action with one that writes its argument into the document title, so
    // the test can read which settings page was asked for without opening the settings.
    await view.inPage(({ useUiStore }) =>
      useUiStore.setState({ openSettings: (page) => (document.title = `${page}`) }),
    );
    await button('Set up a local model').click();
    await dialog('Welcome to the Oskavel Harness').waitFor({ state: 'detached' });
    expect(await view.page.title()).toBe('models');
  });
});

describe('Escape', () => {
  // `name` is the accessible name by which `shown` finds the overlay. `open` has to resolve while
  // the overlay still stands, which is why the confirmation drops its promise with `void`:
  // awaiting it would wait for the user's answer. Approval and question take a fresh id each time,
  // since a call that was already decided is not asked about again.
  type Overlay = { name: string; open(): Promise<unknown> };
  const overlays = {
    menu: { name: 'Project actions', open: () => button('Project actions: Ledger').first().click() },
    newProject: { name: 'New project', open: () => button('New project').click() },
    projectHome: {
      name: 'Project not found.',
      open: () => view.inPage(({ useUiStore }) => useUiStore.getState().openProjectView('gone')),
    },
    drawer: {
      name: 'Workspace panel',
      open: () => view.resize({ width: 900, height: 700 }).then(expandPanel),
    },
    confirmation: { name: 'Sure?', open: () => view.inPage(({ confirmAction }) => void confirmAction('Sure?')) },
    approval: { name: 'Allow this action?', open: () => askApproval(crypto.randomUUID()) },
    question: { name: 'Question from agent', open: () => askQuestion(crypto.randomUUID()) },
  } satisfies Record<string, Overlay>;
  const { menu, newProject, projectHome, drawer, confirmation, approval, question } = overlays;
  // Hidden dialogs are included so that `detached` means a dialog is really gone, and not just
  // kept from the accessibility tree by something above it.
  const shown = ({ name }: Overlay) =>
    view.page.getByRole('dialog', { name, includeHidden: true }).or(view.page.getByRole('menu', { name }));

  // The script stalls after its first word, so the turn cannot end by itself. Waiting for
  // `isStreaming` matters: an Escape pressed earlier would find no turn to stop, and the tests
  // that expect no interrupt would prove nothing.
  async function openDuringTurn(): Promise<void> {
    const task = await newTask();
    view.provider.script(['Working', { stall: true }]);
    await open(task);
    await startTurn(task);
    await expect.poll(() => view.inPage(({ useChatStore }) => useChatStore.getState().isStreaming)).toBe(true);
  }

  test('closes exactly the topmost overlay, and the turn runs on', async () => {
    await view.call(projects.create, { name: 'Ledger' });
    await openDuringTurn();
    // The lowest first.
    const piles: Overlay[][] = [
      [menu],
      [newProject, approval],
      [projectHome, confirmation, question],
      [approval, question],
      [drawer, confirmation],
    ];
    // Each pile is opened from the bottom up and closed from the top down. With `[projectHome,
    // confirmation, question]` the first Escape must take the question, the second the
    // confirmation and the third the project view.
    for (const pile of piles) {
      for (const overlay of pile) {
        await overlay.open();
        await shown(overlay).waitFor();
      }
      for (const top of pile.toReversed()) {
        // Approvals and questions ignore keys that follow too closely on earlier input, so an
        // Escape without this pause could be dropped.
        if (top === approval || top === question) await rest();
        // Checked before every Escape: had the previous one closed two layers, this one would
        // already be missing.
        expect(await shown(top).count(), top.name).toBe(1);
        await view.page.keyboard.press('Escape');
        await shown(top).waitFor({ state: 'detached' });
      }
    }
    // The approval occurs in two piles, and each Escape on it sends one decision. No interrupt was
    // sent, so no Escape went through to the turn beneath.
    expect(view.sent(tools.respondToApproval)).toHaveLength(2);
    expect(view.sent(turn.interrupt)).toEqual([]);
  });

  test('still stops the turn after any view was opened and left', async () => {
    await openDuringTurn();
    const flags = [
      ...(['settingsOpen', 'customizeOpen', 'memoryOpen', 'worktreeModalOpen'] as const),
      ...(['quickOpenVisible', 'workflowPaletteVisible'] as const),
    ];
    for (const flag of flags) {
      await view.inPage(({ useUiStore }, flag) => useUiStore.setState({ [flag]: true }), flag);
      // A view may need more than one Escape, hence the loop. The key is pressed only while some
      // layer is drawn, because with none it would reach the frame and stop the turn.
      await expect
        .poll(async () => {
          if (await view.page.locator('[data-layer]').count()) await view.page.keyboard.press('Escape');
          return (await layout())[flag];
        })
        .toBe(false);
    }
    expect(view.sent(turn.interrupt)).toEqual([]);
    // With everything closed the same key must reach the turn. A view that left a layer behind
    // would swallow it here.
    await view.page.keyboard.press('Escape');
    await expect.poll(() => view.sent(turn.interrupt)).toHaveLength(1);
  });

  test('in the composer stops the turn once, and not when it has just denied a request', async () => {
    await openDuringTurn();
    const { keyboard } = view.page;
    const composer = view.page.getByLabel('Message Oskavel');
    await composer.fill('and then');
    await approval.open();
    await shown(approval).waitFor();
    await rest();
    // A second `down` without an `up` between them arrives as a repeat of the held key. The first
    // denies the request and the focus goes back to the composer, where the repeat must not count
    // as a new Escape and stop the turn.
    await keyboard.down('Escape');
    await shown(approval).waitFor({ state: 'detached' });
    // The key is still held.
    await keyboard.down('Escape');
    await keyboard.up('Escape');
    // Typed without clicking anywhere, so the text lands after "and then" only if the composer has
    // its focus and its draft back.
    await keyboard.type(' 1');
    expect([await composer.inputValue(), view.sent(turn.interrupt)]).toEqual(['and then 1', []]);

    await keyboard.press('Escape');
    await expect.poll(() => view.inPage(({ useChatStore }) => useChatStore.getState().isStreaming)).toBe(false);
    expect([await composer.inputValue(), view.sent(turn.interrupt).length]).toEqual(['and then 1', 1]);
  });

  test('stops the turn from the bare frame and not from a field, and then clears the search', async () => {
    await openDuringTurn();
    const { keyboard } = view.page;
    const search = view.page.getByLabel('Search tasks', { exact: true });
    // Neither key may act on the frame while the focus is in the search field: Escape leaves the
    // turn running, and Control+b leaves the sidebar open.
    await search.press('Escape');
    await keyboard.press('Control+b');
    await search.fill('log');
    await search.blur();
    expect([view.sent(turn.interrupt), (await layout()).sidebarCollapsed]).toEqual([[], false]);

    // One Escape does one thing. With a turn running it stops the turn and leaves "log" in the
    // search; only the next one, with no turn left, clears the field.
    await keyboard.press('Escape');
    await expect.poll(() => view.inPage(({ useChatStore }) => useChatStore.getState().isStreaming)).toBe(false);
    expect([view.sent(turn.interrupt).length, await search.inputValue(), await toasts()]).toEqual([1, 'log', []]);
    await keyboard.press('Escape');
    await expect.poll(() => search.inputValue()).toBe('');
    await keyboard.press('Control+b');
    await search.waitFor({ state: 'detached' });
  });
});

test('a page that is loaded in mid-answer shows the answer from its beginning', async () => {
  // The hold sits inside the script, so the model pauses after "two " until it is released.
  const [task, reloaded] = [await newTask(), hold()];
  view.provider.script(['One ', 'two ', reloaded, 'three']);
  await open(task);
  await startTurn(task);
  await text('One two').waitFor();
  // Opening again loads the page anew. "One " and "two " were sent to the page before, so they
  // must come from the back end's record, and "three" must then be added to them rather than start
  // a new text.
  await open(task);
  await text('One two').waitFor();
  reloaded.release();
  await text('One two three').waitFor();
});

test('the tray, the copy shortcut and a new memory reach their stores', async () => {
  view.provider.script('The answer');
  // Answered here so that the test leaves the machine's clipboard alone.
  view.answer(clipboard.writeText, () => null);
  await open();
  await view.push(shortcuts.onCopyLastAssistant, undefined);
  await view.push(tray.onNewConversation, undefined);
  const openTask = () => view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId);
  await expect.poll(openTask).not.toBeNull();
  await startTurn((await openTask())!);
  // The shortcut copies the last assistant message, so it may be pressed only once the store holds
  // one.
  await expect
    .poll(() => view.inPage(({ useChatStore }) => useChatStore.getState().messages.at(-1)?.role))
    .toBe('assistant');
  await view.push(shortcuts.onCopyLastAssistant, undefined);
  // The newest toast comes first: the second is from the shortcut pressed before there was any
  // answer.
  await expect.poll(toasts).toEqual(['Last assistant message copied.', 'No assistant message to copy.']);
  expect(view.sent(clipboard.writeText)).toEqual([['The answer']]);

  // The inner call stores the memory and returns it; its result is then pushed as the event that
  // tells the page.
  await view.push(memory.onAdded, await view.call(memory.add, 'Prefers tabs'));
  const memories = () => view.inPage(({ useMemoryStore }) => useMemoryStore.getState().memories);
  await expect.poll(memories).toMatchObject([{ content: 'Prefers tabs' }]);
});

test('the sidebar is resized by mouse and keys, and keeps its width', async () => {
  await open();
  const handle = view.page.getByRole('separator', { name: 'Resize sidebar' });
  const width = async () => (await view.page.getByLabel('Task sidebar').boundingBox())!.width;
  const [before, { x }] = [await width(), (await handle.boundingBox())!];
  const { mouse } = view.page;
  // The drag runs from x + 2 to x + 62, which adds 60 pixels. The move after the button is
  // released must add nothing, and ArrowLeft takes 20 away, which leaves the 40 expected below.
  await mouse.move(x + 2, 300);
  await mouse.down();
  await mouse.move(x + 62, 300);
  await mouse.up();
  await mouse.move(x + 200, 300);
  await handle.press('ArrowLeft');
  // A fresh load, so the width has to come from what was stored.
  await open();
  expect(await width()).toBe(before + 40);
  await handle.dblclick();
  await expect.poll(width).toBe(before);
});

describe('the right panel', () => {
  test('follows the task, opens for its plan, and drops an artifact of the task that was left', async () => {
    const [first, second] = [await newTask(), await newTask()];
    await view.call(plan.enterMode, second);
    await open(first);
    await button('Expand artifacts panel').waitFor();
    // Holds the first task's artifact on its way. Waiting for `arrived` makes sure the request has
    // left before the task is switched; otherwise it might be made for the second task.
    const rendering = view.holdNext(artifact.render);
    await view.page.evaluate(() => void window.__openArtifact?.('html', '<p>Late</p>'));
    await rendering.arrived;

    // Lays a project view over the frame, so that the link also has to clear `projectViewId` to
    // bring the task into sight.
    await view.inPage(({ useUiStore }) => useUiStore.getState().openProjectView('gone'));
    await view.push(notifications.onClicked, { title: '', body: '', deepLink: `oskavel://conversation/${second}` });
    await expect
      .poll(layout)
      .toMatchObject({ activeRightPanelConvId: second, activeTool: 'plan', projectViewId: null });
    await view.page.getByRole('separator', { name: 'Workspace width' }).waitFor();

    // The late answer is let through before the second artifact is opened, so a tab wrongly kept
    // for it would stand in the list beside "markdown artifact".
    rendering.release();
    await view.page.evaluate(() => window.__openArtifact?.('markdown', '# In time'));
    const tabs = await view.inPage(({ useUiStore, currentWorkspace }) => currentWorkspace(useUiStore.getState()).tabs);
    expect(tabs.filter(({ kind }) => kind === 'artifact')).toMatchObject([{ title: 'markdown artifact' }]);
    await view.call(artifact.hide);
  });

  test('as a drawer leaves a shown artifact on top and alive, which an approval does not', async () => {
    await view.resize({ width: 900, height: 700 });
    await open();
    await expandPanel();
    await dialog('Workspace panel').waitFor();
    await view.call(artifact.render, 'html', '<p>Shown</p>', { preview: true });
    await view.call(artifact.resize, { x: 600, y: 100, width: 250, height: 500 });
    // The artifact is drawn outside the page's body. It spans 600 to 850 across and 100 to 600
    // down, so the point (800, 580) lies inside it, and finding an element there that is not in
    // the body means the artifact is on top.
    const onTop = () => view.page.evaluate(() => !document.body.contains(document.elementFromPoint(800, 580)));
    await expect.poll(onTop).toBe(true);
    await askApproval('over');
    expect(await onTop()).toBe(false);
    // The artifact is still in the document but inert, so it can take neither focus nor clicks
    // while the approval is open.
    expect(await view.page.locator('html > [data-keyboard-scope][inert]').count()).toBeGreaterThan(0);
    await view.call(artifact.hide);
  });
});

describe('notices', () => {
  test('a background event shows once, and as a toast only when its task is not open', async () => {
    const task = await newTask();
    await open(task);
    // The blank title and empty message force the fallback wording that the toast is compared
    // with.
    const event = { kind: 'agent:run:notify', title: ' ', message: '', createdAt: 1 };
    // The same id is sent twice for the open task and must leave one notice and no toast. The
    // event for the other task leaves a notice and the only toast.
    for (const [id, conversationId] of [
      ['here', task],
      ['here', task],
      ['there', 'other'],
    ] as const) {
      await view.push(chat.onAsyncEvent, { ...event, id, conversationId });
    }
    const notices = await view.inPage(({ useInlineNoticesStore }) => useInlineNoticesStore.getState().byConv);
    expect(notices).toMatchObject({ [task]: [{ id: 'here' }], other: [{ id: 'there' }] });
    expect(await toasts()).toEqual(['Background update: Ready for the next turn']);
  });

  test('cancelled research does not turn into failed research', async () => {
    await open();
    const run = { runId: 'run', conversationId: 'task' };
    const stored = () =>
      view.inPage(({ useResearchRunsStore }) => useResearchRunsStore.getState().byConversation.task!.snapshot);
    await view.push(research.onCompleted, run as DeepResearchOutcome);
    // Marks the stored run as cancelled. The failure that follows bears the same `runId` and must
    // not overwrite that stage, while a failure of the run "next" replaces the snapshot.
    await view.push(research.onProgress, { ...(await stored()), stage: 'cancelled' });
    await view.push(research.onFailed, { ...run, error: 'Cancelled' });
    expect(await stored()).toMatchObject({ stage: 'cancelled' });
    await view.push(research.onFailed, { ...run, runId: 'next', error: 'Offline' });
    expect(await stored()).toMatchObject({ stage: 'failed', error: 'Offline' });
  });

  test('an update offers its restart only once it is downloaded', async () => {
    await open();
    await view.push(update.onAvailable, { version: '2.0.0', releaseDate: null, releaseNotes: null });
    const banner = view.page.getByRole('status').filter({ hasText: 'Update available' });
    expect(await banner.innerText()).toBe('Update available (v2.0.0) - downloading…');
    await banner.getByRole('button', { name: 'Dismiss' }).click();
    await banner.waitFor({ state: 'detached' });
    view.answer(update.restart, () => null);
    // This event names no version, so "v2.0.0" has to be remembered from the first one. The banner
    // also comes back although it was dismissed while downloading.
    await view.push(update.onDownloaded, { version: null });
    await text('Update available (v2.0.0) - restart to install.').waitFor();
    await button('Restart').click();
    await expect.poll(() => view.sent(update.restart)).toHaveLength(1);
  });

  test('failed checks can be repeated, and a damaged database can be used read-only', async () => {
    const status = await view.call(persistence.getStatus);
    const lastIntegrity = { ok: false, result: 'Page 7 is torn', ranAt: 1, durationMs: 1 };
    view.answer(persistence.getStatus, () => ({ ...status, lastIntegrity }));
    view.answer(persistence.setReadOnlyMode, () => ({ readOnlyMode: true }));
    view.answer(settings.isEncryptionAvailable, () => false);
    // Lies over the standing answer for one request: the check at start-up fails, and the retry
    // gets the plain `false`. The old error must then give way to the notice that storage is
    // unavailable.
    view.refuseNext(settings.isEncryptionAvailable, 'The keyring is locked');
    await open();
    await button('Retry secret storage check').click();
    await text('OS-level secret storage is unavailable').waitFor();
    expect(await text('The keyring is locked').count()).toBe(0);

    // The refused switch must leave the banner and its button in place, since the second click
    // needs them. The damage notice goes only after the mode was really set.
    view.refuseNext(persistence.setReadOnlyMode, 'A write is under way');
    await button('Continue read-only').click();
    await text('A write is under way').waitFor();
    await button('Continue read-only').click();
    await text('Page 7 is torn').waitFor({ state: 'detached' });
    expect(view.sent(persistence.setReadOnlyMode)).toEqual([[true], [true]]);
  });

  test('damage that is found late shows, and a restore ends with a reload', async () => {
    await open();
    const status = await view.call(persistence.getStatus);
    // Set after the page has opened with the ordinary status, so the damage can show only if the
    // pushed error makes the page ask again.
    view.answer(persistence.getStatus, () => ({
      ...status,
      lastIntegrity: { ok: false, result: 'one\ntwo\nthree', ranAt: 1, durationMs: 1 },
      latestBackup: { path: 'backups/monday.db', name: 'monday.db', mtime: 1, bytes: 1 },
    }));
    view.answer(persistence.restoreFromBackup, () => ({ movedTo: '', restoredFrom: '', restoredAt: 1 }));
    view.answer(windowControls.reload, () => null);
    await view.push(app.onError, { message: 'The database is damaged' });
    // Of the three lines in `result` the first two are joined and the third is cut to an ellipsis.
    await view.page.locator(FRAME).getByText('one • two • …').waitFor();

    // A refused restore must not reload the page, as that would wipe the error before it could be
    // read. Only the second, successful one sends the reload.
    view.refuseNext(persistence.restoreFromBackup, 'The backup is damaged too');
    await button('Restore from backup').click();
    await text('The backup is damaged too').waitFor();
    expect(view.sent(windowControls.reload)).toEqual([]);
    await button('Restore from backup').click();
    await text('Restore complete.').waitFor();
    await expect.poll(() => view.sent(windowControls.reload)).toHaveLength(1);
  });
});
