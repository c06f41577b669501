/*
 * Tests the policy store, the resolution of a call and the interface handlers together, on a
 * database from the shared test helper. Policies are written as short phrases that a helper turns
 * into input for the store. One fixed call is then decided against them, or the handlers are
 * called as the interface would call them. The tests also cover the store's switch to its copy in
 * memory, and the refusal of bad input.
 */
import { resolve } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type PolicyInput, permissions, type ToolRisk } from '#bridge';
import { getDb, setPersistenceReadOnlyMode } from '#services/db';
import { useDatabase } from '#tests/database';
import { registerPermissionsHandlers } from './handlers';
import { deletePolicy, isUsingMemoryFallback, listPolicies, upsertPolicy } from './policies';
import { resolveDecision } from './resolution';

const desktop = useDatabase();
beforeEach(registerPermissionsHandlers);

/**
 * The call under test belongs to "task" and "/folder". The two "other" places exist to show that
 * policies from elsewhere have no effect on it.
 */
const PLACES = {
  global: { scope: 'global' },
  task: { scope: 'conversation', conversationId: 'task' },
  'other-task': { scope: 'conversation', conversationId: 'other' },
  folder: { scope: 'workspace', workspacePath: '/folder' },
  'other-folder': { scope: 'workspace', workspacePath: '/other' },
};

/** From "<place> <decision> <subject>". The subject "shell" is a tool, any other a risk. */
function policy(words: string): PolicyInput {
  const [place, decision, subject] = words.split(' ');
  const subjectKind = subject === 'shell' ? 'tool' : 'risk';
  return { ...PLACES[place as keyof typeof PLACES], subjectKind, subject, decision } as PolicyInput;
}

/**
 * The path resolves to "/folder", so the folder's policies match only if both sides are compared
 * in canonical form.
 */
const decide = (...risks: ToolRisk[]) =>
  resolveDecision({ toolId: 'shell', risks, conversationId: 'task', workspacePath: '/folder/sub/..' });

// Each row gives the risks of the call, the policies in the order they are stored, and the one
// that must decide, or undefined when the user has to be asked. In the second row both denies have
// rank 5, so the older one is reported. In the seventh, the allow on "network" ranks first but
// leaves "write" uncovered, so the allow on the tool decides.
test.each<[ToolRisk[], string[], string | undefined]>([
  [['write', 'network'], ['task allow shell', 'global deny write'], 'global deny write'],
  [['write', 'network'], ['global deny network', 'global deny write'], 'global deny network'],
  [['write'], ['global deny shell', 'task deny write', 'folder deny shell'], 'task deny write'],
  [['write'], ['global allow shell', 'folder allow write'], 'folder allow write'],
  [['write'], ['other-task deny shell', 'other-folder deny write', 'global deny secret'], undefined],
  [['write', 'network'], ['global allow network'], undefined],
  [['write', 'network'], ['task allow network', 'global allow shell'], 'global allow shell'],
  [['write', 'network'], ['global allow network', 'other-task allow write'], undefined],
  [['write', 'network'], ['global allow network', 'task allow write'], 'task allow write'],
  [['read', 'network'], ['global allow network'], 'global allow network'],
  [['read', 'network'], ['global allow read'], undefined],
  [['read'], ['global allow network'], undefined],
  [['read'], ['global allow read'], 'global allow read'],
])('a call with %j under %j is decided by %s', (risks, stored, deciding) => {
  // Keyed by phrase, so that the random id of the expected policy can be looked up.
  const policies = new Map(stored.map((words) => [words, upsertPolicy(policy(words))]));
  const expected = deciding === undefined ? undefined : policies.get(deciding);
  expect(decide(...risks)).toEqual(expected && { decision: expected.decision, policyId: expected.id });
});

test('a second answer on the same subject replaces the decision of the first', () => {
  // Fixed times make it visible that a replacement moves updatedAt to 2000 and leaves createdAt at
  // 1000.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(1000);
  const first = upsertPolicy(policy('global allow shell'));
  clock.mockReturnValue(2000);
  const second = upsertPolicy(policy('global deny shell'));

  expect(second).toEqual({ ...first, decision: 'deny', updatedAt: 2000 });
  expect(listPolicies()).toEqual([second]);
  // A failed write would be caught and the copy in memory would give the same list, so this shows
  // that the database took the replacement.
  expect(isUsingMemoryFallback()).toBe(false);
});

