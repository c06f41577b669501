import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { chat, type Fields, memory, plan, session } from '#bridge';
import type { NativeTool, ToolCallContext } from '#services/base';
import {
  createConversation,
  drainPendingDocuments,
  initializeMemoryStore,
  isPlanModeActive,
  listMemoryFiles,
  shutdownMemoryStore,
} from '#services/conversations';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { createDocumentTool } from './create-document';
import { createGoalTool, getGoalTool, updateGoalTool } from './goals';
import { markChapterTool } from './mark-chapter';
import { memoryAddTool } from './memory-add';
import { enterPlanModeTool, exitPlanModeTool, updatePlanTool } from './plan';
import { viewImageTool } from './view-image';

const desktop = useDatabase();
let context: Required<Pick<ToolCallContext, 'conversationId' | 'workspacePath' | 'callId' | 'correlationId'>>;
beforeEach(() => {
  const conversationId = createConversation('model').id;
  context = { conversationId, workspacePath: tempFolder(), callId: 'call', correlationId: 'turn' };
});

const run = (tool: NativeTool, args: Fields = {}) => tool.handler(args, context);
const runForJson = async (tool: NativeTool, args?: Fields) => JSON.parse(String(await run(tool, args)));

test('plan mode is switched, and the interface told', async () => {
  expect(await run(enterPlanModeTool)).toMatch(/^Plan mode is on\./);
  expect(isPlanModeActive(context.conversationId)).toBe(true);
  expect(await run(exitPlanModeTool)).toMatch(/^Plan mode is off\./);
  expect(isPlanModeActive(context.conversationId)).toBe(false);
  expect(desktop.received(plan.onModeChanged).map(({ active }) => active)).toEqual([true, false]);
});

test("update_plan answers the task's plan", async () => {
  await run(updatePlanTool, { steps: [{ id: 'a', text: 'Read', status: 'done' }] });
  expect(await runForJson(updatePlanTool, { steps: [{ text: 'Write' }] })).toMatchObject({
    conversationId: context.conversationId,
    totals: { done: 1, pending: 1 },
  });
});

test('a goal is created, advanced by action or by status, and read', async () => {
  const { id } = await runForJson(createGoalTool, { title: 'Ship', due_date: 'May', token_budget: 10 });
  const update = (args: Fields) => runForJson(updateGoalTool, { goal_id: id, ...args });

  expect(await update({ action: 'start', token_budget: null })).toMatchObject({ tokenBudget: 10, dueDate: 'May' });
  expect(await update({ action: 'pause', status: 'done' })).toMatchObject({ lifecycleStatus: 'paused' });
  expect(await update({ action: 'record_usage', tokens_used: 10 })).toMatchObject({
    blocker: 'token-budget-exhausted',
  });
  expect(await update({ token_budget: null, time_budget_ms: 1e6 })).toMatchObject({
    tokenBudget: null,
    timeBudgetMs: 1e6,
  });
  expect(await update({ action: 'block', blocker: 'Review' })).toMatchObject({ blocker: 'Review' });
  await expect(update({ action: 'abort' })).rejects.toThrow('model authority cannot abort');
  await expect(update({ goal_id: '' })).rejects.toThrow('update_goal: "goal_id" is required.');
  const done = await update({ status: 'done' });
  expect(done).toMatchObject({ title: 'Ship', completion: 'Marked done.', lastActor: 'model' });

  expect(await runForJson(getGoalTool)).toEqual([done]);
  expect(await runForJson(getGoalTool, { goal_id: id })).toEqual(done);
  expect(await run(getGoalTool, { goal_id: 'unknown' })).toBe('null');
});

test('create_document parks and announces a body of at most 256 KiB', async () => {
  const create = (content: string) =>
    run(createDocumentTool, { name: ` ${'n'.repeat(250)}`, mimeType: 'text/plain', content });
  await expect(create('')).rejects.toThrow('requires non-empty');
  await expect(create('😀'.repeat(65_537))).rejects.toThrow('exceeds 262144 bytes (got 262148)');
  expect(await create('😀'.repeat(65_536))).toContain(`Document "${'n'.repeat(200)}" (262144 bytes, text/plain)`);

  const announced = desktop.received(chat.onDocumentCreated).map(({ document }) => document);
  expect(announced).toHaveLength(1);
  expect(drainPendingDocuments('turn')).toEqual(announced);
});

test('mark_chapter anchors a chapter at its call', async () => {
  const title = 't'.repeat(80);
  await expect(run(markChapterTool, { title: ' ' })).rejects.toThrow('requires a non-empty `title`');
  expect(await run(markChapterTool, { title: `${title} and more`, summary: ' ' })).toBe(`Chapter marked: "${title}"`);
  expect(desktop.received(session.onChapterMarked)).toMatchObject([
    { chapter: { title, summary: null, anchorMessageId: 'call' } },
  ]);
});

test('memory_add saves a memory with its task as the source', async () => {
  await initializeMemoryStore();
  onTestFinished(shutdownMemoryStore);
  expect(await run(memoryAddTool, { content: 'Likes tea' })).toBe('Saved to memory.');
  expect(listMemoryFiles()).toMatchObject([{ body: 'Likes tea', sourceConversationId: context.conversationId }]);
  expect(desktop.received(memory.onAdded)).toMatchObject([{ content: 'Likes tea' }]);
});

describe('view_image', () => {
  function file(path: string, size: number): string {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
    truncateSync(path, size);
    return path;
  }

  test('describes an image of the workspace or of the artifacts', async () => {
    const photo = file(join(context.workspacePath, '..Photo.PNG'), 20_971_520);
    const artifact = file(join(desktop.userData, 'artifacts', 'a.jpg'), 3);
    expect(await run(viewImageTool, { path: '..Photo.PNG', description: ' a cat ' })).toBe(
      `Image at ${photo} (20971520 bytes, image/png). a cat`,
    );
    expect(await run(viewImageTool, { path: artifact })).toBe(`Image at ${artifact} (3 bytes, image/jpeg).`);
  });

  test.each([
    [' ', '"path" is required'],
    ['.png', 'extension "(none)" is not a supported image format. Allowed: .png, .jpg, .jpeg, .gif, .webp, .bmp.'],
    ['../a.png', 'is outside the workspace'],
    ['link.png', 'is outside the workspace'],
    ['missing.png', 'cannot stat'],
    ['folder.png', 'is not a regular file'],
    ['folder.png/huge.gif', 'file is 20971521 bytes (>20971520)'],
  ])('refuses %j', async (path, reason) => {
    file(join(context.workspacePath, 'folder.png', 'huge.gif'), 20_971_521);
    symlinkSync(file(join(tempFolder(), 'private'), 3), join(context.workspacePath, 'link.png'));
    await expect(run(viewImageTool, { path })).rejects.toThrow(reason);
  });
});
