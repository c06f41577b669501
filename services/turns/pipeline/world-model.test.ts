/*
 * Sends `apply_patch` calls through `resolveToolCallWindows` against a temporary workspace that
 * starts with just src/a.c, and checks which of them the world model repairs, refuses or lets
 * pass. Each test begins with the same file and policy, and each run opens its own conversation,
 * so interventions counted in one do not weigh on the next. The tests compare the first word of
 * each result and, where it matters, the files and events left behind.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type ApiToolCall, chat, type Fields } from '#bridge';
import { createConversation } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { patchSettings } from '#services/settings';
import { applyPatchTool, toolRegistry, upsertPolicy } from '#services/tools';
import { repairToolCall, rollforwardCalls, validateArgs } from '#services/verification';
import { useDatabase } from '#tests/database';
import { tempFolder, writeFiles } from '#tests/temp';
import { resolveToolCallWindows } from './windows';

// The real functions stay in place and are only watched, until a test swaps one for a failing one.
vi.mock('#services/verification', { spy: true });

const desktop = useDatabase();
let workspacePath: string;

beforeEach(() => {
  vi.resetAllMocks();
  toolRegistry.registerNative(applyPatchTool.descriptor, applyPatchTool.handler);
  upsertPolicy({ scope: 'global', subjectKind: 'tool', subject: 'apply_patch', decision: 'allow' });
  workspacePath = tempFolder();
  writeFiles(workspacePath, { 'src/a.c': 'old\n' });
});

const update = (path: string) => `*** Update File: ${path}\n-old\n+new`;
const argsOf = (body: string) => ({ patch: `*** Begin Patch\n${body}\n*** End Patch` });

/** Answers the beginning of each result: the error's code, or the first word. */
async function run(...bodies: string[]) {
  const calls = bodies.map(
    (body, index): ApiToolCall => ({
      id: `call-${index}`,
      type: 'function',
      function: { name: 'apply_patch', arguments: JSON.stringify(argsOf(body)) },
    }),
  );
  const { signal } = new AbortController();
  const turn = { conversationId: createConversation('m').id, model: 'm', workspacePath, signal, correlationId: 'c' };
  const resolutions = await resolveToolCallWindows(calls, turn);
  // A result that begins with `{"error":"batch_not_executed"` gives `batch_not_executed`, and one
  // that begins with `Applied` gives `Applied`.
  return resolutions.map(({ result }) => /^(?:\{"error":")?(\w+)/.exec(result)?.[1]);
}

// The workspace has src/a.c but no a.c. By default the path is repaired, while `verify` or a
// budget of 0 leaves only the refusal. With `off` nothing checks the call, and the patch tool
// fails by itself. `OFF` in capitals gives the same result as no setting.
test.each<[Fields, string]>([
  [{}, 'Applied'],
  [{ workspaceWorldModel: 'OFF' }, 'Applied'],
  [{ workspaceWorldModel: 'verify' }, 'world_model_precondition_failed'],
  [{ worldModelRepairBudget: 0 }, 'world_model_precondition_failed'],
  [{ workspaceWorldModel: 'off' }, 'Error'],
])('with the settings %j a wrong path gives %s', async (settings, result) => {
  patchSettings(settings);
  expect(await run(update('a.c'))).toEqual([result]);
  expect(listEvents({ type: 'world_model.downgrade' })).toEqual([]);
});

test('a batch that a later call spoils does not start', async () => {
  expect(await run('*** Delete File: src/a.c', update('src/a.c'))).toEqual([
    'batch_not_executed',
    'world_model_precondition_failed',
  ]);
  // The deletion was valid by itself, so the file is still there only because the whole batch was
  // held back.
  expect(readdirSync(join(workspacePath, 'src'))).toEqual(['a.c']);
  expect(listEvents({ toolCallId: 'call-1' })).toMatchObject([
    { type: 'world_model.verdict', payload: { batch: true, batchSize: 2, violationIndex: 1, paths: ['src/a.c'] } },
  ]);
});

test('the first call of a batch is left to its own gate, and is announced as repaired', async () => {
  expect(await run(update('a.c'), '*** Add File: b.c')).toEqual(['Applied', 'Applied']);
  expect(desktop.received(chat.onToolCall)[0]?.args).toEqual(argsOf('*** Update File: src/a.c\n@@\n-old\n+new'));
});

// Without the batch check, the first call still meets its own gate and is repaired. Without
// validation or repair it runs with the wrong path, and the tool reports the error.
test.each([
  ['the batch check', rollforwardCalls, 'Applied'],
  ['the validation', validateArgs, 'Error'],
  ['the repair', repairToolCall, 'Error'],
])('when %s fails, the calls go on', async (_, step, first) => {
  vi.mocked(step).mockImplementation(() => {
    throw new Error('broken');
  });
  expect(await run(update('a.c'), '*** Add File: b.c\n+b')).toEqual([first, 'Applied']);
  expect(readFileSync(join(workspacePath, 'b.c'), 'utf8')).toBe('b\n');
});
