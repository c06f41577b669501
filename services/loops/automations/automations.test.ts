/*
 * Checks automations from the scheduler's tick to the requests and the model's tools, with
 * scripted replies in place of a real model. The clock is `world.now`: a test moves it, calls the
 * tick itself and compares the number of runs it answers. Runs that a quit cut short are imitated
 * by beginning one and never finishing it, then calling the recovery. State is read back through
 * the store and the run history, so retries and the next due time can be followed step by step.
 */
import { describe, expect, test, vi } from 'vitest';
import { type AutomationInput, automations } from '#bridge';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import { patchSettings } from '#services/settings';
import { hold } from '#tests/provider';
import { HOUR, MINUTE, useUnattendedWork } from '../fixtures/unattended';
import { runAutomation } from './runner';
import { beginAutomationRun, listAutomationRuns, recoverInterruptedAutomationRuns } from './runs';
import { tickAutomationsOnce } from './scheduler';
import { getAutomation, initializeAutomationNextRuns, updateAutomation } from './store';

const world = useUnattendedWork();
const { desktop, provider, tool } = world;

/**
 * Scripted as a reply, it makes the run fail, with '[error] 400 No.' as the result.
 */
const FAILURE = { status: 400, message: 'No.' };
/**
 * A function, because `startAt` has to be the clock at the time of the call. The first run is due
 * an hour after that.
 */
const hourly = (more?: object) => ({ kind: 'monitor', everySeconds: 3600, startAt: world.now, ...more }) as const;
/**
 * `more` is spread last, so an explicit `trigger: undefined` takes the hourly trigger away.
 */
const create = (more?: Partial<AutomationInput>) =>
  desktop.call(automations.create, { label: 'L', prompt: 'P', model: provider.model, trigger: hourly(), ...more });
/**
 * Newest first, as in '2 completed' before '1 interrupted'.
 */
const runs = (id: string) => listAutomationRuns(id).map(({ attempt, status }) => `${attempt} ${status}`);

/**
 * With 0 it ticks again at the same moment, which shows whether anything is still due.
 */
function tickAfter(ms: number): Promise<number> {
  world.now += ms;
  return tickAutomationsOnce();
}

describe('a scheduled run', () => {
  test('sends the prompt alone, once after a jump of the clock, and stays on its grid', async () => {
    const start = world.now;
    const { id } = await create();
    // The emoji takes two UTF-16 units, 4000 and 4001. The result expected below ends before it,
    // so no half of the pair is stored.
    provider.script(`${'x'.repeat(3999)}😀`);
    patchSettings({ loopsEnabled: false });
    // Nine hourly times have passed, but with loops switched off nothing runs.
    expect(await tickAfter(9.5 * HOUR)).toBe(0);
    patchSettings({ loopsEnabled: true });
    // The nine missed times are made up for by a single run, and the second tick finds nothing
    // due.
    expect([await tickAfter(0), await tickAfter(0)]).toEqual([1, 0]);
    expect(provider.chats).toMatchObject([{ messages: [{ role: 'user', content: 'P' }] }]);
    // The key names the first missed time, one hour after the start. The next run is at hour 10,
    // on the original grid, and not an hour after the late run at 10.5.
    expect(getAutomation(id)).toMatchObject({
      lastResult: 'x'.repeat(3999),
      lastTriggerKey: `monitor:${start + HOUR}`,
      nextRunAt: start + 10 * HOUR,
    });
    expect(listEvents({ type: 'automation.completed' })).toMatchObject([
      { automationId: id, payload: { replyPreview: `${'x'.repeat(2032)}… (truncated)`, errorPreview: null } },
    ]);
  });

  test.each([
    [[FAILURE, 'Yes.'], 'one-shot-completed', 0, 'Yes.'],
    [[FAILURE, FAILURE], 'one-shot-failed', 2, '[error] 400 No.'],
  ])('of a one-shot switches it off after %j', async (replies, disabledReason, retryAttempt, lastResult) => {
    // Time 0 is long past, so the first tick runs it at once.
    const { id } = await create({ trigger: { kind: 'one_shot', at: 0, maxAttempts: 2 } });
    provider.script(...replies);
    // The first attempt fails and the retry waits exactly a minute: nothing one millisecond
    // before, one run on time.
    expect([await tickAfter(0), await tickAfter(MINUTE - 1), await tickAfter(1)]).toEqual([1, 0, 1]);
    expect(getAutomation(id)).toMatchObject({
      enabled: false,
      disabledReason,
      retryAttempt,
      lastResult,
      retryAt: null,
    });

    // Switched on again, a finished one-shot is due once more, even after both of its attempts had
    // failed.
    updateAutomation(id, { enabled: true });
    initializeAutomationNextRuns(world.now);
    expect(await tickAfter(0)).toBe(1);
  });

  test('that is slow leaves the others to the next tick, and none runs twice or after its deletion', async () => {
    // The scheduler takes the last one made first, so the held reply below falls to `slow`.
    const [deleted, other, slow] = [await create(), await create(), await create()];
    const pause = hold();
    provider.script([pause, 'Late.']);
    // Not awaited: this tick stays open inside the slow run while the test goes on.
    const first = tickAfter(HOUR);
    // Waits until the request has reached the provider, so that the deletion falls within the run.
    await expect.poll(() => provider.chats).toHaveLength(1);
    await desktop.call(automations.delete, deleted.id);
    expect(await runAutomation(slow.id)).toMatchObject({ started: false, status: 'already-running' });
    // `other` is the only one left to run: `slow` is busy and `deleted` is gone.
    expect(await tickAfter(5000)).toBe(1);
    pause.release();
    // The first tick counts only its slow run. When it resumes, it must not run `other` again or
    // touch the deleted one.
    expect([await first, runs(slow.id), runs(other.id)]).toEqual([1, ['1 completed'], ['1 completed']]);
  });

  test.each([
    ['a new trigger', () => ({ trigger: { kind: 'one_shot', at: world.now + HOUR } }) as const, true],
    ['a switch to off', () => ({ enabled: false }), false],
  ])('does not undo %s that was saved meanwhile', async (_, patch, enabled) => {
    const { id } = await create({ trigger: enabled ? { kind: 'one_shot', at: 0 } : hourly() });
    // A reply given as a function is worked out during the run, so the update is saved before the
    // run ends.
    provider.script(() => {
      updateAutomation(id, patch());
      return 'Yes.';
    });
    await tickAfter(HOUR);
    // One time fits both cases: the new one-shot is set an hour ahead, and the next hourly time of
    // the switched-off one is an hour ahead too.
    expect(getAutomation(id)).toMatchObject({ enabled, nextRunAt: world.now + HOUR, lastResult: 'Yes.' });
  });
});

