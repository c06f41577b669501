import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { chat, conversation, session, snip, tasks, tools, turn } from '#bridge';
import { tempFolder } from '#tests/temp';
import { hold } from '#tests/view';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, open, newTask, type, press, button, shown } = useComposerView();

const status = (label: string) => view.page.locator(`[data-task-status="${label}"]`).waitFor();
const toggleDetails = () => view.page.getByRole('button', { name: /Details$/ }).click();
const toneOf = (text: string | RegExp) => view.page.getByText(text).getAttribute('data-tone');

async function runningTask(): Promise<string> {
  const id = await newTask();
  view.provider.script(['So far', hold()]);
  await open(id);
  await type('Go\n');
  await shown('So far');
  return id;
}

describe('the status', () => {
  test('counts each waiting approval of the task once', async () => {
    const conversationId = await newTask();
    await open(conversationId);
    const request = {
      toolId: 'shell_command',
      name: 'shell_command',
      serverId: 'internal',
      providerKind: 'native' as const,
      risks: [],
      args: {},
      conversationId,
    };
    await view.push(tools.onApprovalRequired, { ...request, callId: 'a' });
    await view.inPage(({ useInlineApprovalsStore: store }) => store.setState({ queue: store.getState().modalQueue }));
    await view.push(tools.onApprovalRequired, { ...request, callId: 'other', conversationId: 'other' });
    await status('Waiting for approval');
    await view.push(tools.onApprovalRequired, { ...request, callId: 'b' });
    await status('Waiting for approval (2)');
  });

  test.each([
    [140_000, '70% ctx', 'warning'],
    [179_000, '90% ctx', 'error'],
  ])('shows %i of 200,000 tokens as "%s"', async (tokens, label, tone) => {
    const conversationId = await newTask();
    await view.inBackEnd(
      ({ conversations, settings }, { conversationId, tokens }) => {
        const customModels = settings
          .readSetting('customModels')
          .map((model) => ({ ...model, contextWindow: 200_000 }));
        settings.patchSettings({ customModels });
        conversations.saveMessage({ id: conversationId, conversationId, role: 'tool', content: 'four'.repeat(tokens) });
      },
      { conversationId, tokens },
    );
    await open(conversationId);
    await toggleDetails();
    expect(await toneOf(label)).toBe(tone);
  });

  test('tells of silence, polls only while its details are open, and ends quietly at Escape', async () => {
    await view.page.clock.install();
    const conversationId = await runningTask();
    await toggleDetails();
    await expect.poll(() => view.sent(snip.stats)).not.toEqual([]);
    await view.page.clock.fastForward(12_000);
    expect(await toneOf(/^1\ds since last chunk$/)).toBe('warning');

    await toggleDetails();
    view.requests.length = 0;
    await view.page.clock.fastForward(60_000);
    await view.page.getByRole('textbox', { name: 'Message Oskavel' }).press('Escape');
    await status('Cancelled');
    await shown('So far [cancelled]');
    expect(view.sent(turn.interrupt)).toMatchObject([[{ conversationId }]]);
    expect(view.sent(snip.stats)).toEqual([]);
    expect(await view.inPage(({ useToastStore }) => useToastStore.getState().history)).toEqual([]);
  });
});

test('chapters are listed and searched, and Escape in the search leaves the turn running', async () => {
  const conversationId = await runningTask();
  const [anchor] = await view.call(conversation.getMessages, conversationId);
  for (const [title, summary] of [['Notes', 'On the schema'], ['Old schema'], ['Schema'], ['Tests']] as const) {
    await view.call(session.markChapter, { conversationId, title, summary, anchorMessageId: anchor!.id });
  }
  await view.page.getByRole('navigation', { name: 'Session chapters' }).getByText('Tests').waitFor();

  const jumper = view.page.getByRole('dialog', { name: 'Jump to chapter' });
  await press('Control+g');
  await jumper.getByRole('combobox').pressSequentially('sch');
  await expect
    .poll(() => jumper.getByRole('option').allTextContents())
    .toEqual(['Schema', 'Old schema', 'NotesOn the schema']);
  await press('ArrowUp');
  expect(await jumper.getByRole('option', { selected: true }).textContent()).toContain('Notes');
  await press('Escape');
  await jumper.waitFor({ state: 'detached' });
  expect(view.sent(turn.interrupt)).toEqual([]);
  await view.call(chat.cancel, conversationId);
});

