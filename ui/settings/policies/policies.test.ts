/*
 * Tests the settings pages through a running view: permissions, plans and goals, the activity
 * timeline and GitHub. Each test first puts data in place through bridge calls or directly in the
 * back end, then works the page by its accessible names and checks both the text shown and the
 * requests sent. Requests can be refused, held back or answered by the test, which makes failures
 * and late answers repeatable.
 */
import { expect, test } from 'vitest';
import { events, github, permissions, plan, settings } from '#bridge';
import { CLIENT, TOKEN, useGitHub } from '#tests/github';
import { useSettingsView } from '../fixtures/settings-view';

/**
 * Awaited at the top level because the view below needs the environment of this hub when it is set
 * up.
 */
const hub = await useGitHub();
const { view, open, show, panel, button, field, toasts, focusedName, answer, expectNamedControls } = useSettingsView({
  env: hub.env,
});

/**
 * Waiting is the assertion: the step fails if the exact text does not appear in the panel in time.
 */
const shows = (text: string) => panel().getByText(text, { exact: true }).waitFor();

test('policies are deleted one after another by keyboard, and a scope is cleared alone', async () => {
  // Three rows are needed: one to delete, one to take the focus and meet the refusal, and one more
  // that stays.
  for (const subject of ['one', 'two', 'three']) {
    await view.call(permissions.addPolicy, { scope: 'global', subjectKind: 'tool', subject, decision: 'allow' });
  }
  // The denial sits in another scope, so that clearing its scope can be shown to leave the global
  // rows alone.
  const denial = { subjectKind: 'risk', subject: 'network', decision: 'deny' } as const;
  await view.call(permissions.addPolicy, { ...denial, scope: 'workspace', workspacePath: view.workspace });
  await open('permissions');
  await shows('Global (3)');
  await expectNamedControls();

  // Matches tool rows only; the denial's button begins with "Delete, Risk".
  const deletes = panel().getByRole('button', { name: /^Delete, Tool/ });
  // The name is read before the deletion. A locator is resolved anew at each use, so afterwards
  // the second place would belong to a different row.
  const second = await deletes.nth(1).getAttribute('aria-label');
  await deletes.first().press('Enter');
  // The focus must land on the next row's button, otherwise the Enter below would have nothing to
  // act on.
  await expect.poll(focusedName).toBe(second);
  // Must be set before the key press that triggers the request.
  view.refuseNext(permissions.deletePolicy, 'Locked');
  await view.page.keyboard.press('Enter');
  await expect.poll(toasts).toEqual(['Failed to delete policy: Locked']);

  await button('Clear all, Workspace').click();
  await answer("Remove all 1 workspace policy? You'll be prompted again");
  await shows('No workspace policies.');
  // Four policies were added; one was deleted, one deletion was refused, and the workspace one was
  // cleared, which leaves 2.
  expect((await view.call(permissions.listPolicies)).policies).toHaveLength(2);
});

test('a goal is moved through its life, and plans are cleared', async () => {
  // Without a conversation id the state is stored as global, which gives the section name used at
  // the end. The second step has no status but still counts in the total of 2.
  await view.inBackEnd(({ conversations }) => {
    conversations.createGoal(undefined, { title: 'Ship it', tokenBudget: 500, timeBudgetMs: 90_000 });
    conversations.applyUpdatePlan(undefined, { steps: [{ text: 'Read', status: 'done' }, { text: 'Write' }] });
  });
  await open('planGoal');
  await shows('1 conversation(s) · 2 plan step(s) · 1 goal(s)');
  await shows('Tokens: 0 / 500 tokens');
  await expectNamedControls();

  await button('Start, Ship it').press('Enter');
  // The focus stays on the same button while its label changes from Start to Pause, which depends
  // on the goal row keying its buttons by place.
  await expect.poll(focusedName).toBe('Pause, Ship it');
  await button('Abort, Ship it').click();
  // The dialog is cancelled, so no abort may be sent. The list of sent actions further down proves
  // it by holding only "start" and "complete".
  await answer('Abort goal "Ship it"?', 'Cancel');
  await button('Complete, Ship it').click();
  await shows('Completed by user from Plans & goals settings');
  expect(view.sent(plan.goalTransition).map(([, { action }]) => action)).toEqual(['start', 'complete']);

  await button('Clear, Global (no conversation)').click();
  await answer('Clear the plan and goals for Global (no conversation)?');
  await shows('No stored plans or goals yet.');
});

