/*
 * Takes the tools of the side panel, the command palettes and the workflow editor through their
 * empty, filled and failed states and hands each to `look`. Data arrives in three ways: real calls
 * through `view.call`, replies scripted for the model provider, and answers that `view.answer`
 * puts in place of the back end's own. The tests share one view and one small web site, both
 * started when the module loads. Within a test the empty states come first, because the calls that
 * fill the panel are not undone afterwards.
 */
import { afterAll, beforeEach, expect, test } from 'vitest';
import {
  type AgentIdentity,
  afterAction,
  agents,
  automations,
  browser,
  chat,
  files,
  harnessRecs,
  type Loop,
  type LoopBacklogItem,
  loops,
  mcp,
  plan,
  settings,
  tasks,
} from '#bridge';
import { BOTH, lookThrough, NARROW, WIDE } from '#tests/looks';
import { startSite } from '#tests/site';
import { hold } from '#tests/view';
import { agentRun, wakeup } from '../../ui/frame/activity/fixtures/records';
import { usePanelView } from '../../ui/panels/fixtures/panel-view';

const { view, open, show, newTask, panel, button, writeFiles } = usePanelView({
  env: { OSKAVEL_NO_SANDBOX: '1' },
});
const look = lookThrough(view);
// The arrow returns nothing because of `void`; Vitest would take a returned function for a
// clean-up and run it after the test.
beforeEach(() => void view.answer(settings.isEncryptionAvailable, () => true));

/**
 * A run of 198 characters without a space, used wherever a label, path or message could overflow
 * its place.
 */
const ENDLESS = 'delivery-attempts-'.repeat(11);
const press = (key: string) => view.page.keyboard.press(key);

test('files and the tabs of the panel', async () => {
  // The source repeats four lines twenty times and so has 80 lines, every fourth of them very
  // long. `large.log` holds 2,000,001 one-byte characters, enough to be refused as too large
  // further down.
  writeFiles({
    'src/retry.ts':
      `export function backoff(attempt: number) {\n  return 500 * 2 ** attempt;\n}\n// ${ENDLESS}\n`.repeat(20),
    [`src/${ENDLESS}.ts`]: '',
    ...Object.fromEntries(Array.from({ length: 40 }, (_, n) => [`src/deeper/still/${n}-delivery.ts`, ''])),
    'README.md': '# ledger-api',
    'large.log': 'x'.repeat(2_000_001),
  });
  await open(await newTask());
  await view.inPage(({ useUiStore }) => useUiStore.getState().setRightPanelCollapsed(false));
  await look('panels-home');
  await look('panels-add-menu', BOTH, async () => {
    await view.page.getByRole('button', { name: 'Add workspace tab' }).click();
    await view.page.getByRole('menu').waitFor();
  });
  await press('Escape');

  await view.inPage(({ openWorkspaceFile }) => openWorkspaceFile('src/retry.ts', 3));
  await look('panels-files', BOTH, async () => {
    await show('files');
    // The folders are opened from the outside in, one click after the other, because a nested
    // folder can be clicked only once its parent shows it.
    for (const folder of ['src', 'deeper', 'still']) await button(folder).click();
    await panel().getByLabel('File preview').waitFor();
  });
  // The path goes in as an argument, since a function that runs in the page cannot see the
  // variables of the test.
  await view.inPage(({ openWorkspaceFile }, name) => openWorkspaceFile(name), `src/${ENDLESS}.ts`);
  await view.inPage(({ openWorkspaceFile }) => openWorkspaceFile('large.log'));
  await panel().getByText('File too large').waitFor();
  await look('panels-file-refused', [NARROW]);
  // Comes last in this test, as the folder list above has to load from the real files first.
  view.answer(files.listDir, () => Promise.reject(new Error('The folder cannot be read')));
  await show('files');
  await button('Retry').waitFor();
  await look('panels-files-failed', [WIDE]);
});

const HOUR_MS = 3_600_000;

/**
 * Builds an agent with both budgets partly used: 12,000 of 50,000 tokens is 24 percent, and
 * 270,000 of 300,000 ms is 90 percent. Later spreads win, so `fields` can override anything. The
 * label doubles as the id, so labels in one list must differ.
 */
function identity(label: string, fields?: Partial<AgentIdentity>): AgentIdentity {
  // Three tools are requested, but `slice(0, 1)` grants only `read_file`.
  const tools = ['read_file', 'shell_command', ENDLESS];
  return {
    ...{ id: label, label, agentType: 'multi_agent_run', scopeKind: 'conversation', scopeId: null },
    ...{ requestedTools: tools, grantedTools: tools.slice(0, 1), status: 'active' },
    ...{ tokensCeiling: 50_000, wallMsCeiling: 300_000, tokensSpent: 12_000, wallMsSpent: 270_000 },
    ...{ createdAt: 1, revokedAt: null, ...fields },
  };
}

