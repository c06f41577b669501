/*
 * Walks through the settings dialog page by page and hands each page to `look` at its full length.
 * `lookAtPages` shows a page, waits for its loading text to go and calls `lookAt`, which measures
 * the page and enlarges the window to fit. Contents come partly from records created through real
 * calls and partly from answers put in place of the back end's. Both have to be ready before a
 * page asks for them, so the tests set them up before opening the dialog or refresh the page
 * afterwards.
 */
import { expect, test } from 'vitest';
import {
  type AutomationInput,
  automations,
  DEFAULT_EMBEDDER_ID,
  type Goal,
  type GoalLifecycleStatus,
  github,
  hooks,
  model,
  permissions,
  persistence,
  plan,
  type RagDocument,
  rag,
  settings,
  snip,
} from '#bridge';
import { lookThrough, NARROW } from '#tests/looks';
import { hold } from '#tests/view';
import type { SettingsLeafId } from '#ui/state';
import { useSettingsView } from '../../ui/settings/fixtures/settings-view';

const { view, open, show, dialog, panel, button, field } = useSettingsView();
const look = lookThrough(view);

const ENDLESS = 'delivery-attempts-'.repeat(11);
const HOUR_MS = 3_600_000;

/** Shows the page in its whole length. The dialog is equally wide in every window; here it is as high as its page. */
async function lookAt(name: string): Promise<void> {
  // Returns to a known size before measuring, because the page looked at before may have left a
  // much taller window.
  await view.resize(NARROW);
  const { height, sideways } = await panel().evaluate((area) => {
    // Ties the dialog's height to the window, so that each pixel added to the window is a pixel
    // more for the page. The style is set before the sizes are read, as it changes them. The panel
    // must lie inside an element with the dialog role; otherwise this throws.
    area.closest<HTMLElement>('[role="dialog"]')!.style.height = 'calc(100vh - 2rem)';
    const hidden = area.scrollHeight - area.clientHeight;
    // With a window 800 high, 1,900 of content and 700 of it visible, 1,200 are hidden and the new
    // height is 2,000. A page that fits hides nothing and keeps the window's height.
    return { height: innerHeight + hidden, sideways: area.scrollWidth - area.clientWidth };
  });
  await look(`settings-${name}`, [{ width: NARROW.width, height }]);
  // A soft expectation marks the test as failed but lets it go on, so one page that is too wide
  // does not keep the rest from being looked at.
  expect.soft(sideways, `${name} scrolls sideways`).toBe(0);
}

async function lookAtPages(...ids: SettingsLeafId[]): Promise<void> {
  // The pages go one after the other because they share a single dialog and window.
  for (const id of ids) {
    await show(id);
    const loading = panel().getByText(/^loading/i);
    // `message` puts the page's id into the failure, which would otherwise not tell which page
    // kept loading.
    await expect.poll(() => loading.count(), { message: id }).toBe(0);
    await lookAt(id);
  }
}

test('the dialog, its search and its questions', async () => {
  await open('timeouts');
  await look('settings');
  const search = dialog().getByRole('combobox', { name: 'Search settings' });
  await search.fill('tool');
  await look('settings-search', [NARROW]);
  await search.fill('nothing like it');
  await look('settings-search-empty', [NARROW]);
  // Clears the search, so that the compact state shows the dialog without a filter.
  await search.fill('');
  await look('settings-compact', [{ width: 600, height: 600 }]);
  // `void` drops what `confirmAction` returns. The question stays open here, and waiting for its
  // answer would block the test.
  await view.inPage(({ confirmAction }, endless) => void confirmAction(`Remove "${endless}"?`), ENDLESS);
  await look('settings-question', [NARROW]);
});

test('the pages that only hold settings', async () => {
  await open();
  await lookAtPages('general', 'appearance', 'tools', 'agenticCoding', 'loops', 'orchestration', 'worldModel');
  await lookAtPages('seedBudget', 'reasoning', 'rag');
});

test('empty, loading and failed pages', async () => {
  await open();
  // The empty pages are taken before any answer is replaced, since `snip` is made to fail below.
  await lookAtPages('automations', 'permissions', 'snip');

  // One hold serves three calls. Until it is released their pages stay in the loading state, and
  // afterwards the same calls fail. The return type `Promise<never>` lets `fail` stand in for
  // calls with different results.
  const late = hold();
  async function fail(): Promise<never> {
    await late.wait;
    throw new Error(`The disk is full: ${ENDLESS}`);
  }
  await open();
  view.answer(snip.stats, fail);
  view.answer(persistence.getStatus, fail);
  view.answer(persistence.getEncryptionStatus, fail);
  for (const page of ['snip', 'persistence'] as const) {
    await show(page);
    // Calls `lookAt` directly, because `lookAtPages` would wait for the loading text to disappear,
    // and it cannot before the release.
    await lookAt(`${page}-loading`);
  }
  late.release();
  for (const page of ['persistence', 'snip'] as const) {
    await show(page);
    await button('Retry').first().waitFor();
    await lookAt(`${page}-failed`);
  }
});

