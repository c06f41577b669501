/*
 * Tests the activity popover through a real page: events for tool calls are pushed in, and the
 * rows, cards and prompts that follow are checked. Each test begins with openTask, whose start and
 * end functions are bound to the new conversation. A call must be started before it is ended, as
 * the result event carries only the call's id and not its tool.
 */
import { expect, test } from 'vitest';
import { chat, type ToolCallEvent, type ToolCallResultEvent, tools } from '#bridge';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, open, newTask, select, field, ready, type, press, holds, button, shown, prompts } = useComposerView();

const popover = () => view.page.getByRole('dialog', { name: 'Turn activity' });
/**
 * Leaving out expanded matches rows in either state.
 */
const headers = (name: RegExp, expanded?: boolean) => popover().getByRole('button', { name, expanded });

/** Opens a new task, and answers how to start and end calls in it. */
async function openTask() {
  const conversationId = await newTask();
  await open(conversationId);
  // The empty title makes a header fall back on the tool name, which is what several tests look
  // for. The fields passed to start are spread last and so override these defaults.
  const call = { serverId: 'internal', title: '', risks: [], providerKind: 'native' as const, args: {} };
  const start = (callId: string, toolName: string, fields?: Partial<ToolCallEvent>) =>
    view.push(chat.onToolCall, { conversationId, ...call, callId, toolName, startedAt: Date.now(), ...fields });
  const end = (callId: string, result: string, status: ToolCallResultEvent['status'] = 'success') =>
    view.push(chat.onToolCallResult, { conversationId, callId, result, status, duration: 1_241_000 });
  return { start, end };
}

test('three like calls fold into a group, and a failed one stands open until the user closes it', async () => {
  const { start, end } = await openTask();
  await start('hidden', 'read_file', { transcriptHidden: true });
  // Each call gets its own path, so that a single row can be found by its summary, as with
  // path="d".
  for (const id of 'abcd') await start(id, 'read_file', { title: 'Read file', risks: ['read'], args: { path: id } });
  for (const id of 'abc') await end(id, 'Text');
  await end('d', 'No such file', 'error');
  await end('hidden', '');
  await button(/^Tool activity/)
    .filter({ hasText: '4 activities' })
    .getByLabel('tool error')
    .click();

  // The three successes reach the group threshold, and their time is the sum: 3 × 1,241,000 ms is
  // 3,723 s, or 62m 3s. The failed call stays out of the group.
  await headers(/3 calls.*62m 3s/, false).waitFor();
  await shown('No such file');
  await headers(/path="d"/, true).click();
  // The popover is closed and opened again, to show that the user's choice outlives it.
  await press('Escape', 'Enter');
  await headers(/path="d"/, false).waitFor();
  await select(await newTask());
  await popover().waitFor({ state: 'detached' });
});

test('three agents of one role are three rows, before and after the result', async () => {
  const { start, end } = await openTask();
  const agents = Array(3).fill({ role: 'researcher' });
  await start('run', 'multi_agent_run', { args: { tasks: agents } });
  await button(/^Tool activity/).click();
  await expect.poll(() => headers(/running RESEARCHER/).count()).toBe(3);

  // Only the middle agent fails. Its row opens by itself, so the error shows without a click,
  // while the two rows that are done start closed.
  await end('run', JSON.stringify({ results: agents.with(1, { role: 'researcher', error: 'Timed out' }) }));
  await shown('Timed out');
  expect(await headers(/RESEARCHER/).count()).toBe(3);
  await headers(/done RESEARCHER/)
    .first()
    .click();
  await shown('(no output)');
});

test('results of the wrong shape break neither a card nor the composer', async () => {
  const { start, end } = await openTask();
  // The inner loop changes the tool each time, so no like calls stand side by side to be folded: 3
  // results × 3 tools give 9 separate cards.
  for (const result of ['null', '{"results":[null]}', '{"status":{}}']) {
    for (const tool of ['multi_agent_run', 'tool_search', 'pr_patch_propose']) {
      await start(tool + result, tool);
      await end(tool + result, result);
    }
  }
  await button(/^Tool activity/).click();
  await expect.poll(() => popover().locator('[data-tool-call-id]').count()).toBe(9);
  await press('Escape');
  await ready();
  await type('Still here');
  await holds('Still here');
});

test("a proposal's edit survives scrolling, and its buttons leave the draft alone", async () => {
  const { start, end } = await openTask();
  await type('Half a thought');
  await start('patch', 'pr_patch_propose');
  await end('patch', JSON.stringify({ id: 'p1', status: 'pending', patch: '+old' }));
  // Sixty different names keep the calls from grouping and make the list longer than its view.
  for (let n = 0; n < 60; n++) await start(`${n}`, `tool_${n}`);
  await button(/^Tool activity/).click();
  await popover().getByRole('textbox', { name: 'Patch proposal' }).fill('+new');
  // The wheel acts where the pointer is, so the pointer must be over the list first.
  await popover().hover();
  await view.page.mouse.wheel(0, 10_000);
  await headers(/tool_59/).waitFor();
  // The first plain call is gone from the page, so the list does drop entries out of view, and the
  // patch card is there only because it is kept.
  expect(await headers(/tool_0/).count()).toBe(0);

  await button('Send edit').click();
  await shown('Done.');
  await button('Send').waitFor();
  await button('Accept…').click();
  await expect
    .poll(prompts)
    .toEqual(['Update PR patch proposal p1 to this exact patch:\n\n+new', 'Accept PR patch proposal p1.']);
  expect(await field().inputValue()).toBe('Half a thought');
});

test('a history that cannot be read says so, and can be read again', async () => {
  // Set before the task opens, so that the first read of the history is the one that fails.
  view.refuseNext(tools.getCallsForConversation, 'The ledger is locked');
  await openTask();
  await button(/^Tool activity/).click();
  await shown('No turn activity in this conversation yet.');
  await button('Retry history').click();
  await popover().getByRole('alert').waitFor({ state: 'detached' });
});
