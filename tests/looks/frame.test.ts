/*
 * Brings the window around the conversation into its states, from a failed start to open
 * decisions, and hands each to `look`. Tasks and projects are real rows that `seedTasks` writes
 * once and later tests share, so the empty window has to come first. Passing states, such as
 * running agents, approvals and errors, come from replaced answers and pushed events instead.
 * Where a test loops over two sizes, the page is not loaded again in between, so the first pass
 * must leave it as the second expects it.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, test } from 'vitest';
import {
  app,
  askUser,
  conversation,
  hooks,
  loops,
  model,
  persistence,
  projects,
  settings,
  tasks,
  tools,
  update,
} from '#bridge';
import { NARROW, useLooks, WIDE } from '#tests/looks';
import { agentRun, taskNode, wakeup } from '../../ui/frame/activity/fixtures/records';

const { view, look } = useLooks();

/**
 * 198 characters without a space, to show how long names wrap or get cut off.
 */
const ENDLESS = 'delivery-attempts-'.repeat(11);
/**
 * The order matters: the place of a title decides its project, its age and whether it is pinned.
 */
const TASKS = [
  ...['Retry failed webhook deliveries', 'Audit currency rounding', 'Move invoice exports to a background job'],
  ...['Fix the flaky checkout test', 'Lazy-load product images', ENDLESS, 'Compare job queue designs'],
];

/**
 * Playwright ignores `exact` for a regular expression, so those match any part of the name.
 */
const button = (name: string | RegExp) => view.page.getByRole('button', { name, exact: true });
const press = (key: string) => view.page.keyboard.press(key);

// Vitest would run a function returned from this hook as its cleanup; `void` makes sure that
// nothing is returned.
beforeEach(() => void view.answer(settings.isEncryptionAvailable, () => true));

async function open(taskId?: string): Promise<void> {
  await view.open();
  await view.page.getByRole('textbox', { name: 'Message Oskavel' }).waitFor();
  // Selects the task through the interface's own store, which needs no visible row in the sidebar.
  // The wait above makes sure that the interface is up by then.
  if (taskId) await view.inPage(({ useChatStore }, id) => useChatStore.getState().selectConversation(id), taskId);
}

/** Three projects with two tasks each, and some without. The id of a task is its title. */
async function seedTasks(): Promise<void> {
  // The tests share one back end. A second seeding would fail at `mkdirSync`, where the folders
  // already exist, and would repeat the ids of the conversations.
  if ((await view.call(projects.list)).length > 0) return;
  const projectIds = [];
  for (const name of ['ledger-api', 'storefront', ENDLESS.slice(0, 120)]) {
    const path = join(view.workspace, name);
    mkdirSync(path);
    const { id } = await view.call(projects.create, { name, path, description: ENDLESS });
    projectIds.push(id);
  }
  await view.call(projects.setPinned, projectIds[0]!, true);
  await view.inBackEnd(
    ({ db, conversations }, { titles, projectIds }) => {
      const add = db.getDb().prepare(
        `INSERT INTO conversations (id, title, model, created_at, updated_at, project_id, pinned_at)
         VALUES (@id, @id, 'm', 1, 1, @projectId, @pinnedAt)`,
      );
      const date = db.getDb().prepare('UPDATE conversations SET updated_at = @time WHERE id = @id');
      titles.forEach((id, place) => {
        // The age grows with the fourth power of the place, in minutes: 0, 1, 16 and 81 for the
        // first four, about a week at place 10 and over three years at place 36. A few tasks thus
        // cover every range of dates.
        const time = Date.now() - place ** 4 * 60_000;
        // Halving the place gives two tasks to each project: 0 and 1 to the first, 4 and 5 to the
        // third. From place 6 on there is no project left, which gives null. Place 2 alone is
        // pinned.
        add.run({ id, projectId: projectIds[place >> 1] ?? null, pinnedAt: place === 2 ? time : null });
        conversations.saveMessage({
          id,
          conversationId: id,
          role: 'user',
          content: `Look at the deliveries of ${id}.`,
        });
        // Comes after the message, so that this time stands whatever saving a message does to the
        // row.
        date.run({ id, time });
      });
    },
    { titles: [...TASKS, ...Array.from({ length: 30 }, (_, place) => `Chore ${place}`)], projectIds },
  );
}