test('the models and connections', async () => {
  // The consent comes before the key is saved, as the key may have to be stored without
  // encryption.
  await view.call(settings.grantPlaintextConsent);
  await view.call(settings.saveProviderKey, 'deepseek', 'key');
  const { customProviders } = view.provider.settings;
  const endpoint = { id: 'basement', label: ENDLESS, baseURL: 'http://127.0.0.1:1', requiresKey: true };
  // The list is written as a whole, so the existing providers are spread in. Without them the
  // view's own provider would be dropped.
  await view.call(settings.set, { customProviders: [...customProviders, endpoint] });
  await view.call(model.importLive, 'basement', [ENDLESS, 'qwen3-coder:32b', 'mistral-small']);
  // One provider for each outcome of a check: reachable, without a key, and refused.
  view.answer(model.verifyCatalog, () => ({
    generatedAt: 0,
    providers: [
      { provider: 'deepseek', status: 'ok', liveIds: [], liveCount: 12 },
      { provider: 'openai', status: 'no-key', reason: 'No key' },
      { provider: 'anthropic', status: 'auth-failed', reason: 'Rejected' },
    ],
    models: [],
  }));
  // The long id was already imported above and the other two were not, so the live list mixes
  // known and new models.
  view.answer(model.listLive, () => [ENDLESS, 'llama3.3:70b', 'gemma3:27b']);
  await open('models');
  await button('Verify against providers').click();
  await button('Load live models').click();
  await field('Filter model ids').waitFor();
  await lookAtPages('models');
  await show('api');
  await button('Test, DeepSeek').click();
  await lookAtPages('api', 'webTools', 'currentInfo', 'imageGen');

  view.answer(github.hasBundledClient, () => true);
  view.answer(github.hasOAuthClient, () => true);
  await show('github');
  await panel().getByRole('button', { name: 'Advanced' }).click();
  // Taken before `github.status` is answered, while no account is connected. The refresh below
  // then makes the page read the new status.
  await lookAt('github-none');
  const account = { login: ENDLESS, avatarUrl: null, scopes: ['read:user', 'repo'], installationId: null };
  view.answer(github.status, () => ({ connected: true, mode: 'oauth', ...account }));
  view.answer(github.repositories, () => []);
  await button('Refresh').click();
  await lookAtPages('github');
});

test('the lists and their editors', async () => {
  // Creates real records, while the three functions after it only replace answers. All of them run
  // before the dialog is opened.
  await seed();
  answerWithPlans();
  answerWithSavings();
  answerWithDocuments();
  await open();
  await lookAtPages('automations', 'planGoal', 'permissions', 'activity');

  await show('automations');
  // Starts from the automation with an event trigger. Choosing a schedule brings up the cron
  // field, and `every day` is no cron expression, so the field turns invalid.
  await button('Edit, Review each push').click();
  await field('Trigger').selectOption('schedule');
  await field('Cron').fill('every day');
  await panel().locator('[aria-invalid="true"]').waitFor();
  await lookAt('automation-form');

  await show('snip');
  await button('Show').click();
  await lookAtPages('snip');

  await show('hooks');
  await panel().getByTitle(ENDLESS).click();
  await button('Run sample').click();
  // The hook's command only declares a constant and logs nothing, which is why this text is
  // expected.
  await panel().getByText('(no log output)').waitFor();
  await lookAtPages('hooks');

  await show('library');
  await panel().getByTitle('Papers').click();
  // The document id matches none of the listed documents, whose ids are their names. A progress of
  // 0.6 stands for 60 percent.
  const job = { jobId: 'j', documentId: 'd', displayName: ENDLESS, phase: 'embedding', progress: 0.6 } as const;
  await view.push(rag.document.onProgress, job);
  await lookAtPages('library');

  await show('persistence');
  await button('Create backup now').click();
  // The backup is really made, so its completion is awaited before the restore part is opened.
  await panel().getByText('Create backup complete.').waitFor();
  await panel().getByText('Restore from backup').click();
  await lookAtPages('persistence');
});

