/*
 * Runs commands in a real page against a back end whose answers each test sets, and checks three
 * results: the boolean from `executeCommand`, the stores and the toasts. Each test arranges its
 * drafts, answers or refusals, opens the page and then presses keys or runs a command by id. State
 * is read back through `inPage` for what the window holds, and through `call` for what the back
 * end has stored.
 */
import { expect, test } from 'vitest';
import { artifact, conversation, files, type ProcessedFile, plan, workflows } from '#bridge';
import { useView } from '#tests/view';

const view = useView<typeof import('../stores.test-page')>({
  page: new URL('../stores.test-page.tsx', import.meta.url),
});

/**
 * The id crosses into the page and the command is looked up there. No source is given, so
 * `executeCommand` takes its default, 'menu', and `onShortcut` is passed over.
 */
const run = (id: string) => view.inPage(({ commandById, executeCommand }, id) => executeCommand(commandById(id)), id);
const toasts = () => view.inPage(({ toasts }) => toasts());
const selectedTask = () => view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId);

test('a shortcut closes the tool that it opened, and a menu leaves it open', async () => {
  const shown = () => view.inPage(({ useUiStore }) => useUiStore.getState().activeTool);
  await view.open();
  await view.page.keyboard.press('Control+Shift+G');
  expect(await shown()).toBe('review');
  await run('tool.review');
  expect(await shown()).toBe('review');
  await view.page.keyboard.press('Control+Shift+G');
  expect(await shown()).toBeNull();
});

test('a new task is created once, and takes over what was left on the new-task screen', async () => {
  await view.call(conversation.setDraft, null, { text: 'Half a thought' });
  await view.open();
  await view.inPage(({ useUiStore }) => useUiStore.getState().setPlanMode(true));
  // Holding the reply keeps the first run inside its `await`, so its id is still in `executing`
  // when the second run starts. That one returns false without a second call to the back end.
  const creation = view.holdNext(conversation.create);
  const first = run('task.new');
  await creation.arrived;
  expect(await run('task.new')).toBe(false);
  creation.release();
  expect(await first).toBe(true);

  const task = (await selectedTask())!;
  expect(await view.call(conversation.getDraft, task)).toMatchObject({ text: 'Half a thought' });
  expect(await view.call(plan.isModeActive, task)).toBe(true);
  // `move` does not wait for the write that clears its source, so the stored new-task draft may
  // become empty only after the command has finished.
  await expect.poll(async () => (await view.call(conversation.getDraft, null)).text).toBe('');
  expect(view.sent(conversation.create)).toHaveLength(1);
});

test('picked files go to the task that the picker was opened for', async () => {
  const file: ProcessedFile = {
    name: 'a.txt',
    kind: 'text',
    mimeType: 'text/plain',
    size: 1,
    content: 'a',
    previewText: 'a',
  };
  await view.open();
  await run('task.new');
  const owner = await selectedTask();
  // The selection changes while the picker is open. `executing` blocks only the same id, so
  // 'task.new' can run inside 'files.attach'.
  view.answer(files.openPicker, async () => {
    await run('task.new');
    return [file];
  });
  await run('files.attach');

  expect(await selectedTask()).not.toBe(owner);
  expect(await view.inPage(({ draftOf }, owner) => draftOf(owner), owner)).toMatchObject({
    attachments: [file],
    processing: 0,
  });
});

test('a command that cannot run, or fails, says why', async () => {
  view.refuseNext(files.openInVSCode, '');
  view.refuseNext(artifact.openExternal, '');
  await view.open();
  // One at a time, so that the toasts come in a fixed order. The first is stopped by
  // `unavailable`, the other two by a failure while running.
  for (const id of ['app.worktrees', 'files.editor', 'app.github']) expect(await run(id)).toBe(false);
  expect(await toasts()).toEqual(['Select a task first', 'Could not open VS Code', 'Could not open the project page']);
});

test('a workflow of the library is a command', async () => {
  view.answer(workflows.run, ({ name }) => ({ runId: 'r1', name }));
  view.refuseNext(workflows.run, 'Too many runs');
  await view.open();
  const start = () =>
    view.inPage(({ workflowCommands, executeCommand }) => {
      // The commands hold functions, so they are built and run inside the page, and only ids and
      // results come back. The space in the name becomes %20 in the id.
      const commands = workflowCommands([{ name: 'My audit', description: '', origin: 'user' }]);
      return Promise.all(commands.map(async (command) => [command.id, await executeCommand(command)]));
    });
  expect(await start()).toEqual([['workflow.user.My%20audit', false]]);
  expect(await start()).toEqual([['workflow.user.My%20audit', true]]);
  expect(await toasts()).toEqual(['Too many runs', 'Started My audit']);
});
