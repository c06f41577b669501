/*
 * Asks questions through the tool's handler under fake timers, answers them over the desktop
 * bridge, and checks the text that the model gets back. A question settles only after an answer, a
 * time-out or a cancellation, so the tests keep its promise, cause the ending, and await it last.
 * The pushed announcements supply the request id that an answer needs.
 */
import { getEventListeners } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import { type AskUserAnswer, type AskUserInput, askUser } from '#bridge';
import { useDesktop } from '#tests/desktop';
import { registerAskUserHandlers } from './handlers';
import { getAskUserRuntime, startQuestions } from './runtime';
import { askUserQuestionTool } from './tool';

const desktop = useDesktop();
beforeEach(() => {
  // The fake clock must be in place before a question is asked, because the question sets its
  // timer at once. Vitest runs the returned function as clean-up after each test.
  vi.useFakeTimers();
  registerAskUserHandlers();
  return () => void vi.useRealTimers();
});

const QUESTION = { question: 'Which?', header: 'Library', options: [{ label: 'A' }, { label: 'B' }] };
const CANCELLED = { result: '(cancelled by user)', status: 'done' };

const ask = (fields: Partial<AskUserInput> = {}, signal?: AbortSignal) =>
  askUserQuestionTool.handler({ ...QUESTION, ...fields }, { signal });
const announced = () => desktop.received(askUser.onAwaiting);
/**
 * Answers the newest announcement, so a test with several questions cannot reach an older one this
 * way.
 */
const respond = (answer: AskUserAnswer) =>
  desktop.call(askUser.respond, { requestId: announced().at(-1)!.requestId, answer });

test.each<[AskUserAnswer, string]>([
  [{ kind: 'single', label: 'B', notes: 'small footprint' }, 'B — small footprint'],
  [{ kind: 'multi', labels: ['A', 'B'], notes: '' }, 'A, B'],
  [{ kind: 'single', label: 'Error: neither' }, 'Error: neither'],
])('the answer %j reaches the model once, and leaves nothing behind', async (answer, result) => {
  const { signal } = new AbortController();
  const asking = ask({}, signal);
  expect(await respond(answer)).toEqual({ matched: true });
  // The first answer removed the question from the waiting ones, so the same id no longer matches.
  expect(await respond(answer)).toEqual({ matched: false });
  expect(await asking).toEqual({ result, status: 'done' });
  // An ended question must clear its timer and its abort listener, or a long turn would gather one
  // of each per question.
  expect([vi.getTimerCount(), getEventListeners(signal, 'abort')]).toEqual([0, []]);
});

// Zero is raised to the minimum of one second, a missing value takes the default, and an hour is
// cut to ten minutes.
test.each([
  [0, 1000],
  [undefined, 30_000],
  [3_600_000, 600_000],
])('a time-out of %s ms ends the question after %i ms', async (timeoutMs, effective) => {
  const asking = ask({ timeoutMs });
  expect(announced()).toMatchObject([{ ...QUESTION, multiSelect: false, timeoutMs: effective }]);
  vi.advanceTimersByTime(effective - 1);
  expect(await desktop.call(askUser.list)).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(await asking).toMatchObject({ result: '(timed out — user did not respond)' });
});

test('Stop ends the question of its own turn only, and a stopped turn asks nothing', async () => {
  const turn = new AbortController();
  const asking = [ask({}, turn.signal), ask({ header: 'Other task' })];
  turn.abort();
  // The signal has fired already, so this question ends before it is announced and the count below
  // stays at two.
  asking.push(ask({}, turn.signal));
  expect(announced()).toHaveLength(2);
  expect(await desktop.call(askUser.list)).toMatchObject([{ header: 'Other task' }]);
  expect(await desktop.call(askUser.cancelAll)).toEqual({ cancelled: 1 });
  expect(await Promise.all(asking)).toEqual([CANCELLED, CANCELLED, CANCELLED]);
});

test('a page that loads later, also in a new window, hears of the waiting question; quitting cancels it', async () => {
  const stop = startQuestions();
  desktop.windows.main()?.close();
  const asking = ask();
  const window = desktop.windows.create({ bridge: true, width: 800, height: 600 });
  window.emit('page-started');
  window.emit('page-started');
  // No window was open when the question was asked, so both entries come from the two page loads.
  // Comparing the second with the first shows that the request id stays the same.
  expect(announced()).toEqual([expect.objectContaining(QUESTION), announced()[0]]);
  stop();
  expect(await asking).toEqual(CANCELLED);
});

// The tool and the runtime each check the input, with their own messages, since the runtime can
// also be asked directly.
test.each<[Partial<AskUserInput>, string]>([
  [{ question: ' ' }, 'question must be a non-empty string'],
  [{ header: '' }, 'header must be a non-empty string'],
  [{ options: Array(5).fill({ label: 'A' }) }, 'options must have between 2 and 4 entries'],
  [{ options: [{ label: 'A' }, { label: ' ' }] }, 'each option needs a non-empty label'],
])('%j is never put to the user', async (fields, reason) => {
  await expect(ask(fields)).rejects.toThrow('ask_user_question requires');
  await expect(getAskUserRuntime().ask({ ...QUESTION, ...fields })).rejects.toThrow(`askUser: ${reason}`);
  expect(announced()).toEqual([]);
});

test('a malformed answer is refused, or fails the call', async () => {
  // The expectation is attached before the answer is sent, so the rejection never goes unhandled.
  const failure = expect(ask()).rejects.toThrow('malformed answer');
  await expect(desktop.call(askUser.respond, null as never)).rejects.toThrow('requestId required');
  await expect(respond('A' as never)).rejects.toThrow('answer required');
  // A record passes the handler's check, but without `labels` the tool cannot describe it, so the
  // waiting call fails instead.
  await respond({ kind: 'multi' } as never);
  await failure;
});