test('the start, the empty window and its notices', async () => {
  // Only the next request is refused, so Retry gets the real answer.
  view.refuseNext(model.list, 'The catalogue is unreadable');
  // Not the helper `open`, which waits for the message box; here that box is awaited only after
  // Retry.
  await view.open();
  await button('Retry').waitFor();
  await look('frame-start-failed');
  await button('Retry').click();
  await view.page.getByRole('textbox', { name: 'Message Oskavel' }).waitFor();
  await look('frame-welcome');

  // Starts from the real status, so that only the integrity result and the backup are invented.
  const status = await view.call(persistence.getStatus);
  view.answer(persistence.getStatus, () => ({
    ...status,
    lastIntegrity: { ok: false, result: 'Page 7 is torn\nPage 8 too\nPage 9 too', ranAt: 1, durationMs: 1 },
    latestBackup: { path: 'backups/monday.db', name: 'monday.db', mtime: 1, bytes: 1 },
  }));
  // Replaces the answer that the hook has given, before the page is loaded again.
  view.answer(settings.isEncryptionAvailable, () => false);
  await open();
  await view.push(update.onDownloaded, { version: '2.0.0' });
  await view.push(app.onError, { message: 'The database is damaged' });
  await view.inPage(({ toast }, endless) => {
    toast.success('Saved to memory');
    toast.info('Mode: Auto-review');
    toast.warning(`${endless}: file is too large`);
    toast.error('Could not save settings. Unsaved changes were reverted.');
  }, ENDLESS);
  await look('frame-notices');
});

test('the title bar and the sidebar', async () => {
  await seedTasks();
  await open(TASKS[0]);
  await view.page.getByText('Chore 9').waitFor({ state: 'attached' });
  await look('frame-sidebar');
  await button('File').click();
  await look('frame-menu');
  await press('Escape');
  await button(/^Project actions/)
    .first()
    .click();
  await look('frame-project-menu', [WIDE]);
  await press('Escape');

  // Each pass undoes what it opens: it cancels the renaming, presses Task details a second time,
  // clears the search and goes back to Recent. A step without its counterpart would change the
  // second pass.
  for (const size of [WIDE, NARROW]) {
    await view.resize(size);
    // The narrow window needs this shortcut before the buttons of the sidebar can be used.
    if (size === NARROW) await press('Control+b');
    await button('Task details').click();
    await view.page.getByTitle(TASKS[1]!, { exact: true }).click({ button: 'right' });
    await look('frame-task-menu', [size]);
    await view.page.getByRole('menuitem', { name: 'Rename' }).click();
    await look('frame-rename', [size]);
    await button('Cancel').click();
    await button('Task details').click();
    await view.page.getByLabel('Search tasks', { exact: true }).fill('deliveries');
    // The count shows that the search has answered. The word is in every seeded message, though in
    // only one title.
    await view.page.getByText(/\d match/).waitFor();
    await look('frame-search', [size]);
    await button('Clear search').click();
    await button('Pinned').click();
    await look('frame-pinned', [size]);
    await button('Recent').click();
  }
});

test('what needs attention and what is under way', async () => {
  await seedTasks();
  const [first, second] = (await view.call(conversation.list)).map(({ id }) => id) as [string, string];
  // Covers a run that started 65 seconds ago and so shows more than a minute, a failed one, and a
  // finished one of another task.
  view.answer(tasks.list, () => [
    agentRun('Search the deliveries', { status: 'running', startedAt: Date.now() - 65_000, finishedAt: null }),
    agentRun(ENDLESS, { status: 'error', error: 'The model answered nothing', parentConvId: first }),
    agentRun('Read the schema', { parentConvId: second }),
  ]);
  view.answer(loops.list, () => [
    wakeup('Check the deploy', {
      status: 'pending',
      createdAt: Date.now(),
      fireAt: Date.now() + 60_000,
      firedAt: null,
    }),
    wakeup('Nightly', { status: 'error', error: 'No model' }),
  ]);
  // The second task hangs below the first through `parentId`, which takes the prefix
  // `conversation:` before the id; the third stands alone.
  view.answer(tasks.graph, () => ({
    nodes: [
      taskNode(first, { title: first }),
      taskNode(second, {
        title: second,
        parentId: `conversation:${first}`,
        metadata: { entityId: second, unreadCount: 2 },
      }),
      taskNode(ENDLESS, { title: ENDLESS, status: 'completed' }),
    ],
    edges: [],
    nextCursor: null,
    total: 3,
  }));
  // One source fails while the others answer, which shows the error next to filled sections.
  view.answer(hooks.list, () => Promise.reject(new Error('The hooks are locked')));
  await open(first);
  for (const size of [WIDE, NARROW]) {
    await view.resize(size);
    if (size === NARROW) await press('Control+b');
    await button(/^Needs attention/).click();
    await look('frame-attention', [size]);
    await button(/^Needs attention/).click();
    // Pressed in the wide pass only: the panel is still open when the window gets narrow, and a
    // second press would close it.
    if (size === WIDE) await button(/^Activity/).click();
    await look('frame-activity', [size]);
    await button('Preview permanent deletion').scrollIntoViewIfNeeded();
    await look('frame-task-control', [size]);
  }
});

