/*
 * Forks sub-agents against a scripted provider and checks what each run leaves behind: its record,
 * its announcements, its notices and its worktree. The later tests cover answers under a schema,
 * steers that arrive while a run is replying, and waiting for work alongside a turn. Most runs go
 * through the local `fork` helper, whose defaults a test overrides field by field.
 */
import { getEventListeners } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type Fields, tasks, turn, unexposed } from '#bridge';
import { chatOnce } from '#services/providers';
import { listPendingAsyncEvents } from '#services/turns';
import { createRepository } from '#tests/git';
import { hold, useProvider } from '#tests/provider';
import { tempFolder, writeFiles } from '#tests/temp';
import { useTask } from '../../turns/control/fixtures/task';
import { registerAsyncEventHandlers } from '../events/handlers';
import { getLiveHandle, shutdownAgentWork } from '../live-work';
import { getRun, listRuns } from '../runs/store';
import { createAgentWorktreeManager } from '../worktrees/manager';
import { type ForkAgentDeps, type ForkAgentOptions, type ForkRunnerInput, forkAgent } from './fork';
import { parseStructuredAnswer } from './structured-answer';
import { waitForAgentWork } from './wait';

const task = useTask();
const provider = useProvider();

/**
 * Passing the signal on is what lets an abort end a stalled request.
 */
const runner = ({ messages, modelId, signal }: ForkRunnerInput) => chatOnce(messages, modelId, signal);
/**
 * The spaces around the prompt are there to be trimmed. Overrides are spread last, so a test can
 * replace the prompt, the runner or the parent conversation.
 */
const fork = (options?: Partial<ForkAgentOptions>, deps?: Partial<ForkAgentDeps>) =>
  forkAgent(
    { prompt: ' Look ', agentType: 'general', parentConvId: task.id, ...options },
    { runner, defaultModel: provider.model, ...deps },
  );

test('a run is recorded and announced, and leaves a notice only when it ran in the background', async () => {
  provider.otherwise('12345');
  const { runId, promise } = fork({ context: ' facts ', outputFormat: ' a list ' });
  // The run counts as live as soon as `fork` returns, before anything is awaited.
  expect(getLiveHandle(runId)).toBeDefined();
  expect(await promise).toMatchObject({ output: '12345', label: 'general', tokensUsedEstimate: 2 });

  // Context keeps its inner spaces, while the output format and the prompt are trimmed.
  const prompt = '<context>\n facts \n</context>\n\n<output_format>\na list\n</output_format>\n\nLook';
  expect(provider.chats[0]?.messages[1]).toEqual({ role: 'user', content: prompt });
  expect(getRun(runId)).toMatchObject({ status: 'done', resultText: '12345', tokensEst: 2 });
  expect(task.desktop.received(tasks.onNotify).map(({ status }) => status)).toEqual(['running', 'done']);
  // Once settled, the run is no longer live, and as somebody awaited it, no notice is pending.
  expect([getLiveHandle(runId), listPendingAsyncEvents(task.id)]).toEqual([undefined, []]);

  await fork({ runInBackground: true }).promise;
  registerAsyncEventHandlers();
  expect(await task.desktop.call(unexposed.asyncEvents.list, task.id)).toHaveLength(1);
  expect(await task.desktop.call(unexposed.asyncEvents.drain, task.id)).toMatchObject([
    { kind: 'agent:run:notify', payload: { resultText: '12345' } },
  ]);
});

// "constructor" exists on every plain object, so it shows that the lookup ignores inherited names.
// "é" takes two bytes: 16,384 of them plus the x make 32,769 bytes from only 16,385 characters.
test.each([
  [{ prompt: ' ' }, 'forkAgent: prompt must be a non-empty string'],
  [{ agentType: 'constructor' }, 'subagent type "constructor" not found (no built-in and no user type)'],
  [{ context: `${'é'.repeat(16_384)}x` }, 'subagent context exceeds the 32768-byte cap (got 32769 bytes)'],
])('a refused fork leaves no trace: %#', async (options, message) => {
  await expect(fork(options).promise).rejects.toThrow(message);
  expect([listRuns(), task.desktop.received(tasks.onNotify)]).toEqual([[], []]);
});

test('a time-out, the caller and a quit each end a run as aborted', async () => {
  provider.otherwise({ stall: true });
  // A time-out of 0 is raised to the minimum of 1 ms.
  await expect(fork({ timeoutMs: 0 }).promise).rejects.toThrow('timed out after 1 ms');
  await expect(fork({ signal: AbortSignal.abort() }).promise).rejects.toThrow('subagent aborted');
  // This value is beyond what a timer can hold; it is lowered to the maximum, so the run lasts
  // until the quit.
  fork({ timeoutMs: 3_000_000_000 });
  await expect.poll(() => provider.chats).not.toEqual([]);
  await shutdownAgentWork();

  // The newest run comes first: the quit, the caller's signal, then the time-out. Only the run's
  // own timer puts milliseconds in the message.
  expect(listRuns({ status: 'aborted' }).map(({ error }) => error)).toEqual([
    'subagent aborted',
    'subagent aborted',
    'timed out after 1 ms',
  ]);
  // During a quit the call itself throws, instead of returning a promise that rejects.
  expect(fork).toThrow('subagent: application is shutting down');
});

// `shell_command` is missing from the call's list and `glob_search` from the parent's.
// `apply_patch` is in both, so it is the agent type that removes it.
test('a run gets the tools that parent, type and call all allow', async () => {
  provider.script('Done');
  const spy = vi.fn(runner);
  await fork(
    { agentType: 'Explore', allowedTools: ['read_file', 'apply_patch', 'glob_search'] },
    { runner: spy, parentTools: ['read_file', 'apply_patch', 'shell_command'] },
  ).promise;
  expect(spy.mock.calls[0]?.[0].allowedTools).toEqual(['read_file']);
});

