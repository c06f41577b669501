/*
 * Checks that fillSlots leaves no slot exported by a service domain empty, and that the clean-ups
 * it installs make the verification domain forget a deleted task. Each test calls fillSlots
 * itself. The second one reads the same three memories before and after the clean-ups, so the
 * change from true to false is owed to them.
 */
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { isRecord } from '#services/base';
import { createConversation, deletionCleanUps } from '#services/conversations';
import * as verification from '#services/verification';
import { useDatabase } from '#tests/database';
import { tempFolder, writeFiles } from '#tests/temp';
import { fillSlots } from './slots';

useDatabase();

test('every slot is filled', async () => {
  // The folder is read relative to the working directory, while the imports are relative to this
  // file. A new domain is covered without an entry here.
  const domains = readdirSync('services');
  const exported = await Promise.all(domains.map((domain) => import(`../services/${domain}/index.ts`)));
  fillSlots();

  // A slot is known by its shape: an exported record whose filled is exactly false. Collecting
  // names makes a failure list the slots that were forgotten.
  const empty = exported
    .flatMap(Object.values)
    .flatMap((value) => (isRecord(value) && value.filled === false ? [value.name] : []));
  expect(empty).toEqual([]);
});

test('the clean-ups of a deleted task drop its observations, its budget and its goal ledger', async () => {
  fillSlots();
  const task = { conversationId: createConversation('m').id, workspaceRoot: tempFolder() };
  const { conversationId, workspaceRoot } = task;
  const turn = { ...task, correlationId: 'c', signal: new AbortController().signal, maxRounds: 5, atRoundCap: false };
  const addA = { patch: '*** Begin Patch\n*** Add File: a.c\n*** End Patch' };
  const addB = { title: 'Add b', targets: [], predicates: [{ kind: 'file-exists', path: 'b.c' } as const] };
  const remembered = async () => [
    verification.validateArgs('apply_patch', addA, task).violations[0]?.evidence.includes('Last observed'),
    verification.isWorldModelTurnDowngraded(conversationId),
    (await verification.runFollowThroughCheck(turn)).continue,
  ];

  // With a.c on disk, a patch that adds it again is a violation. After the clean-ups the violation
  // must still be reported, only without the observation in its evidence: no violation would give
  // undefined, which does not equal false.
  writeFiles(workspaceRoot, { 'a.c': '' });
  verification.recordWorldModelOutcome(task, { toolName: 'apply_patch', args: addA, result: '', status: 'done' });
  verification.recordInterventionAndMaybeDowngrade(conversationId, 1, 'call', 'apply_patch', 'c');
  verification.recordExtractedGoals(conversationId, [addB], workspaceRoot);
  expect(await remembered()).toEqual([true, true, true]);
  // The task itself stays, since without its goals an empty ledger could not be told from a full one.
  for (const cleanUp of deletionCleanUps.get()) cleanUp(conversationId);
  expect(await remembered()).toEqual([false, false, false]);
});
