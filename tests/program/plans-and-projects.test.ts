/*
 * Fills two conversations with a project, a chapter, plans and a goal, restarts the program on the
 * same folder, and reads everything back. Deleting one conversation at the end shows what goes
 * with it and what the other one keeps.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { expect, it } from 'vitest';
import { conversation, plan, projects, session } from '#bridge';
import { launchProgram } from '#tests/running';

it('keeps projects, chapters, plans with the same step ids and an exhausted goal over a restart', async () => {
  const first = await launchProgram();
  // The path has a trailing slash and a space: the name becomes 'My App' and the slug 'my-app'.
  const project = await first.call(projects.ensureForPath, '/code/My App/');
  // One conversation gets the project when it is created, the other is assigned later; both ways
  // have to last.
  const a = await first.call(conversation.create, 'm', { projectId: project.id });
  const b = await first.call(conversation.create, 'm');
  await first.call(projects.assignConversation, b.id, project.id);
  await first.call(projects.setPinned, project.id, true);
  const chapter = await first.call(session.markChapter, {
    conversationId: a.id,
    title: 'Setup',
    anchorMessageId: 'm1',
  });

  // The ids are the same in both plans and the texts differ, so steps kept by id alone would
  // overwrite each other.
  const stepsOf = (taskId: string) => ['1', '2'].map((id) => ({ id, text: `${id} of ${taskId}` }));
  for (const { id } of [a, b]) await first.call(plan.update, id, { steps: stepsOf(id) });
  await first.call(plan.enterMode, a.id);
  // The two plan updates are announced in order. Entering plan mode adds no third event, as the
  // lengths must match.
  await expect
    .poll(() => first.received(plan.onUpdated))
    .toMatchObject([{ conversationId: a.id }, { conversationId: b.id }]);
  expect(await first.received(session.onChapterMarked)).toEqual([{ conversationId: a.id, chapter }]);

  // No request creates a goal: only tools do.
  const db = new Database(join(first.userData, 'oskavel.db'));
  // The row is written from the test process while the program runs, with a budget of 1000 tokens.
  db.prepare(
    `INSERT INTO goals (id, conversation_id, title, status, token_budget, created_at, updated_at)
     VALUES ('g', ?, 'Ship', 'open', 1000, 1, 1)`,
  ).run(a.id);
  db.close();
  expect(await first.call(plan.goalTransition, a.id, { goalId: 'g', action: 'start' })).toMatchObject({
    lastActor: 'user',
  });
  // Usage that just reaches the budget is enough to exhaust it: 1000 of 1000 blocks the goal, and
  // the last actor changes from 'user' to 'system'.
  await first.call(plan.goalTransition, a.id, { goalId: 'g', action: 'record_usage', tokensUsed: 1000 });
  await first.stop();

  const second = await launchProgram({ userData: first.userData });
  for (const { id } of [a, b]) expect((await second.call(plan.get, id)).steps).toMatchObject(stepsOf(id));
  expect((await second.call(plan.listAllState)).flatMap(({ goals }) => goals)).toMatchObject([
    { lifecycleStatus: 'blocked', blocker: 'token-budget-exhausted', lastActor: 'system', tokenUsed: 1000 },
  ]);
  expect(await second.call(plan.isModeActive, a.id)).toBe(true);
  expect(await second.call(projects.list)).toMatchObject([{ name: 'My App', slug: 'my-app', pinned: true }]);
  expect(await second.call(conversation.get, b.id)).toMatchObject({ projectId: project.id });
  expect(await second.call(session.listChapters, a.id)).toEqual([chapter]);

  // Chapters, plan and goal of the deleted conversation are gone, while the other's steps with the
  // same ids remain.
  await second.call(conversation.delete, a.id);
  expect(await second.call(session.listChapters, a.id)).toEqual([]);
  expect(await second.call(plan.listAllState)).toMatchObject([{ conversationId: b.id, planSteps: stepsOf(b.id) }]);
});
