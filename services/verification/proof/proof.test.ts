/*
 * Runs receipts, the failure ledger and change contracts against a real database, with a clock
 * that stands still. Receipts and failures are written through their own functions, contracts
 * through the registered handlers, and the results are read back from listings, the event log or
 * plain SQL. Because time moves only when a test sets it, a stamp such as `NOW + 1` shows that the
 * code itself pushed a time forward. Several tests drop tables to see what survives a failed
 * write.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type ChangeContractInput, unexposed } from '#bridge';
import { sha256Hex } from '#services/base';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { registerContractHandlers } from './contract-handlers';
import { handleProofEvent, listFailures, recordFailure } from './failure-ledger';
import { createProofReceipt, listProofReceipts, type ProofReceiptInput } from './receipts';

/**
 * The tests drop tables and compare whole listings, so each one counts on starting with a fresh
 * database.
 */
const desktop = useDatabase();
const NOW = 1_700_000_000_000;

// Only `Date` is faked; timers stay real, so asynchronous handler calls are not held up.
beforeEach(() => void vi.useFakeTimers({ now: NOW, toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

describe('receipts', () => {
  // The times give a derived duration of 25 - 10 = 15 ms.
  const run = { kind: 'test', command: 'npm test', workspacePath: '/w', cwd: '/w', startedAt: 10, finishedAt: 25 };
  const write = (input: Partial<ProofReceiptInput> = {}) =>
    createProofReceipt({ ...run, status: 'passed', createdBy: 'ci', ...input });
  // Plain SQL, because receipts.ts exports no function that reads artifacts.
  const artifacts = () =>
    getDb().prepare('SELECT stream, byte_count, content_preview, content_truncated FROM proof_receipt_artifacts').all();

  test('one reads back as written, without its secrets, and its event holds no text', () => {
    const stdout = 'password = "two words", {"apiKey":"sk-1"}';
    const receipt = write({ stdout, exitCode: 0, gitDirty: true, parsedMetrics: { tests: { passed: 1 } } });
    // Equality with the returned object also proves that flags and metrics come back from their
    // stored form as booleans and an object.
    expect(listProofReceipts()).toEqual([receipt]);
    // The preview is redacted, but size and hash are those of the raw output.
    expect(receipt).toMatchObject({
      stdoutPreview: 'password = "[redacted]", {"apiKey":"[redacted]"}',
      stdoutBytes: stdout.length,
      stdoutHash: sha256Hex(stdout),
      durationMs: 15,
    });
    const events = listEvents({ workspacePath: '/w' });
    expect(events).toMatchObject([{ type: 'proof.receipt.created', actorKind: 'system', entityId: receipt.id }]);
    expect(JSON.stringify(events)).not.toMatch(/npm test|password/);
    // A receipt that passed must leave no trace in the ledger.
    expect(listFailures()).toEqual([]);
  });

  test('long output is cut at whole characters, and a larger copy is kept beside it', () => {
    // Exactly 4096 bytes still fit the preview, so no artifact is written.
    expect(write({ stdout: 'x'.repeat(4096) }).stdoutTruncated).toBe(false);
    expect(artifacts()).toEqual([]);
    // The character takes three bytes: 4096 / 3 leaves room for 1365 whole ones. The long token
    // shrinks when redacted, so stderr is not truncated.
    const receipt = write({ stdout: '語'.repeat(100_000), stderr: `TOKEN=${'s'.repeat(5000)}` });
    expect(receipt).toMatchObject({ stdoutPreview: '語'.repeat(1365), stdoutTruncated: true, stderrTruncated: false });
    // 262,144 / 3 gives 87,381 whole characters. Stderr gets an artifact too, because its 5006 raw
    // bytes exceed the preview cap even though the redacted text is short.
    expect(artifacts()).toEqual([
      { stream: 'stdout', byte_count: 300_000, content_preview: '語'.repeat(87_381), content_truncated: 1 },
      { stream: 'stderr', byte_count: 5006, content_preview: 'TOKEN=[redacted]', content_truncated: 0 },
    ]);
  });

  test('a receipt is saved whole or not at all, and stands without the ledger', () => {
    expect(() => write({ cwd: ' ' })).toThrow('createProofReceipt: cwd is required');
    expect(() => write({ status: 'fine' as never })).toThrow('createProofReceipt: invalid status "fine"');
    getDb().exec('DROP TABLE proof_receipt_artifacts; DROP TABLE failure_ledger');
    // One byte over the cap calls for an artifact, whose table is gone; the receipt inserted just
    // before must be rolled back with it.
    expect(() => write({ stdout: 'x'.repeat(4097) })).toThrow('no such table');
    // Without output the artifact table is not touched, and the missing ledger table only causes a
    // warning.
    const failed = write({ status: 'failed' });
    // Finding this receipt alone proves that the earlier one was not kept.
    expect(listProofReceipts()).toEqual([failed]);
  });

  test('a listing narrows and orders', () => {
    write({ id: 'a', conversationId: 'c1' });
    write({ id: 'b', conversationId: 'c1', status: 'skipped' });
    // The first two receipts share a millisecond, so their order rests on the rowid; the third is
    // later.
    vi.setSystemTime(NOW + 1);
    write({ id: 'c', conversationId: 'c2', status: 'failed' });
    const ids = (filter: Parameters<typeof listProofReceipts>[0]) =>
      listProofReceipts(filter)
        .map(({ id }) => id)
        .join('');
    // Empty filters demand nothing, and a limit of 0 falls back to the default.
    expect(ids({ status: [], conversationId: '', limit: 0 })).toBe('cba');
    expect(ids({ status: ['passed', 'failed'], order: 'asc' })).toBe('ac');
    // The limit 1.9 is cut to 1, and b is the newer of the two in c1.
    expect(ids({ conversationId: 'c1', limit: 1.9 })).toBe('b');
    // Both bounds are inclusive.
    expect([ids({ sinceMs: NOW + 1 }), ids({ untilMs: NOW })]).toEqual(['c', 'ba']);
  });
});

describe('the failure ledger', () => {
  test('a repeat raises the row of the first occurrence, and another diff gets its own', () => {
    const failure = { kind: 'proof_failed', command: 'npm test', diffHash: 'd1' } as const;
    const first = recordFailure({ ...failure, conversationId: 'c1', message: 'one' });
    recordFailure({ ...failure, conversationId: 'c2', message: 'two' });
    // The empty message must not replace 'two'.
    recordFailure({ ...failure, conversationId: 'c2', message: '' });
    recordFailure({ ...failure, diffHash: 'd2', message: 'other' });

    // The empty place between the bars is the absent contract.
    expect(first.fingerprint).toBe(sha256Hex('proof_failed|npm test||d1'));
    expect(first.replaySeed).toEqual({ command: 'npm test', expectedFailureParser: 'proof_failed', diffHash: 'd1' });
    // The repeated row comes first because its two repeats moved `lastSeenAt` to `NOW + 2`, past
    // the row for d2 at `NOW`.
    expect(listFailures()).toMatchObject([
      { ...first, count: 3, message: 'two', lastSeenAt: NOW + 2, updatedAt: NOW + 2 },
      { diffHash: 'd2', count: 1 },
    ]);
    // The event names c1, the conversation of the first occurrence, although the repeats came from
    // c2.
    expect(listEvents({ type: 'failure_ledger.repeated' })[0]?.payload).toMatchObject({
      count: 3,
      conversationId: 'c1',
    });
    expect(listFailures({ kind: [] })).toEqual([]);
  });

  test('a failed gate is known by its contract alone, and other events are ignored', () => {
    // The differing commands do not enter the fingerprint of a gate failure, so both land in one
    // row.
    for (const command of ['a', 'b']) handleProofEvent({ type: 'proof.gate.failed', contractId: 'k', command });
    handleProofEvent({ type: 'proof.gate.passed' });
    expect(listFailures()).toMatchObject([{ count: 2, message: 'Proof gate failed: untrusted completion' }]);
  });
});

describe('change contracts', () => {
  const { contracts } = unexposed;
  // The padding shows that texts are trimmed; fields in `input` win over these.
  const create = (input?: Partial<ChangeContractInput>) =>
    desktop.call(contracts.create, { conversationId: ' c1 ', goal: ' Fix login ', ...input });
  beforeEach(registerContractHandlers);

  // The same steps run twice, the second time without the table, and must give the same results
  // from memory.
  test.each(['the database', 'memory'])('one is made, changed and closed for good, in %s', async (place) => {
    if (place === 'memory') getDb().exec('DROP TABLE change_contracts');
    const first = await create({ correlationId: 't1', expectedFiles: [' a.ts '], nonGoals: ['style'] });
    const second = await create({ implicit: true });
    expect(first).toMatchObject({ conversationId: 'c1', goal: 'Fix login', source: 'user', expectedFiles: ['a.ts'] });
    expect(second).toMatchObject({ source: 'implicit', createdAt: first.createdAt + 1, nonGoals: [] });
    // Without a correlation id the newest active contract is found; with one, the contract that
    // carries it.
    expect(await desktop.call(contracts.active, 'c1')).toEqual(second);
    expect(await desktop.call(contracts.active, 'c1', 't1')).toEqual(first);

    // Null clears the correlation id, and an empty list replaces the old one.
    await desktop.call(contracts.update, first.id, { correlationId: null, nonGoals: [] });
    const changed = { ...first, correlationId: undefined, nonGoals: [], updatedAt: NOW + 2 };
    // The update makes the first contract the most recently changed, which puts it ahead of the
    // second.
    expect(await desktop.call(contracts.active, 'c1')).toEqual(changed);
    await expect(desktop.call(contracts.update, first.id, { goal: ' ' })).rejects.toThrow('goal is required');

    const closed = await desktop.call(contracts.close, first.id);
    expect(await desktop.call(contracts.get, first.id)).toEqual(closed);
    // Closing is final: neither a second close nor an update is accepted.
    await expect(desktop.call(contracts.close, first.id)).rejects.toThrow(
      'only active change contracts can transition',
    );
    await expect(desktop.call(contracts.update, first.id, {})).rejects.toThrow('can be updated');
    // An unknown status in the list is passed over and does not cause an error.
    expect(await desktop.call(contracts.list, { status: ['active', 'bogus' as never] })).toEqual([second]);
    expect(await desktop.call(contracts.list, { limit: 1.7 })).toEqual([closed]);
    await expect(desktop.call(contracts.get, 'none')).rejects.toThrow('not found');
  });

  // Each pair holds one bad field and a part of the message it must cause; an error about a list
  // entry names its index.
  test.each<[object, string]>([
    [{ goal: 7 }, 'createChangeContract: goal is required'],
    [{ source: 'agent' }, 'invalid change contract source "agent"'],
    [{ nonGoals: 'x' }, 'nonGoals must be an array of strings'],
    [{ expectedFiles: ['a.ts', '  '] }, 'expectedFiles[1] must not be empty'],
  ])('%j is refused', async (input, message) => {
    await expect(create(input)).rejects.toThrow(message);
  });

  test('a duplicate id is refused, and the stored contracts stay in sight', async () => {
    const stored = await create({ id: 'k' });
    await expect(create({ id: 'k' })).rejects.toThrow('UNIQUE');
    // The failed insert must not turn the listing away from the database, where the first contract
    // still is.
    expect(await desktop.call(contracts.list)).toEqual([stored]);
  });

  test('a waiver needs its reason, which goes into the event log and the ledger', async () => {
    const { id } = await create();
    await expect(desktop.call(contracts.waive, { id, reason: ' ', waivedBy: 'Ada' })).rejects.toThrow(
      'reason is required',
    );
    const waived = await desktop.call(contracts.waive, { id, reason: 'Offline', waivedBy: 'Ada' });
    // The waiver is stamped one millisecond after the creation, though the clock has not moved.
    expect(waived).toMatchObject({ status: 'waived', closedAt: NOW + 1, waivedAt: NOW + 1, waiverReason: 'Offline' });
    expect(await desktop.call(contracts.active, 'c1')).toBeNull();
    // The array must match in length, so the refused attempt has logged nothing.
    expect(listEvents({ conversationId: 'c1' })).toMatchObject([{ type: 'proof.gate.waived', actorId: 'Ada' }]);
    expect(listFailures()).toMatchObject([{ kind: 'gate_waived', contractId: id, message: 'Offline' }]);
  });
});