test('the chapter search leaves Ctrl+Shift+G to Review, and Ctrl+G to the terminal', async () => {
  const conversationId = await newTask();
  await view.call(session.markChapter, { conversationId, title: 'Start', anchorMessageId: 'first' });
  const jumper = view.page.getByRole('dialog', { name: 'Jump to chapter' });
  await open();
  const reachesBrowser = await view.page.evaluate(() =>
    document.body.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'g', ctrlKey: true, bubbles: true, cancelable: true }),
    ),
  );
  expect(reachesBrowser).toBe(false);

  await open(conversationId);
  await button('Start').waitFor();
  await press('Control+Alt+g', 'Control+Shift+G');
  expect(await jumper.count()).toBe(0);
  await expect.poll(() => view.inPage(({ useUiStore }) => useUiStore.getState().activeTool)).toBe('review');

  await press('Control+j');
  await view.page.locator('[data-terminal-id] textarea').press('Control+g');
  expect(await jumper.count()).toBe(0);

  await button('Start').press('Control+g');
  await jumper.waitFor();
});

test('the chapter list jumps to a chapter', async () => {
  const conversationId = await newTask();
  await view.call(session.markChapter, { conversationId, title: 'Start', anchorMessageId: 'first' });
  await view.inBackEnd(({ conversations }, conversationId) => {
    for (let n = 0; n < 30; n++) {
      conversations.saveMessage({ id: `row-${n}`, conversationId, role: 'user', content: `Row ${n}` });
    }
  }, conversationId);
  await open(conversationId);
  await shown('Row 29');
  const top = async () => (await view.page.locator('[data-chapter-id]').boundingBox())?.y ?? -1;
  expect(await top()).toBeLessThan(0);
  await button('Start').click();
  await expect.poll(top).toBeGreaterThan(0);
});

test('a dropped file becomes a tile that can be removed', async () => {
  await open(await newTask());
  const file = join(tempFolder(), 'notes.txt');
  writeFileSync(file, 'x'.repeat(1024));
  const browser = await view.page.context().newCDPSession(view.page);
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    browser.send('Input.dispatchDragEvent', {
      type,
      x: 600,
      y: 400,
      data: { items: [], files: [file], dragOperationsMask: 1 },
    });
  await drag('dragEnter');
  await drag('dragOver');
  await shown('Drop files to attach');
  await drag('drop');
  await shown('Text file · 1 KB');
  await button('Remove attachment').click();
  await view.page.getByRole('region', { name: 'Attachments' }).waitFor({ state: 'detached' });
});

test('a spawned task is listed once and opened, and a fork leads back to its source', async () => {
  const sourceConversationId = await newTask();
  await view.call(conversation.updateTitle, sourceConversationId, 'Origin');
  await open(sourceConversationId);
  const { conversationId } = await view.call(conversation.fork, { sourceConversationId });
  const spawned = {
    taskId: 't',
    sourceConversationId,
    conversationId,
    title: 'Child',
    tldr: null,
    worktreePath: null,
    branch: 'b',
  };
  await view.push(tasks.onSpawned, spawned);
  await view.push(tasks.onSpawned, spawned);
  await view.page.getByRole('complementary', { name: 'Spawned tasks' }).getByText('Child').click();
  await button('Forked from: Origin').click();
  await view.page.getByRole('heading', { name: 'Origin', exact: true }).waitFor();
});