/**
 * Builds a loop in its third of twenty iterations, with 60,000 of 500,000 tokens used, which is 12
 * percent. The id is also the instruction that is displayed, so it must be unique within a list.
 * `nextFireAt` is an hour after the moment this function runs.
 */
function loop(id: string, fields?: Partial<Loop>): Loop {
  return {
    ...{ id, conversationId: 'task', mode: 'self_paced', status: 'running', instruction: id, model: null },
    ...{ intervalSeconds: null, maxIterations: 20, maxWallclockMs: null, tokenBudget: 500_000, iteration: 3 },
    ...{ tokensUsed: 60_000, activeMs: 0, startedAt: 1, lastIterationAt: 1, nextFireAt: Date.now() + HOUR_MS },
    ...{ stopReason: null, createdAt: 1, updatedAt: 1, ...fields },
  };
}

/**
 * Positions 0 to 3 follow the order of the statuses, and the last item carries the long text. `as
 * const` keeps the statuses as literals, which the type of an item requires.
 */
const backlog = (['done', 'in_progress', 'pending', 'pending'] as const).map(
  (status, position): LoopBacklogItem => ({
    ...{ id: `${position}`, loopId: 'loop', position, status, task: position === 3 ? ENDLESS : 'Tidy up the retries' },
    ...{ result: null, createdAt: 1, startedAt: null, finishedAt: null },
  }),
);