test('a run by hand leaves a pending retry alone, also when it fails or is interrupted', async () => {
  const { id } = await create();
  provider.otherwise(FAILURE);
  // This scheduled run fails and leaves a retry pending, whose fields are noted next.
  await tickAfter(HOUR);
  const { nextRunAt, retryAt, retryAttempt, lastTriggerKey } = getAutomation(id)!;
  patchSettings({ loopsEnabled: false });
  // Running by hand works even with loops switched off.
  expect(await desktop.call(automations.runNow, id)).toMatchObject({ started: true, status: 'failed' });
  const byHand = { triggerKind: 'manual', triggerKey: 'manual:1', scheduledAt: null, attempt: 1 } as const;
  // Begun and never finished, like a run at the moment of a quit. Its start is 1 ms later, which
  // puts it at the top of the history.
  beginAutomationRun(id, { ...byHand, startedAt: world.now + 1 });
  recoverInterruptedAutomationRuns(world.now);
  expect(getAutomation(id)).toMatchObject({ nextRunAt, retryAt, retryAttempt, lastTriggerKey });
  expect(listAutomationRuns(id)[0]).toMatchObject({ status: 'interrupted', error: 'app restarted during run' });
});

test.each([
  ['is tried again', { attempt: 1, enabled: true }, ['2 completed', '1 interrupted']],
  ['in its last attempt is given up', { attempt: 3, enabled: true }, ['3 interrupted', '2 failed', '1 failed']],
  ['while switched off is given up', { attempt: 1, enabled: false }, ['1 interrupted']],
  ['in a retry while switched off is given up', { attempt: 2, enabled: false }, ['2 interrupted', '1 failed']],
])('an occurrence that a quit cut short %s', async (_, { attempt, enabled }, history) => {
  const { id, nextRunAt } = await create();
  world.now += HOUR;
  // Attempt 3 needs two real failures before it. The five minutes after each are enough for the
  // next retry to be due.
  for (let failed = 1; failed < attempt; failed++) {
    provider.script(FAILURE);
    await tickAutomationsOnce();
    world.now += 5 * MINUTE;
  }
  // It carries the key and time of the due occurrence, so the recovery sees that one as cut short
  // and not as a run by hand.
  const occurrence = { triggerKind: 'monitor', triggerKey: `monitor:${nextRunAt}`, scheduledAt: nextRunAt } as const;
  beginAutomationRun(id, { ...occurrence, attempt, startedAt: world.now });
  updateAutomation(id, { enabled });
  recoverInterruptedAutomationRuns(world.now);
  // Switching on again must not bring back an occurrence that was given up.
  updateAutomation(id, { enabled: true });

  await tickAutomationsOnce();
  expect(runs(id)).toEqual(history);
  // In all four cases the schedule moves on to the next hour with no retry left over.
  expect(getAutomation(id)).toMatchObject({ enabled: true, retryAt: null, nextRunAt: nextRunAt! + HOUR });
});

