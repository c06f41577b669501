/*
 * Tests the after-action report and the advice from end to end: records are written through the
 * services and read back through the registered handlers. Before each test the handlers are
 * registered and a new conversation is created, whose id the helpers take from a shared variable,
 * so they work only inside a test. The report is tried on a quiet, a troubled and a long history,
 * and the advice just below and at its thresholds.
 */
import { beforeEach, expect, test } from 'vitest';
import { afterAction, type EventType, type Fields, harnessRecs, type ReceiptStatus } from '#bridge';
import { createConversation, type NewMessage, saveMessage } from '#services/conversations';
import { transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { toolRegistry } from '#services/tools';
import { useDatabase } from '#tests/database';
import { createChangeContract, waiveChangeContract } from '../proof/contracts';
import { type FailureKind, recordFailure } from '../proof/failure-ledger';
import { createProofReceipt } from '../proof/receipts';
import { registerAfterActionHandlers } from './after-action';
import { registerHarnessRecsHandlers } from './recommendations';

const desktop = useDatabase();
let conversationId: string;

beforeEach(() => {
  registerAfterActionHandlers();
  registerHarnessRecsHandlers();
  // The helpers read this variable when they are called, so each test writes to its own
  // conversation.
  conversationId = createConversation('a-model').id;
});

const report = () => desktop.call(afterAction.get, conversationId);
const say = (role: NewMessage['role'], content: string, more?: Partial<NewMessage>) =>
  saveMessage({ id: crypto.randomUUID(), conversationId, role, content, ...more });
const log = (type: EventType, payload: Fields = {}, correlationId?: string) =>
  recordEvent({ type, payload, conversationId, correlationId, actorKind: 'system' });

/**
 * Kind, folders and times are fixed because the tests vary only status, command and the amount of
 * stderr.
 */
function receipt(status: ReceiptStatus, command: string, stderr = '') {
  const run = {
    kind: 'test',
    workspacePath: '/w',
    cwd: '/w',
    startedAt: 1,
    finishedAt: 2,
    createdBy: 'agent',
  } as const;
  return createProofReceipt({ ...run, conversationId, status, command, stderr });
}

test('a quiet task has no cause, and one that does not exist has no report', async () => {
  say('user', 'x'.repeat(500));
  say('assistant', ' Two\n lines ');
  // Start and end share the id 't1', so the count for it goes to 1 and back to 0. Without the end,
  // an unfinished request would be reported as a cause.
  log('model.request.started', { provider: 'p', model: 'm' }, 't1');
  log('model.request.failed', {}, 't1');
  expect(await report()).toMatchObject({
    latestUserPrompt: `${'x'.repeat(406)}... (truncated)`,
    latestAssistantText: 'Two lines',
    causes: [{ severity: 'info', title: 'No obvious stall markers' }],
    timeline: [{ summary: 'model.request.started: p / m' }, { summary: 'model.request.failed: {}' }],
  });
  // A blank id and an unknown one are refused with different messages.
  await expect(desktop.call(afterAction.get, ' ')).rejects.toThrow('conversationId is required');
  await expect(desktop.call(afterAction.get, 'none')).rejects.toThrow('conversation not found');
});

test('a troubled task names every cause, in order', async () => {
  // Nine rounds, because the long loop needs more than eight. The empty content makes the same
  // turns count as invisible.
  for (let round = 0; round < 9; round++) {
    say('assistant', '', {
      toolCalls: [{ id: `c${round}`, type: 'function', function: { name: 'a', arguments: '{}' } }],
    });
  }
  // This tenth assistant turn has text, so the empty turns stay at nine. Its indentation and line
  // endings must not show up in the reviewer's modes.
  say('assistant', 'Looks fine\r\n  Unchecked gaps: none\r\n', { stage: 'reviewer' });
  toolRegistry.recordCallStart({
    id: 'c0',
    toolId: 'a',
    name: 'a',
    conversationId,
    args: {},
    startedAt: 1,
    status: 'running',
  });
  // Of the nine requested calls only c0 is recorded as failed, hence one tool error. The line
  // break checks that the error is flattened.
  toolRegistry.recordCallEnd('c0', { status: 'error', error: 'It\nbroke' });
  // The goals are taken from the latest figures and not added up over the three events: 3 goals
  // less 1 unmet leaves 2 met.
  for (const phase of ['continue', 'continue', 'exhausted'])
    log('world_model.followthrough', { phase, goals: 3, unmet: 1 });
  // The start under 't1' gets no end, which leaves one open correlation.
  for (const type of ['world_model.verdict', 'chat.error', 'tool.call.denied', 'model.request.started'] as const)
    log(type, {}, 't1');
  log('proof.gate.failed', { reason: 'No receipt' });
  // Two contracts, of which only the first is waived, so that the waiver and the contract still
  // active both appear as causes.
  const [waived] = [1, 2].map(() => createChangeContract({ conversationId, goal: 'g' }));
  waiveChangeContract({ id: waived!.id, reason: 'Offline', waivedBy: 'Ada' });
  receipt('failed', 'npm test');
  receipt('skipped', 'npm run format');

  const { causes, ...rest } = await report();
  expect(causes.map(({ title }) => title)).toEqual([
    ...['World-model goals left unmet', 'Invisible assistant turns', 'Long tool loop', 'Tool failures'],
    ...['Chat orchestration errors', 'Proof gate waived', 'Active change contract'],
    ...['Possibly unfinished model request', 'Approval gates were involved'],
  ]);
  // Index 3 is 'Tool failures' in the order checked above.
  expect(causes[3]?.detail).toBe('1 tool call(s) ended in error. Most recent: a - It broke');
  expect(rest).toMatchObject({
    counts: { assistantTurns: 10, emptyAssistantTurns: 9, toolRequestTurns: 9, toolErrors: 1 },
    recentTools: [{ id: 'c0', argsPreview: '{}', errorPreview: 'It broke' }],
    worldModel: { verdicts: 1, followThroughContinues: 2, followThroughExhausted: 1, goalsMet: 2, goalsUnmet: 1 },
    proof: {
      latestFailureReason: 'No receipt',
      failedCommands: ['npm test'],
      skippedCommands: ['npm run format'],
      reviewerCheckedModes: ['Unchecked gaps: none'],
    },
  });
});

test('of a long history the report reads the end', async () => {
  transaction(() => {
    for (let index = 0; index < 1100; index++) log('loop.iteration');
  });
  // Written last, so it is found only if the report keeps the newest events and drops older ones.
  log('chat.error', { errorPreview: 'The last thing' });
  const { counts, timeline } = await report();
  // 1101 events were logged and 1000 are counted. The timeline is shorter still, at 120.
  expect(counts).toMatchObject({ events: 1000, chatErrors: 1 });
  expect([timeline.length, timeline.at(-1)?.summary]).toEqual([120, 'chat.error: The last thing']);
});

test('advice comes once a pattern has reached its threshold, in its own task or across all', async () => {
  // The kind is part of the fingerprint, so that the same mark under two kinds does not become one
  // failure.
  const fail = (kind: FailureKind, fingerprint: string, contractId?: string) =>
    recordFailure({ kind, fingerprint: kind + fingerprint, contractId, conversationId, message: 'm' });
  function occur(mark: string): void {
    receipt('failed', `test ${mark}`);
    receipt('skipped', 'format');
    fail('review_invalid', mark);
    fail('stale_green_attempt', mark);
  }

  // Two of each pattern, one short of the threshold of three.
  for (const mark of ['a', 'b']) occur(mark);
  // Repeats a failed command, which must not count as a third proof failure. Its stderr is one
  // byte over the limit, making it the first noisy receipt.
  receipt('failed', 'test a', 'x'.repeat(4097));
  fail('gate_waived', 'a', 'k1');
  // Two waivers, but for different contracts, so neither reaches the threshold of two.
  fail('gate_waived', 'b', 'k2');
  expect(await desktop.call(harnessRecs.list, conversationId)).toEqual([]);

  occur('c');
  // The second noisy receipt. It passed, which shows that noise counts whatever the status.
  receipt('passed', 'lint', 'x'.repeat(4097));
  fail('gate_waived', 'c', 'k1');
  const holding = (text: string) => expect.stringContaining(text);
  expect(await desktop.call(harnessRecs.list)).toMatchObject([
    { kind: 'missing_verification', description: holding('3 proof failures'), evidence: { length: 3 } },
    { kind: 'repeated_skip', description: holding('3 skipped verification commands across 1 distinct') },
    { kind: 'noisy_command', suggestion: 'Create a snip filter YAML for: lint, test a' },
    { kind: 'reviewer_blindspot' },
    { kind: 'frequent_waiver', description: holding('3 total waivers, with contract(s) k1 (2×) waived') },
    { kind: 'stale_green' },
  ]);
  // A task without records gets no advice from those of its neighbour.
  expect(await desktop.call(harnessRecs.list, 'another')).toEqual([]);
});
