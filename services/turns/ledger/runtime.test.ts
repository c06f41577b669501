/*
 * Drives a real `TurnRuntime` through its public methods and checks what wakes a waiter, what ends
 * a wait and how long an ended sub-agent stays known. Each waiter is a promise that settles in a
 * microtask, so a test mostly starts the wait, triggers the event synchronously and awaits
 * afterwards.
 */
import { getEventListeners } from 'node:events';
import { expect, test } from 'vitest';
import { type SteerTarget, TurnRuntime } from './runtime';

const newRuntime = () => new TurnRuntime({ conversationId: 'task', correlationId: 'correlation' });
const steer = (followUpId: string, targetAgentRunId: SteerTarget = null) => ({
  followUpId,
  targetAgentRunId,
  input: [],
});

test('a waiter is woken only by a steer for its target, and leaves no listener', async () => {
  const runtime = newRuntime();
  const { signal } = new AbortController();
  runtime.registerSteerableAgent('child');
  const forRoot = runtime.waitForWake({ targetAgentRunId: null, signal });
  const forAny = runtime.waitForWake();

  // This steer wakes `forAny` at once, with a count of 1, because the count is taken when the
  // waiter looks and not when the promise is awaited. `forRoot` sleeps on until the second steer
  // and so reports 2.
  runtime.enqueueSteer(steer('a', 'child'));
  runtime.enqueueSteer(steer('b'));

  expect(await forAny).toMatchObject({ reason: 'steer', targetAgentRunId: 'child', pendingSteerCount: 1 });
  expect(await forRoot).toMatchObject({ reason: 'steer', targetAgentRunId: null, pendingSteerCount: 2 });
  // The child's steer is still in the inbox, so this late wait resolves without a new event.
  expect(await runtime.waitForWake({ targetAgentRunId: 'child' })).toMatchObject({ reason: 'steer' });
  expect(getEventListeners(signal, 'abort')).toEqual([]);
});

test('a wait ends with its own signal, with a linked one, and with the turn', async () => {
  const [own, outside] = [new AbortController(), new AbortController()];
  const runtime = newRuntime();
  runtime.linkAbortSignal(outside.signal);
  const woken: string[] = [];
  const first = runtime.waitForWake({ signal: own.signal }).then(({ reason }) => woken.push(`first ${reason}`));
  const second = runtime.waitForWake().then(({ reason }) => woken.push(`second ${reason}`));

  own.abort();
  await first;
  expect(woken).toEqual(['first aborted']);
  outside.abort('time is up');
  await second;
  // `second` has no signal of its own, so it is the turn's signal that ended it. The status is
  // still "running", for an abort does not settle the turn.
  expect([woken[1], runtime.signal.reason, runtime.status]).toEqual(['second aborted', 'time is up', 'running']);

  const other = newRuntime();
  const third = other.waitForWake();
  other.markSettled('completed');
  expect(await third).toMatchObject({ reason: 'settled' });
  expect(() => other.enqueueSteer(steer('late'))).toThrow('turn-runtime: cannot steer a completed turn');
});

test('the last 64 ended sub-agents are remembered', () => {
  const runtime = newRuntime();
  // The loop runs from 0 to 64, which is 65 ids and one more than are kept: "run 0" drops out and
  // "run 1" is the oldest one left.
  for (let i = 0; i <= 64; i++) {
    runtime.registerSteerableAgent(`run ${i}`);
    runtime.unregisterSteerableAgent(`run ${i}`);
  }
  expect(['run 0', 'run 1'].map((id) => runtime.classifyAgentTarget(id))).toEqual(['unknown', 'completed']);
});