test('the timeline of a long task shows its last 500 events, oldest first, and no late answer', async () => {
  await view.inBackEnd(({ eventLog }) => {
    // More events than the timeline shows, so that the cut at 500 can be seen.
    for (let number = 1; number <= 1200; number++) {
      const payload = { name: `call ${number}` };
      eventLog.recordEvent({ type: 'tool.call.started', actorKind: 'tool', conversationId: 'long', payload });
    }
  });
  // Holds the unfiltered request that the page makes on opening. It has to arrive before the
  // filter is used, so that its answer comes in after the filtered one.
  const late = view.holdNext(events.list);
  await open('activity');
  await late.arrived;
  await button('By conversation').click();
  // The spaces check that the id is trimmed, since the events were recorded under "long".
  await field('By conversation').fill(' long ');
  await field('By conversation').press('Enter');
  await shows('call 1200');
  late.release();
  await button('Show').click();
  // Three requests in all: on opening, on Enter and on "Show".
  await expect.poll(() => view.sent(events.list)).toHaveLength(3);
  await shows('Show');
  // The last 500 of 1200 events begin at 1200 - 500 + 1 = 701, and the array runs upward to "call
  // 1200".
  const expected = Array.from({ length: 500 }, (_, index) => `call ${701 + index}`);
  expect(
    await panel()
      .getByText(/^call \d+$/)
      .allTextContents(),
  ).toEqual(expected);

  view.refuseNext(events.list, 'The log is locked');
  await button('Show').click();
  await shows('The log is locked');
  // After a failed load the earlier events must be gone, not left standing beside the error.
  expect(await panel().getByRole('listitem').count()).toBe(0);
});

test('a token that GitHub refuses opens its page, but never turns an open dialog to it', async () => {
  await open('github');
  // Waits until the GitHub page has asked for its status before leaving it for another page.
  await expect.poll(() => view.sent(github.status)).not.toEqual([]);
  await show('api');
  await field('OpenAI API key').fill('half a key');
  // With the dialog open, the rejection may only raise a toast; the half-typed key must survive.
  await view.push(github.onTokenRejected, undefined);
  await expect.poll(toasts).toContain('GitHub rejected the token. Open Settings → GitHub to reconnect.');
  expect(await field('OpenAI API key').inputValue()).toBe('half a key');

  await button('Close settings').click();
  // The same event with the dialog closed opens the settings at the GitHub page.
  await view.push(github.onTokenRejected, undefined);
  await panel().getByRole('heading', { level: 2, name: 'GitHub' }).waitFor();
});

test('a GitHub client is saved unseen, and a repaired sign-in counts its repositories at the first refresh', async () => {
  for (const name of ['octo/app', 'octo/site']) hub.addRepository(name).addPull({ title: 'Fix the build' });
  await open('github');
  // The id is typed with spaces around it, while the request below must carry exactly the client's
  // own values.
  await field('OAuth App Client ID').fill(` ${CLIENT.clientId} `);
  await field('OAuth App Client Secret').fill(CLIENT.clientSecret);
  // Connecting is not possible until a client has been saved.
  expect(await button('Connect with your OAuth App').isDisabled()).toBe(true);

  await button('Save client').click();
  await answer('Encryption is unavailable');
  await shows('Client credentials saved.');
  expect(view.sent(github.saveOAuthClient)).toEqual([[CLIENT]]);
  await expect.poll(focusedName).toBe('Replace');

  await view.call(github.setMode, 'oauth');
  // Mode and token are set behind the page's back, so it can learn of the sign-in only through
  // "Refresh".
  await view.inBackEnd(({ settings }, token) => settings.setKey('github-access-token', token), TOKEN);
  await button('Refresh').click();
  await shows('2 repos visible to this token');
  // On a busy machine the picture can miss its time limit. The next refresh asks for it again.
  const avatar = panel().locator('img[src^="data:image/png"]');
  while (!(await avatar.isVisible())) await button('Refresh').click();
  await expectNamedControls();

  await button('Browse pull requests').click();
  await panel().getByText('Fix the build').waitFor();
  await button('← GitHub settings').click();
  await button('Disconnect').click();
  await answer('Disconnect GitHub?');
  await shows('Not connected');
  // Consent ends with the program. Without it, a sign-in would go through the browser and then fail.
  view.answer(settings.hasPlaintextConsent, () => false);
  await button('Connect with your OAuth App').click();
  await answer('Encryption is unavailable', 'Cancel');
  // Cancelling the consent dialog must stop the sign-in before any connect request goes out.
  expect(view.sent(github.connect)).toEqual([]);
  await button('Replace').click();
  // Replacing a client starts from an empty field; the stored secret is not filled in.
  expect(await field('OAuth App Client Secret').inputValue()).toBe('');
});