test('projects', async () => {
  await seedTasks();
  await open();
  await button('New project').click();
  // A seeded project already has this name.
  await view.page.getByLabel('Project name').fill('ledger-api');
  await press('Enter');
  await look('frame-new-project');
  await press('Escape');
  const known = await view.call(projects.list);
  // A prefix is enough, and for the endless name it spares repeating the cut to 120 characters.
  const idOf = (name: string) => known.find((project) => project.name.startsWith(name))!.id;
  for (const [name, id] of [
    ['project', idOf('ledger')],
    ['project-long', idOf('delivery')],
    ['project-gone', 'gone'],
  ] as const) {
    await view.inPage(({ useUiStore }, id) => useUiStore.getState().openProjectView(id), id);
    await look(`frame-${name}`);
    await press('Escape');
  }
});

test('the terminal dock', async () => {
  await seedTasks();
  await open(TASKS[0]);
  await press('Control+j');
  await view.page.getByRole('status').getByText('Running').waitFor();
  await look('frame-terminal');
});

test('decisions', async () => {
  await seedTasks();
  await open(TASKS[0]);
  const call = {
    toolId: 'shell_command',
    name: 'shell_command',
    serverId: 'internal',
    providerKind: 'native',
  } as const;
  // The title serves as conversation id, because the seeded tasks use their titles as ids.
  await view.push(tools.onApprovalRequired, {
    ...{ callId: 'a', ...call, risks: ['write', 'destructive', 'secret', 'network'], conversationId: TASKS[0] },
    args: { command: `rm -rf .cache/${ENDLESS}`, cwd: '~/code/ledger-api' },
  });
  await view.page.getByRole('dialog', { name: 'Allow this action?' }).waitFor();
  await look('frame-approval');
  // Takes the approval away, so that it does not stand in front of the question.
  await view.push(tools.onApprovalResolved, { callId: 'a' });

  const question = {
    ...{
      requestId: 'q',
      question: 'Which store should keep the failed deliveries?',
      header: 'Storage',
      multiSelect: true,
    },
    options: [
      {
        label: 'A table',
        preview: '## A table\n\n```sql\nCREATE TABLE deliveries (id TEXT)\n```\n\nOne row a delivery.',
      },
      { label: 'A queue', description: 'The messages wait in a queue.' },
      { label: ENDLESS },
    ],
    ...{ askedAt: Date.now(), timeoutMs: 300_000 },
  };
  // The list and the event must agree: the page can learn of an open question from either.
  view.answer(askUser.list, () => [question]);
  await view.push(askUser.onAwaiting, question);
  await view.page.getByRole('dialog', { name: 'Question from agent' }).waitFor();
  await look('frame-question');
  await view.push(askUser.onAwaiting, question);
  view.answer(askUser.list, () => []);
  await view.page.getByRole('dialog', { name: 'Question from agent' }).waitFor({ state: 'detached' });
  // `inPage` waits for a returned promise, and this one stays open until somebody answers the
  // dialog. `void` lets the call return while the dialog is showing.
  await view.inPage(({ confirmAction }, endless) => void confirmAction(`Delete "${endless}"?`), ENDLESS);
  await look('frame-confirm');
});
