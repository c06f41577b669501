/*
 * Runs the fan-out, critique and advisor tools through their handlers against a provider that
 * replies from a script, so the order of the scripted replies must match the order of a strategy's
 * requests. Outcomes are read from the tool's parsed answer, prompts from the recorded chats, and
 * charges and status from the identity listed first for the conversation. Orchestration is
 * switched on before each test, because the tools refuse to run without it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { agents, type Fields } from '#bridge';
import type { NativeTool } from '#services/base';
import { patchSettings } from '#services/settings';
import { listPendingAsyncEvents } from '#services/turns';
import { useProvider } from '#tests/provider';
import { useTask } from '../../turns/control/fixtures/task';
import { registerAgentsHandlers } from '../identities/handlers';
import { listIdentitiesByScope } from '../identities/store';
import { agentAdvisorTool } from './advisor';
import { agentCritiqueTool } from './critique';
import { agentFanoutTool } from './fanout';

const task = useTask();
const provider = useProvider();

beforeEach(() => patchSettings({ orchestrationEnabled: true }));

/**
 * The `!` needs an earlier tool call in the same test, one that left an identity for the
 * conversation.
 */
const identity = () => listIdentitiesByScope('conversation', task.id)[0]!;
const prompts = () => provider.chats.map(({ messages }) => messages[0]?.content);
/**
 * Polls, because a request goes out some time after the tool is called; a test can then act while
 * that request is still open.
 */
const requested = (count: number) => expect.poll(() => provider.chats).toHaveLength(count);
const invoke = (tool: NativeTool, args: Fields) =>
  tool.handler(args, { conversationId: task.id, model: provider.model });

/**
 * A handler answers with a JSON string, or with an object whose `result` is one. In the second
 * case `status` is merged in first, so a `status` inside the result would win.
 */
async function call(tool: NativeTool, args: Fields = { task: 'abcd' }) {
  const answer = await invoke(tool, args);
  return typeof answer === 'string' ? JSON.parse(answer) : { status: answer.status, ...JSON.parse(answer.result) };
}

test('the strategies are refused while orchestration is off', async () => {
  patchSettings({ orchestrationEnabled: false });
  for (const tool of [agentFanoutTool, agentCritiqueTool, agentAdvisorTool]) {
    await expect(call(tool)).rejects.toThrow(`${tool.descriptor.id} requires Orchestration to be enabled in Settings.`);
  }
});

// `winnerIndex` counts the candidates as they were asked, failures included: 2 means C, although C
// is only the second usable one. An index that points to the failed candidate falls back to A but
// keeps the judge's rationale.
test.each([
  ['So: {"winnerIndex": 2, "rationale": " Shorter. "}', 'C', 'Shorter.'],
  ['{"winnerIndex": 1, "rationale": "Absent."}', 'A', 'Absent.'],
  ['No idea', 'A', 'judge output unparseable — defaulted to the first candidate'],
])('the judge sees the usable candidates of the first four, and says %s', async (verdict, output, rationale) => {
  // Neither is a reason to stop: a negative ceiling is the default, and this one is too long for a timer.
  patchSettings({ orchMaxCandidates: -5, orchMaxWallclockMs: 3_000_000_000 });
  // Four replies go to candidates and the fifth to the judge, so two of the six requested models
  // are never asked. The blank reply is no error, yet it is not usable either.
  provider.script('A', { status: 500 }, 'C', ' ', verdict);
  const result = await call(agentFanoutTool, { task: 'abcd', candidateModels: Array(6).fill(provider.model) });

  expect(result).toMatchObject({ status: 'done', winner: { output }, judgment: { rationale }, breached: false });
  expect(result.candidates.map((candidate: Fields) => 'error' in candidate)).toEqual([false, true, false, false]);
  // The fifth prompt is the judge's. Index 1 failed and index 3 was blank, so both are left out
  // while C keeps its index 2.
  expect(prompts()[4]).toContain(
    'Task:\nabcd\n\n--- Candidate index 0 (model scripted) ---\nA\n\n--- Candidate index 2 (model scripted) ---\nC\n\nRespond',
  );
  expect(identity().label).toBe('agent_fanout (6 candidates)');
});