test.each([
  ['the table is gone', () => getDb().exec('DROP TABLE permission_policies')],
  ['the database is read-only', () => setPersistenceReadOnlyMode(true)],
])('a stored deny still holds when %s', async (_, breakDatabase) => {
  const warn = vi.spyOn(console, 'warn');
  // Stored and deleted before the failure, to show that the copy does not bring back a policy that
  // is already gone.
  const removed = upsertPolicy(policy('global allow secret'));
  deletePolicy(removed.id);
  const deny = upsertPolicy(policy('global deny shell'));
  breakDatabase();

  // The first store call after the break. It must succeed from memory instead of throwing.
  const allow = upsertPolicy(policy('task allow write'));

  expect(decide('write')).toEqual({ decision: 'deny', policyId: deny.id });
  expect(await desktop.call(permissions.listPolicies)).toEqual({ policies: [deny, allow], memoryFallback: true });
  expect(deletePolicy(deny.id)).toBe(true);
  // With the deny deleted from the copy, the task's allow on "write" covers the call's one risk
  // and decides.
  expect(decide('write')?.decision).toBe('allow');
  // Later calls skip the database once the store has switched, so the warning comes once and not
  // with every call.
  expect(warn.mock.calls.filter(([text]) => text.startsWith('[permission-policies-store]'))).toHaveLength(1);
});

test('the interface adds, lists and clears policies', async () => {
  const { call } = desktop;
  // The subject comes back trimmed and the relative path absolute.
  const added = await call(permissions.addPolicy, {
    ...policy('folder deny shell'),
    subject: ' x ',
    workspacePath: 'a',
  });
  expect(added).toMatchObject({ subject: 'x', workspacePath: resolve('a') });
  for (const words of ['task allow shell', 'task deny write', 'other-task deny shell', 'global deny write']) {
    await call(permissions.addPolicy, policy(words));
  }

  // Here "write" is a tool id, while the "global deny write" stored above is about the risk.
  // Listing and removing the tool's policy must leave the risk's alone.
  await call(permissions.setGlobalPolicy, 'write', 'allow');
  expect(await call(permissions.listGlobalPolicies)).toEqual([{ toolId: 'write', decision: 'allow' }]);
  await call(permissions.setGlobalPolicy, 'write', null);
  expect(await call(permissions.listGlobalPolicies)).toEqual([]);

  expect(await call(permissions.clearConversation, 'task')).toEqual({ removed: 2 });
  await call(permissions.clearConversationPolicies, 'other');
  // Only the deny on the risk "write" is left in this scope, which proves that setting null above
  // did not remove it.
  expect(await call(permissions.clearScope, 'global')).toEqual({ removed: 1 });
  expect(await call(permissions.deletePolicy, 'unknown')).toEqual({ removed: false });
  expect(await call(permissions.listPolicies)).toEqual({ policies: [added], memoryFallback: false });
});

// Each row spoils a policy that is otherwise valid.
test.each([
  [{ scope: 'always' }, 'Invalid scope: always'],
  [{ subjectKind: 'file' }, 'Invalid subjectKind: file'],
  [{ subject: '  ' }, 'subject is required'],
  [{ decision: 'ask' }, 'Invalid decision: ask'],
  [{ scope: 'conversation', conversationId: {} }, 'conversationId is required for conversation-scoped policies'],
  [{ scope: 'workspace', workspacePath: ' ' }, 'workspacePath is required for workspace-scoped policies'],
])('a policy with %j is refused', async (fault, error) => {
  const input = { ...policy('global allow shell'), ...fault } as PolicyInput;
  // The messages lack the "upsertPolicy:" prefix of the store's own errors, so the handler's check
  // must come first.
  expect(await desktop.ask(permissions.addPolicy, input)).toEqual({ success: false, error });
  expect(listPolicies()).toEqual([]);
});