test('the tools of a task, empty and filled', async () => {
  const task = await newTask('Retry failed webhook deliveries');
  await open(task);
  // These states have to be taken before the turn below, which produces tool calls and a plan.
  for (const tool of ['sources', 'artifacts', 'plan', 'background', 'loop', 'agents'] as const) {
    await show(tool);
    await look(`panels-${tool}-empty`, [WIDE]);
  }
  // Only the next call is refused, not every later one: the loops and automations are shown again
  // further down and must load then.
  view.refuseNext(loops.listLoops, 'The disk is gone');
  await show('loop');
  await button('Retry').waitFor();
  await look('panels-loop-failed', [WIDE]);
  view.refuseNext(automations.list, 'The disk is gone');
  await show('background');
  await button('Retry').waitFor();
  await look('panels-background-failed', [WIDE]);

  // The index picks the status, so the three texts get done, in progress and pending in that
  // order. A fourth text would have no status.
  const steps = ['Read the sender', 'Retry with backoff', `Test ${ENDLESS}`].map((text, index) => ({
    ...{ id: `${index}`, text, status: (['done', 'in_progress', 'pending'] as const)[index] },
  }));
  // Keeps the second reply stuck between its reasoning and its text. The turn is therefore still
  // running while the activity and the plan are looked at.
  const pause = hold();
  // The first reply consists of three tool calls; the second is what the model answers once it has
  // their results.
  view.provider.script(
    [
      { call: 'get_goal' },
      { call: 'view_image', args: { path: `${ENDLESS}.png` } },
      { call: 'update_plan', args: { steps } },
    ],
    [{ reasoning: 'The sender gives up after one attempt.' }, pause, 'Failed deliveries now get five attempts.'],
  );
  const content = 'Webhooks are lost on a 503. Retry them with backoff.';
  // The promise is kept and not awaited here. The turn cannot end before `pause.release()`, so an
  // `await` at this point would hang the test.
  const turn = view.call(chat.send, { conversationId: task, content, model: view.provider.model });
  await show('artifacts');
  await panel()
    .getByText(/reasoning$/)
    .waitFor();
  await look('panels-activity');
  await view.call(plan.enterMode, task);
  await show('plan');
  await button('Approve all').waitFor();
  await look('panels-plan');
  // The order of these two lines matters: release first, then wait for the turn to finish, so that
  // its tool calls are complete for the states below.
  pause.release();
  await turn;

  // `Date.now()` is read when the answer is given, so the runs appear to have started 65 seconds
  // and one hour before that moment.
  view.answer(tasks.list, () => [
    agentRun('Search the deliveries', { status: 'running', startedAt: Date.now() - 65_000, finishedAt: null }),
    agentRun(ENDLESS, { status: 'running', startedAt: Date.now() - HOUR_MS, finishedAt: null }),
  ]);
  // `loops.list` returns the pending wake-ups, while `loops.listLoops`, answered further down,
  // returns the loops themselves. The two are easily mixed up.
  view.answer(loops.list, () => [
    wakeup('Check the deploy', { status: 'pending', fireAt: Date.now() + HOUR_MS, firedAt: null }),
    wakeup(ENDLESS, { status: 'pending', fireAt: Date.now() + HOUR_MS, firedAt: null }),
  ]);
  // These automations are really created. The first is due daily at 03:00, the second every five
  // minutes from 08:00 to 18:55 on weekdays.
  for (const [label, cron] of [
    ['Nightly summary', '0 3 * * *'],
    [ENDLESS, '*/5 8-18 * * 1-5'],
  ] as const) {
    await view.call(automations.create, { label, cron, prompt: 'Sum up' });
  }
  await look('panels-background', BOTH, async () => {
    await show('background');
    await panel().getByRole('region', { name: 'Tool calls' }).getByRole('button').last().click();
    await panel().getByRole('heading', { name: 'Result' }).waitFor();
  });

  view.answer(harnessRecs.list, () => [
    {
      ...{ id: 'r', kind: 'repeated_skip', severity: 'warning', evidence: [] },
      ...{ title: 'Tests are skipped', description: `"${ENDLESS}" has been skipped three times.` },
      suggestion: 'Run the suite before the next change.',
    },
  ]);
  // Fetches the report from the back end and changes three numbers in it. The inner spread is
  // needed as well, or the other fields of `worldModel` would be lost.
  view.answer(afterAction.get, async (id) => {
    const report = await view.call(afterAction.get, id);
    return { ...report, worldModel: { ...report.worldModel, verdicts: 4, repairs: 1, goalsMet: 12 } };
  });
  await show('afterAction');
  await panel().getByRole('region', { name: 'Timeline' }).waitFor();
  await look('panels-after-action');
  view.answer(afterAction.get, () => Promise.reject(new Error('The log is locked')));
  // The report is already on screen, so a refresh is needed to make the page ask again and meet
  // the failure.
  await button('Refresh').click();
  await panel().getByRole('alert').waitFor();
  await look('panels-after-action-failed', [WIDE]);

  view.answer(loops.listLoops, () => [
    loop('Clear the list of flaky tests'),
    loop(ENDLESS, { status: 'paused', mode: 'interval' }),
    loop('Update the packages', { status: 'error', stopReason: `The model answered nothing: ${ENDLESS}` }),
  ]);
  // The same four items are returned for whichever loop is asked about.
  view.answer(loops.listBacklog, () => backlog);
  await look('panels-loop', BOTH, async () => {
    await show('loop');
    await button('Backlog').first().click();
    await panel().getByPlaceholder('Add a task…').waitFor();
  });

  await view.call(settings.set, { orchestrationEnabled: true });
  // Covers the edges of the budgets: the revoked agent has spent tokens and time against ceilings
  // of zero, and the pending one has spent nothing and has no tools.
  view.answer(agents.list, () => [
    identity('Reader'),
    identity(ENDLESS, { status: 'revoked', tokensCeiling: 0, wallMsCeiling: 0 }),
    identity('Writer', { status: 'pending', tokensSpent: 0, wallMsSpent: 0, requestedTools: [], grantedTools: [] }),
  ]);
  view.answer(mcp.list, () =>
    ['Mail', ENDLESS].map((name) => ({
      ...{ id: name, name, transport: 'stdio', auth: 'none', enabled: true, status: 'connected' },
      authStatus: 'not-required',
    })),
  );
  await open(task, 'agents');
  await panel().getByText('Reader').waitFor();
  await look('panels-agents');
  await view.inPage(({ useChatStore, useSkillsStore }, endless) => {
    // `size` is just a stated figure, 1.5 KiB, and is not derived from the five characters of
    // content.
    const file = { kind: 'text', mimeType: 'text/plain', size: 1536, content: 'Notes', previewText: 'Notes' } as const;
    useChatStore.getState().addAttachments([
      { ...file, name: 'notes.txt' },
      { ...file, name: `${endless}.txt` },
    ]);
    // `slice` takes a copy of the first two skills, so toggling them does not disturb the
    // iteration. With fewer skills it simply toggles fewer.
    for (const { id } of useSkillsStore.getState().skills.slice(0, 2)) useSkillsStore.getState().toggleSkill(id);
  }, ENDLESS);
  await show('sources');
  await look('panels-sources');
});

const site = await startSite({
  '/': '<title>Webhook log</title><body style="background: #fff; font: 16px sans-serif"><h1>Deliveries</h1>',
  '/long': `<title>${ENDLESS}</title>`,
});
afterAll(site.close);

/** The frame of the page has the size of its region. */
const pageDrawn = () =>
  expect
    .poll(() =>
      view.page
        .locator('[data-browser-view] canvas')
        .evaluate((frame: HTMLCanvasElement) => [frame.width - frame.clientWidth, frame.height - frame.clientHeight]),
    )
    .toEqual([0, 0]);