test('a critique revises until its critic ships, or to its cap', async () => {
  // Drafts and criticisms alternate. "Shipping this…" must not pass for a verdict to ship, while "
  // Ship." must, despite its space, capital and full stop.
  provider.script('First', 'Shipping this would be wrong', 'Second', 'revise: - too long', 'Third', ' Ship.');
  expect(await call(agentCritiqueTool, { task: 'abcd', maxIterations: 5 })).toEqual({
    ...{ status: 'done', strategy: 'critic', iterations: 3, finalVerdict: 'ship', finalOutput: 'Third' },
    breached: false,
  });
  // The fifth request asks for the third draft. It carries the second draft and the criticism
  // without its "revise: - " prefix.
  expect(prompts()[4]).toMatch(/\n\nTask:\nabcd\n\nDraft:\nSecond\n\nProblems to fix:\ntoo long$/);

  provider.otherwise('Again');
  const capped = await call(agentCritiqueTool, { task: 'abcd', maxIterations: 10 });
  // Ten iterations are cut to six. Each takes a draft and a criticism, which makes 12 requests on
  // top of the 6 from the first call.
  expect([capped.iterations, capped.finalVerdict, provider.chats.length]).toEqual([6, 'revise', 6 + 12]);
});

test('the advisor answers only when one is set', async () => {
  expect(await invoke(agentAdvisorTool, { question: 'Why?' })).toContain('No advisor model is configured.');
  // Without a model nothing is sent, but the attempt still leaves an identity.
  expect([identity().label, provider.chats]).toEqual(['agent_advisor → (unset)', []]);

  patchSettings({ orchAdvisorModel: ` ${provider.model} ` });
  provider.script('Because');
  const result = await call(agentAdvisorTool, { question: 'Why?', context: ' Tried it ' });
  expect(result).toMatchObject({ advisorModel: provider.model, answer: 'Because', tokensEst: identity().tokensSpent });
  expect(prompts()[0]).toMatch(/\n\nQuestion:\nWhy\?\n\nContext:\nTried it$/);
});

test('a revoked strategy is cut off, and charged what it had spent', async () => {
  registerAgentsHandlers();
  provider.script('12345678', { stall: true });
  // The expectation is attached before the revocation, so the rejection already has a handler when
  // it comes.
  const failed = expect(call(agentCritiqueTool)).rejects.toThrow('aborted');
  // The second request is the criticism, which stalls; revoking now hits a run that is in flight
  // with one draft already received.
  await requested(2);
  expect(await task.desktop.call(agents.revoke, identity().id)).toEqual({ revoked: true, abortedRuns: 1 });
  await failed;
  expect(identity()).toMatchObject({ status: 'revoked', tokensSpent: 13 });
  // Revoking again still succeeds, but finds no run left to abort.
  expect(await task.desktop.call(agents.revoke, identity().id)).toEqual({ revoked: true, abortedRuns: 0 });
});

test('the wall-clock ceiling cuts a step short, and the newest draft stands', async () => {
  patchSettings({ orchMaxWallclockMs: 100_000 });
  // Only these three are faked; other timers stay real.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const replyAfter = (ms: number, reply: string | { stall: true }) => () => {
    vi.advanceTimersByTime(ms);
    return reply;
  };
  // The clock moves when a request is served: 60,000 ms for the draft, then 40,001 ms during the
  // criticism, one millisecond past the ceiling in total.
  provider.script(replyAfter(60_000, 'Draft'), replyAfter(40_001, { stall: true }));

  expect(await call(agentCritiqueTool)).toMatchObject({
    status: 'error',
    finalOutput: 'Draft',
    breachNote: expect.stringContaining('wall-clock budget exceeded: 100001ms > 100000ms.'),
  });
  expect(identity().wallMsSpent).toBe(100_001);
});

test('after a steer, the result or the failure waits for the next prompt, and is bounded', async () => {
  task.start();
  await task.steer('Never mind');
  const notices = () => listPendingAsyncEvents(task.id).map(({ payload }) => payload);
  provider.script('x'.repeat(20_000), 'SHIP', { status: 500, message: 'Out of order' });
  // One steer before the loop is enough for both calls to return early while their work goes on.
  // Waiting for each notice before the next call keeps the scripted replies in step: the first
  // call takes two, the second gets the failure.
  for (const count of [1, 2]) {
    expect(await call(agentCritiqueTool)).toEqual({
      strategy: 'critic',
      waitDisposition: 'steered',
      workContinues: true,
    });
    await expect.poll(notices).toHaveLength(count);
  }
  // The opening `{"strategy":"critic"` is 20 characters; with 16,362 more, the last x and the
  // ellipsis, the text comes to 16,384.
  expect(notices()).toMatchObject([
    { strategy: 'agent_critique', resultText: expect.stringMatching(/^\{"strategy":"critic".{16362}x…$/) },
    { strategy: 'agent_critique', error: expect.stringContaining('Out of order') },
  ]);
});
