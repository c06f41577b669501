import { readdirSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { type ApiToolCall, chat } from '#bridge';
import { createConversation } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { applyPatchTool, toolRegistry, upsertPolicy } from '#services/tools';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import * as domains from '../unbuilt-domains';
import { resolveToolCallWindows } from './windows';

vi.mock('../unbuilt-domains', { spy: true });

const desktop = useDatabase();
const worldModel = vi.mocked(domains);
const VIOLATED = { applicable: false, violations: [{ kind: 'missing', path: 'a' }] };

beforeEach(() => {
  vi.resetAllMocks();
  toolRegistry.registerNative(applyPatchTool.descriptor, applyPatchTool.handler);
  upsertPolicy({ scope: 'global', subjectKind: 'tool', subject: 'apply_patch', decision: 'allow' });
  worldModel.resolveWorldModelConfig.mockReturnValue({
    ...domains.resolveWorldModelConfig({}),
    mode: 'repair',
    repairBudget: 5,
  });
  worldModel.analyzeToolCall.mockReturnValue({});
  worldModel.verdictToolResult.mockReturnValue('verdict');
  worldModel.batchNotExecutedResult.mockReturnValue('not executed');
});

const adding = (name: string) => ({ patch: `*** Begin Patch\n*** Add File: ${name}\n*** End Patch` });

async function addFiles(...names: string[]) {
  const calls = names.map(
    (id): ApiToolCall => ({
      id,
      type: 'function',
      function: { name: 'apply_patch', arguments: JSON.stringify(adding(id)) },
    }),
  );
  const workspacePath = tempFolder();
  const { signal } = new AbortController();
  const turn = { conversationId: createConversation('m').id, model: 'm', workspacePath, signal, correlationId: 'c' };
  return { resolutions: await resolveToolCallWindows(calls, turn), files: readdirSync(workspacePath) };
}

test('a repaired call runs with the new arguments and says so', async () => {
  worldModel.validateAnalysis.mockReturnValue(VIOLATED);
  const notes = [{ kind: 'normalize-path', detail: 'a is b' }];
  worldModel.repairToolCall.mockReturnValue({ outcome: 'repaired', args: adding('b'), notes, editsUsed: 1 });
  const note = 'World model auto-corrected this call before running it: a is b.';
  expect(await addFiles('a')).toMatchObject({ resolutions: [{ note }], files: ['b'] });
  expect(desktop.received(chat.onToolCall)).toMatchObject([{ args: adding('b') }]);
  expect(worldModel.recordInterventionAndMaybeDowngrade).toHaveBeenCalledOnce();
  expect(worldModel.recordWorldModelOutcome).toHaveBeenCalledOnce();
});

test('a call that cannot be repaired never starts', async () => {
  worldModel.validateAnalysis.mockReturnValue(VIOLATED);
  expect(await addFiles('a')).toEqual({ resolutions: [{ callId: 'a', result: 'verdict' }], files: [] });
  const payload = { tool: 'apply_patch', violationKinds: ['missing'], paths: ['a'], blocked: true };
  expect(listEvents({ toolCallId: 'a' })).toMatchObject([{ type: 'world_model.verdict', payload }]);
});

test.each([
  [1, ['not executed', 'verdict'], []],
  [0, [expect.stringMatching(/^Applied/), expect.stringMatching(/^Applied/)], ['a', 'b']],
])('a violation at call %i of a batch', async (index, results, files) => {
  worldModel.rollforwardCalls.mockReturnValue({
    firstViolation: { index, toolName: 'apply_patch', verdict: VIOLATED },
  });
  expect(await addFiles('a', 'b')).toMatchObject({ resolutions: results.map((result) => ({ result })), files });
});

test('a world model that fails holds nothing back', async () => {
  for (const check of [worldModel.rollforwardCalls, worldModel.validateAnalysis]) {
    check.mockImplementation(() => {
      throw new Error('broken');
    });
  }
  expect((await addFiles('a', 'b')).files).toEqual(['a', 'b']);
});