async function seed(): Promise<void> {
  // One automation for each kind of trigger: weekdays at 09:00, once in an hour, and on a push.
  // The hour keeps the single run from coming due during the test.
  const triggers: [string, AutomationInput['trigger']][] = [
    ['Summarise the night builds', { kind: 'schedule', cron: '0 9 * * 1-5' }],
    [ENDLESS, { kind: 'one_shot', at: Date.now() + HOUR_MS }],
    ['Review each push', { kind: 'event', eventName: 'repository.push' }],
  ];
  for (const [label, trigger] of triggers) {
    await view.call(automations.create, { label, prompt: 'Look at it.', model: view.provider.model, trigger });
  }
  for (const label of ['block-shell-in-prod', ENDLESS]) {
    await view.call(hooks.create, { event: 'preToolUse', label, command: `const text = '${ENDLESS}';` });
  }
  for (const [subject, decision] of [
    ['shell_command', 'allow'],
    [ENDLESS, 'deny'],
  ] as const) {
    await view.call(permissions.addPolicy, { scope: 'global', subjectKind: 'tool', subject, decision });
  }
  // `as const` keeps the literal types that `addPolicy` expects. Unlike the two global policies
  // above, this one is about a risk and bound to one workspace.
  const network = { subjectKind: 'risk', subject: 'network', decision: 'deny' } as const;
  await view.call(permissions.addPolicy, { ...network, scope: 'workspace', workspacePath: `/home/mara/${ENDLESS}` });
}

function answerWithPlans(): void {
  // The status is also the id, so a list can hold just one goal per status unless `fields` sets
  // another id.
  const goal = (lifecycleStatus: GoalLifecycleStatus, fields?: Partial<Goal>): Goal => ({
    ...{ id: lifecycleStatus, title: `A goal that is ${lifecycleStatus}`, lifecycleStatus, status: 'open' },
    ...{ lastActor: 'user', tokenBudget: null, tokenUsed: 1200, timeBudgetMs: null, elapsedMs: 90_000 },
    ...{ activeSince: null, pausedAt: null, completedAt: null, abortedAt: null, blocker: null, completion: null },
    ...{ transitionReason: null, loopId: null, loopMaxIterations: null, loopMaxWallclockMs: null },
    ...{ loopTokenBudget: null, createdAt: 1, updatedAt: 1, ...fields },
  });
  view.answer(plan.listAllState, () => [
    {
      conversationId: '0b1f6a52',
      planSteps: [
        { id: '1', text: 'Read the retry code', status: 'done' },
        { id: '2', text: ENDLESS, status: 'in_progress' },
        { id: '3', text: 'Write it down', status: 'pending' },
      ],
      goals: [
        goal('active', { tokenBudget: 5000, timeBudgetMs: HOUR_MS, dueDate: 'Friday', loopId: 'loop-1234' }),
        goal('blocked', { title: ENDLESS, blocker: 'The staging server is down.' }),
        goal('completed', { completion: 'All deliveries are retried.' }),
      ],
    },
  ]);
}

function answerWithSavings(): void {
  view.answer(snip.stats, () => ({
    ...{ enabled: true, totalEvents: 1284, totalBytesBefore: 1, totalBytesAfter: 1, avgSavings: 0.62 },
    ...{ totalTokensBefore: 49_000, totalTokensAfter: 18_300 },
    sparkline: [0, 0, 1200, 4000, 800, 0, 0, 5200, 6100, 900, 3000, 0, 7000, 2500],
    topByTokens: [
      { filter: 'npm-test', runs: 82, tokensSaved: 21_400, savingsRatio: 0.84 },
      { filter: ENDLESS, runs: 7, tokensSaved: 310, savingsRatio: 0.1 },
    ],
  }));
  const event = { ts: 1, tokensBefore: 900, tokensAfter: 120, durationMs: 2 };
  view.answer(snip.recent, () => [{ ...event, filter: 'git-log', command: `git log ${ENDLESS}` }]);
  const suggestion = { runs: 14, estimatedTokens: 8100, suggestedCategory: 'build' };
  view.answer(snip.discover, () => ({
    ...{ sinceMs: 1, scannedCommandHeads: 2 },
    suggestions: ['cargo', ENDLESS].map((head) => ({ ...suggestion, commandPattern: head, sampleCommand: head })),
  }));
}

function answerWithDocuments(): void {
  const collection = { embedderId: DEFAULT_EMBEDDER_ID, chunkSize: 800, chunkOverlap: 100, createdAt: 1, updatedAt: 1 };
  view.answer(rag.collection.list, () => ['Papers', ENDLESS].map((name) => ({ ...collection, id: name, name })));
  const file = (displayName: string, status: RagDocument['status'], statusDetail?: string): RagDocument => ({
    ...{ id: displayName, collectionId: 'Papers', sourceKind: 'file', sourcePath: `/home/mara/${displayName}` },
    ...{ displayName, hashSha256: '', status, statusDetail, chunkCount: 128, ingestedAt: HOUR_MS, updatedAt: 1 },
  });
  view.answer(rag.document.list, () => [
    file('delivery-log-november.txt', 'ready'),
    file(`${ENDLESS}.md`, 'embedding'),
    file('scan.pdf', 'error', `No text could be read from ${ENDLESS}.`),
  ]);
}