test('a trigger that cannot be read stops no other automation, and can be replaced', async () => {
  const warned = vi.spyOn(console, 'warn');
  const [sound, broken] = [await create(), await create()];
  // Written straight into the table, since the requests refuse such values. Neither the JSON nor
  // the cron can be read.
  getDb().prepare("UPDATE automations SET trigger_config_json = '{', cron = 'junk' WHERE id = ?").run(broken.id);
  expect([await tickAfter(HOUR), await tickAfter(0)]).toEqual([1, 0]);
  expect(await desktop.call(automations.list)).toMatchObject([
    { enabled: false, trigger: { kind: 'schedule', cron: 'junk' } },
    { id: sound.id, lastResult: 'Done.' },
  ]);
  // Two ticks and a listing, but one warning for the broken automation.
  expect(warned.mock.calls.filter(([text]) => String(text).includes(broken.id))).toHaveLength(1);
  // Switching on alone is refused as long as the stored cron is 'junk'. A patch with a valid cron
  // is enough to enable it again.
  await expect(desktop.call(automations.update, broken.id, { enabled: true })).rejects.toThrow('Cron needs 5 fields');
  expect(await desktop.call(automations.update, broken.id, { cron: '0 9 * * *' })).toMatchObject({ enabled: true });
});

test('the requests check their input', async () => {
  await expect(create({ prompt: '' })).rejects.toThrow('label, prompt, and cron or trigger required');
  // Without the default trigger the cron counts, and 61 is no minute.
  await expect(create({ trigger: undefined, cron: '61 * * * *' })).rejects.toThrow('invalid cron: bad field value: 61');
  await expect(desktop.call(automations.update, 'x', {})).rejects.toThrow('no automation with id "x"');
  await expect(desktop.call(automations.runNow, 'x')).rejects.toThrow('no automation with id "x"');
  expect(await desktop.call(automations.validateCron, ' ')).toEqual({
    valid: false,
    error: 'cron expression is required',
  });
  expect(await desktop.call(automations.validateCron, '*/15 * * * *')).toEqual({
    valid: true,
    description: 'Every 15 minutes',
    nextFireAt: world.now + 15 * MINUTE,
  });
});

test('a model creates, edits, runs and deletes an automation', async () => {
  const trigger = { kind: 'monitor', every_seconds: 300, start_at: 0, max_attempts: 2, retry_delay_seconds: 5 };
  // Without an `automation_id` this creates an automation; with one, as further down, it edits.
  // The tool takes snake_case names and answers in camelCase.
  const created = await tool('automation_update', { label: ' L ', prompt: 'P', model: ' scripted ', trigger });
  expect(created).toMatchObject({ label: 'L', cron: '', model: 'scripted', enabled: true });
  expect(created.trigger).toEqual({
    kind: 'monitor',
    everySeconds: 300,
    startAt: 0,
    maxAttempts: 2,
    retryDelaySeconds: 5,
  });

  const target = { automation_id: created.id };
  // A run by hand leaves the next scheduled time as it was.
  expect(await tool('automation_run_now', target)).toMatchObject({
    outcome: { status: 'completed' },
    automation: { lastResult: 'Done.', nextRunAt: created.nextRunAt },
    runs: [{ triggerKind: 'manual', result: 'Done.' }],
  });
  // An empty model clears the choice and is stored as null. Switching off keeps the next time.
  expect(await tool('automation_update', { ...target, enabled: false, model: '' })).toMatchObject({
    disabledReason: 'disabled',
    model: null,
    nextRunAt: created.nextRunAt,
  });
  // Three refusals: an id with nothing to change, an unreadable cron, and a new automation with
  // neither cron nor trigger.
  await expect(tool('automation_update', target)).rejects.toThrow('supply at least one field to update.');
  await expect(tool('automation_update', { ...target, cron: '*' })).rejects.toThrow('automation_update: invalid cron:');
  await expect(tool('automation_update', { label: 'L', prompt: 'P' })).rejects.toThrow('"cron" is required.');

  expect(await tool('automation_delete', target)).toEqual({ deleted: true, automationId: created.id });
  // Listing a deleted automation answers with null and no runs, whereas deleting it again is an
  // error.
  expect(await tool('automation_list', target)).toEqual({ automation: null, runs: [] });
  await expect(tool('automation_delete', target)).rejects.toThrow('automation_delete: no automation with id');
});