test('the side chat, the browser and an artifact', async () => {
  const task = await newTask('Retry failed webhook deliveries');
  await open(task, 'sidechat');
  await panel().getByText('Ephemeral thread').waitFor();
  await look('panels-side-chat-empty', [WIDE]);
  // One entry for each question below: the first gets a text, the second an error with status 400.
  view.provider.script(`A 503 is transient: \`${ENDLESS}\`.\n\nThe others are not.`, {
    status: 400,
    message: 'No such model',
  });
  const message = panel().getByRole('textbox', { name: 'Side message' });
  for (const text of ['Which responses are worth a retry?', 'And a 429?']) {
    await message.fill(text);
    await message.press('Enter');
    // Waits until the log is no longer busy, so the second question is sent only after the first
    // reply has ended.
    await panel().locator('[role=log][aria-busy=false]').waitFor();
  }
  await look('panels-side-chat');

  const { id } = await view.call(browser.newTab, { ownerId: task, url: site.origin });
  await view.call(browser.newTab, { ownerId: task, url: `${site.origin}/long` });
  // Brings the first tab to the front again, whichever one the second `newTab` left active.
  await view.call(browser.setActiveTab, { id });
  await view.call(browser.developerSetEnabled, { enabled: true });
  await view.call(browser.developerSetSitePolicy, { id, decision: 'allow', origin: site.origin });
  await view.call(browser.developerAttach, { id });
  // The capture is made before the panel is shown, so that its evidence is there when "Dev" is
  // clicked below.
  await view.call(browser.developerCapture, { id, annotations: [{ label: ENDLESS.slice(0, 100), x: 12, y: 40 }] });
  await show('browser');
  await look('panels-browser', BOTH, pageDrawn);
  await look('panels-browser-developer', BOTH, async () => {
    await button('Dev').click();
    await panel().getByLabel('Captured browser evidence').waitFor();
    // Opening the developer part can change the size of the page's region, so the frame has to be
    // checked against it once more.
    await pageDrawn();
  });

  // The optional call does nothing if the function is absent. That would surface one step later,
  // when the wait for a node of the diagram runs out.
  await view.page.evaluate(() =>
    window.__openArtifact?.('mermaid', 'flowchart LR\n  A[Send] --> B{503?} -->|yes| C[Wait] --> A'),
  );
  await look('panels-artifact', BOTH, () => view.page.frameLocator('iframe').locator('svg .node').first().waitFor());
  // No artifact with the id `gone` was created, so the panel reports an error instead of showing
  // one.
  await view.inPage(({ useUiStore }) => useUiStore.getState().openWorkspaceResource('artifact', 'gone', 'Gone'));
  await panel().getByRole('alert').waitFor();
  await look('panels-artifact-gone', [WIDE]);
});

test('the palettes and the workflow editor', async () => {
  // Two kinds of long path: twelve nested folders with a short file name, and one folder with a
  // name that has no break.
  writeFiles({ [`docs/${'deliveries/'.repeat(12)}notes.md`]: '', [`docs/${ENDLESS}.md`]: '', 'docs/retry.md': '' });
  for (const title of ['Document the retries', `Document ${ENDLESS}`]) await newTask(title);
  await open(await newTask());
  const menu = view.page.getByRole('dialog', { name: 'Command menu' });
  // A locator is resolved anew at each use, so this one serves the file palette and the command
  // menu alike.
  const option = view.page.getByRole('dialog').getByRole('option').first();
  await press('Control+p');
  await option.waitFor();
  await look('palettes-files');
  await view.page.keyboard.type('nothing like it');
  await view.page.getByText('No matches.').waitFor();
  await look('palettes-files-empty', [NARROW]);
  await press('Escape');

  await press('Control+k');
  await option.waitFor();
  await look('palettes-menu');
  await view.page.keyboard.type('doc');
  await option.waitFor();
  await look('palettes-menu-search', [NARROW]);
  // The text is added to what is already in the field, so the search is for `docnothing like it`.
  await view.page.keyboard.type('nothing like it');
  await menu.getByText('No matching').waitFor();
  await look('palettes-menu-empty', [NARROW]);
  await press('Escape');
  // The refusal has to be set before the menu opens, because opening it is what loads the sources.
  view.refuseNext(files.walkProject, 'The disk is gone');
  await press('Control+k');
  await menu.getByRole('button', { name: 'Retry command sources' }).waitFor();
  await look('palettes-menu-failed', [NARROW]);

  await menu.getByRole('button', { name: 'New workflow' }).click();
  await menu.getByText('meta: new-workflow').waitFor();
  await menu.getByRole('button', { name: 'Dry run' }).click();
  await look('workflow-editor');
  // Replaces the whole script with one that the dry run rejects. The disabled "Save" button is the
  // sign that the result is in.
  await menu.getByRole('textbox', { name: 'Workflow script' }).fill('Date.now()');
  await menu.getByRole('button', { name: 'Dry run' }).click();
  await menu.getByRole('button', { name: 'Save', disabled: true }).waitFor();
  await look('workflow-editor-refused', [NARROW]);
});
