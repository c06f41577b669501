/*
 * Records calls through the tool registry and checks both traces they leave: the row in the
 * database, read back through the store or the bridge, and the events in the log. The two differ
 * on purpose, as the row keeps arguments and results with their secrets and the events do not.
 * Some tests damage the tables directly to show that recording and reading carry on.
 */
import { beforeEach, expect, test } from 'vitest';
import { type ToolCallRecord, tools } from '#bridge';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { registerToolsHandlers } from '../registry/handlers';
import { toolRegistry } from '../registry/registry';
import { getToolCall } from './store';

const desktop = useDatabase();
beforeEach(registerToolsHandlers);

const CALL = {
  toolId: 'run',
  name: 'run',
  conversationId: 'task',
  args: {},
  startedAt: 100,
  status: 'running',
} as const;

/**
 * Each call starts at 100 in the task "task" unless the fields say otherwise, and "turn" is its
 * correlation id.
 */
function start(id: string, fields: Partial<ToolCallRecord> = {}): void {
  toolRegistry.recordCallStart({ ...CALL, id, ...fields }, 'turn');
}

const eventOf = (type: string) => listEvents({}).find((event) => event.type === type);

test('a call leaves its row whole, and events without the secrets', async () => {
  const args = { command: 'API_KEY=sk-one deploy', env: { OPTIONS: '--password=sk-two' } };
  // The secret is over 3000 characters long, so a preview cut before the redaction could lose the
  // closing quote. The expected preview still ends in "deployed", which shows that the redaction
  // came first.
  const result = `{"password": "sk-three ${'x'.repeat(3000)}"} deployed`;
  start('c', { args });
  toolRegistry.recordCallEnd('c', { status: 'done', result, finishedAt: 130, correlationId: 'turn' });

  expect(await desktop.call(tools.getRecentCalls)).toEqual([
    { ...CALL, id: 'c', args, status: 'done', result, finishedAt: 130, durationMs: 30 },
  ]);
  const links = { conversationId: 'task', correlationId: 'turn', toolCallId: 'c', entityId: 'run' };
  expect(eventOf('tool.call.started')).toMatchObject({ ...links, actorKind: 'model', redaction: 'preview' });
  expect(eventOf('tool.call.completed')).toMatchObject({
    ...links,
    redaction: 'preview',
    payload: { approvalSource: 'none', resultPreview: '{"password": "[redacted]"} deployed', errorPreview: null },
  });
  // A second end with an error puts a secret into the other preview, so the search below covers
  // arguments, results and errors.
  toolRegistry.recordCallEnd('c', { status: 'error', error: 'bad token: sk-four' });
  expect(JSON.stringify(listEvents({}))).not.toContain('sk-');
});

// Exactly 4096 characters fit. One more cuts the text to 4080 and adds the mark. An emoji takes
// two UTF-16 units, so in the last row 1 + 2 × 2039 = 4079 is the longest cut that splits no pair.
test.each([
  ['x'.repeat(4096), 'x'.repeat(4096)],
  ['x'.repeat(4097), `${'x'.repeat(4080)}… (truncated)`],
  [`x${'😀'.repeat(3000)}`, `x${'😀'.repeat(2039)}… (truncated)`],
])('a long result is stored as a well-formed preview (%#)', (result, stored) => {
  start('c');
  toolRegistry.recordCallEnd('c', { status: 'done', result });
  expect(getToolCall('c')?.result).toBe(stored);
});

test('later ends and starts overwrite the row, but keep its approval source and parent', () => {
  const kept = { approvalSource: 'modal', parentCallId: 'parent' };
  // The call ends at 50 but started at 100, so the duration is held at zero instead of going
  // negative.
  const ended = { ...CALL, ...kept, id: 'c', finishedAt: 50, durationMs: 0 };
  // The error is longer than the cap on results, and is expected back whole.
  const error = 'e'.repeat(5000);
  start('c', { parentCallId: 'parent' });
  toolRegistry.recordCallEnd('c', { status: 'done', result: 'first', approvalSource: 'modal' });
  toolRegistry.recordCallEnd('c', { status: 'error', error, finishedAt: 50 });
  expect(getToolCall('c')).toEqual({ ...ended, status: 'error', error });
  // An empty result is still a given one: it is stored as such, and the success clears the earlier
  // error.
  toolRegistry.recordCallEnd('c', { status: 'done', result: '', finishedAt: 50 });
  expect(getToolCall('c')).toEqual({ ...ended, status: 'done', result: '' });
  // Starting again clears the result, the finish time and the duration.
  start('c', { startedAt: 200 });
  expect(getToolCall('c')).toEqual({ ...CALL, ...kept, id: 'c', startedAt: 200 });
});

// Approvals record their own denials, so a second event here would count them twice.
test.each([
  [undefined, 'warning'],
  ['none', 'warning'],
  ['plan-mode', undefined],
  ['modal', undefined],
])('a denial with the source %s is logged here as %s', (approvalSource, severity) => {
  start('c');
  toolRegistry.recordCallEnd('c', { status: 'denied', approvalSource });
  expect(eventOf('tool.call.denied')?.severity).toBe(severity);
});

test('a call goes on when its row cannot be written', () => {
  // Without the table no row is found at the end of the call, yet both events are still recorded
  // from what the caller passed in.
  getDb().exec('DROP TABLE tool_calls');
  start('c');
  toolRegistry.recordCallEnd('c', { status: 'done', result: 'fine' });
  expect(eventOf('tool.call.started')?.entityId).toBe('run');
  expect(eventOf('tool.call.completed')?.payload.resultPreview).toBe('fine');
  expect(toolRegistry.getRecentCalls()).toEqual([]);
});

test("a task's history comes in pages that do not overlap", async () => {
  // All calls start at the same time, so only the id orders them. The ids have equal length, which
  // makes text order match numeric order.
  const ids = Array.from({ length: 502 }, (_, index) => `c${1000 + index}`);
  for (const id of ids) start(id);
  start('elsewhere', { conversationId: 'other' });
  getDb().exec("UPDATE tool_calls SET args_json = '{' WHERE id = 'c1000'");
  const page = (limit: number, offset: number) => desktop.call(tools.getCallsForConversation, 'task', limit, offset);

  // The limit of 1000 is cut to 500, so the second page, from offset 500, holds the remaining two.
  const calls = [...(await page(1000, 0)), ...(await page(500, 500))];
  expect(calls.map(({ id }) => id)).toEqual(ids.toReversed());
  expect(calls.at(-1)?.args).toEqual({});
  // A limit of zero is not positive and falls back to the usual 200.
  expect(await page(0, 0)).toHaveLength(200);
  for (const offset of [-1, 1.5, null as never]) {
    await expect(page(10, offset)).rejects.toThrow('Invalid tool history offset');
  }
  await expect(desktop.call(tools.getCallsForConversation, '')).rejects.toThrow('conversationId is required');
});