test('the worktree of an isolated run stays only when the run left something in it, even if it failed', async () => {
  await expect(fork({ isolation: 'worktree' }).promise).rejects.toThrow('requires deps.worktreeManager');
  const workspacesRoot = tempFolder();
  const worktreeManager = createAgentWorktreeManager({ baseCwd: createRepository({ a: 'a' }).root, workspacesRoot });
  // Leaves a file in its worktree before failing, which is what makes the worktree worth keeping.
  async function writeAndFail({ worktreePath }: ForkRunnerInput): Promise<never> {
    writeFiles(worktreePath!, { 'work.txt': 'Half done' });
    throw new Error('gave up');
  }

  provider.script('Done');
  const idle = await fork({ isolation: 'worktree' }, { worktreeManager }).promise;
  const { runId, promise } = fork({ isolation: 'worktree' }, { worktreeManager, runner: writeAndFail });
  await expect(promise).rejects.toThrow('gave up');
  // The idle run's path is null because its worktree was removed; the failed run still reports its
  // own.
  expect([idle.runId, runId].map((id) => getRun(id)?.worktreePath)).toEqual([null, join(workspacesRoot, runId)]);
  expect(readdirSync(workspacesRoot)).toEqual([runId]);
});

test('an answer under a schema gets three attempts', async () => {
  const schema = { type: 'object', required: ['n'] };
  // The first reply cannot be parsed, the second is JSON of the wrong kind, and the third is found
  // inside prose and a fence with an upper-case language tag.
  provider.script('', '[]', 'Here:\n```JSON\n{"n": 1}\n```');
  expect((await fork({ schema }).promise).output).toEqual({ n: 1 });
  expect(provider.chats[2]?.messages.at(-1)?.content).toContain('schema expects an object, got array. Try again.');

  provider.otherwise('{}');
  const { runId, promise } = fork({ schema });
  await expect(promise).rejects.toMatchObject({ name: 'SubagentSchemaError', raw: '{}' });
  // Three requests for the first fork and three for the second; after the third misfit the error
  // stands.
  expect([provider.chats.length, getRun(runId)?.status]).toEqual([6, 'error']);
});

// Inherited names do not count: `constructor` is still missing from an empty object, and
// `toString` is not tested as a property of the reply. Null is told apart from an object. In the
// last row, the row's own type replaces the default "object".
test.each<[string, Fields, string]>([
  ['{}', { required: ['constructor'] }, 'schema requires key "constructor" — not present'],
  ['So {"n": 1.5}.', { properties: { n: { type: 'integer' } } }, 'property "n" should be integer, got number'],
  [
    '{"n": null}',
    { properties: { toString: { type: 'string' }, n: { type: 'object' } } },
    'should be object, got null',
  ],
  ['{}', { type: 'array' }, 'schema expects an array, got object'],
])('%s does not fit %j', (reply, schema, message) => {
  expect(() => parseStructuredAnswer(reply, { type: 'object', ...schema })).toThrow(message);
});

test('a steer in the very tick of the reply is delivered or refused, however many microtasks later it comes', async () => {
  const turnRuntime = task.start();
  // Each delay places the steer a microtask later, so that the sweep crosses the moment at which
  // the run stops accepting steers.
  for (let delay = 0; delay < 12; delay++) {
    let steered: Promise<unknown> | undefined;
    async function steerLate(targetAgentRunId: string) {
      for (let tick = 0; tick < delay; tick++) await null;
      const submission = task.submission('More', { expectedTurnId: turnRuntime.turnId, targetAgentRunId });
      return task.desktop.requests.dispatch(turn.steer.channel, [submission]);
    }
    async function replyAtOnce({ runId }: ForkRunnerInput) {
      // A delivered steer makes the runner reply again; `??=` keeps that second reply from sending
      // another steer.
      steered ??= steerLate(runId);
      return { content: 'Reply' };
    }
    await fork({ turnRuntime }, { runner: replyAtOnce }).promise;
    await steered;
  }
  // A refused steer leaves no status, so every accepted one must have been delivered. Fewer than
  // twelve statuses prove that some delays came too late, and hence that both sides of the
  // boundary were reached.
  expect(new Set(task.statuses())).toEqual(new Set(['delivered']));
  expect(task.statuses().length).toBeLessThan(12);
});

test('a run that fails gives its steers back', async () => {
  // Holds the reply back until the steer is accepted; otherwise the failure could come first and
  // leave nothing to recover.
  const pause = hold();
  provider.script(() => pause.wait.then(() => ({ status: 500 })));
  const { runId, promise } = fork({ turnRuntime: task.start() });
  await task.steer('More', runId);
  pause.release();
  await expect(promise).rejects.toThrow();
  expect(task.statuses()).toEqual(['recovered']);
});

test('work that wins the race leaves no waiter on its turn', async () => {
  const runtime = task.start();
  const waitForWake = vi.spyOn(runtime, 'waitForWake');
  for (let value = 0; value < 50; value++) {
    expect(await waitForAgentWork(Promise.resolve(value), runtime)).toEqual({ disposition: 'completed', value });
  }
  await expect(waitForAgentWork(Promise.reject(new Error('failed')), runtime)).rejects.toThrow('failed');
  // Fifty values and one rejection make 51 waits. Each must resolve although the work won, and
  // none may leave an abort listener on the turn's signal.
  expect(waitForWake).toHaveResolvedTimes(51);
  expect(getEventListeners(runtime.signal, 'abort')).toEqual([]);
});
