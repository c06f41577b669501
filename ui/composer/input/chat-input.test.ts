/*
 * Drives the composer in the real interface and checks three places against each other: what the
 * field holds, what the stored draft holds, and what was sent to the back end. The tests hold back
 * or refuse single calls through `view`, so that a task switch, further typing or a closing window
 * falls between a request and its answer. The order of those steps is the point of each such test:
 * the hold or refusal has to be in place before the key that causes the call.
 */
import { describe, expect, test } from 'vitest';
import { chat, conversation, loops, plan, settings, slash, TURN_ALREADY_ACTIVE, turn } from '#bridge';
import { hold } from '#tests/view';
import { useComposerView } from './fixtures/composer-view';

const { view, field, open, ready, select, newTask, type, press, button, shown, holds, idle, prompts } =
  useComposerView();

/**
 * Reads the draft from the back end instead of the field, and polls because a save follows the
 * typing. An id of null stands for the draft of the new-task screen.
 */
const storedDraft = (id: string | null) => expect.poll(async () => (await view.call(conversation.getDraft, id)).text);

test('Enter sends, Shift+Enter breaks the line, and an input method keeps its Enter', async () => {
  await open();
  // With an empty field there is nothing to send, so this Enter must leave no trace in the prompts
  // checked below.
  await press('Enter');
  await type('one');
  await press('Shift+Enter');
  // The word is confirmed inside the input method, which must neither send the text nor break the
  // line.
  await (await view.compose('にほん')).confirm('日本');
  await holds('one\n日本');
  expect(prompts()).toEqual([]);
  await press('Enter');
  await holds('');
  await shown('Done.');
  await type('on');
  await holds('on');
  // The list is compared as a whole, so this also shows that the prompt went out once and that
  // "on" stayed behind as the next draft.
  expect(prompts()).toEqual(['one\n日本']);
});

test('the field keeps the focus while a draft loads', async () => {
  await open();
  // As long as this answer is held the draft counts as not loaded, which makes the field
  // read-only. Nobody clicks the field again afterwards, so the typing below only arrives if the
  // focus never left.
  const draft = view.holdNext(conversation.getDraft);
  await press('Control+n');
  await draft.arrived;
  await expect.poll(() => field().isEditable()).toBe(false);
  draft.release();
  await expect.poll(() => field().isEditable()).toBe(true);
  await type('here');
  await holds('here');
});

test('typing goes to the field from the start, and after a click on "New task"', async () => {
  await view.open();
  // Matches only when the field itself is focused and writable at once; either of them alone would
  // let the typing below go astray.
  const isReady = () => field().and(view.page.locator(':focus:read-write')).waitFor();
  await isReady();
  await button('New task').click();
  await view.page.getByRole('heading', { name: 'New conversation' }).waitFor();
  await isReady();
  // The blank matters: if "New task" had kept the focus, it would press that button again.
  await type('a b');
  await holds('a b');
  await view.page.locator('[data-task-status=Ready]').waitFor();
});

describe('nothing typed is lost', () => {
  // Three commands that fail for different reasons: the name is unknown, the feature is off, or
  // there is no conversation to work on. The text has to survive each of them.
  test.each([
    ['/etc/hosts is wrong', 'Unknown slash command: /etc/hosts'],
    ['/loop tidy up', 'Loops are off. Enable them in Settings → Loops.'],
    ['/Compact', 'No active conversation.'],
  ])('to the command %s', async (text, notice) => {
    await open();
    await type(text);
    await press('Enter');
    await shown(notice);
    await holds(text);
  });

  test('to the memory shortcut', async () => {
    await open();
    // "# Title" becomes the description, while "two\nthree" has to stay in the draft.
    await field().fill('# Title\ntwo\nthree');
    await button('Remember').click();
    await expect.poll(() => view.page.getByLabel('Description').inputValue()).toBe('Title');
    await storedDraft(null).toBe('two\nthree');
  });

  test('to a refused send, a seed, a send from elsewhere or a window that closes', async () => {
    const id = await newTask();
    await open(id);
    // The refusal has to leave "mine" in the draft, and the send from elsewhere that follows must
    // not clear it either.
    view.refuseNext(chat.send, TURN_ALREADY_ACTIVE);
    await type('mine');
    await press('Enter');
    await shown(TURN_ALREADY_ACTIVE);
    await view.inPage(({ useChatStore }) => useChatStore.getState().sendMessage('Accept the proposal'));
    // Without this the field would still have the focus from typing, and the check after the seed
    // would prove nothing.
    await field().blur();
    await view.inPage(({ useUiStore }) => useUiStore.getState().seedComposeDraft('Fix this'));
    await view.page.locator('[data-chat-input]:focus').waitFor();
    await storedDraft(id).toBe('mine\n\nFix this');
    // The page waits for an answer to its first key when it closes.
    const late = hold();
    // The save is carried out at once, but its answer is held, so the window closes while the page
    // still waits for it. What was typed after the first key must reach the back end all the same.
    view.answer(conversation.setDraft, (...args) => view.call(conversation.setDraft, ...args).finally(() => late.wait));
    await type(' now');
    await view.page.goto('about:blank');
    await storedDraft(id).toBe('mine\n\nFix this now');
    late.release();
    // After a restart the text can only come from what was stored.
    await view.restart();
    await field().waitFor();
    await select(id);
    await holds('mine\n\nFix this now');
  });

  test('to a draft that cannot be saved', async () => {
    await open();
    // A failed save blocks sending until a retry succeeds, while the text itself remains.
    view.refuseNext(conversation.setDraft, 'The disk is full');
    await type('a');
    await shown(/could not be saved.*The disk is full/);
    expect(await button('Send').isDisabled()).toBe(true);
    await button('Retry draft save').click();
    await storedDraft(null).toBe('a');
    expect(await button('Send').isEnabled()).toBe(true);
  });

  test('to browsing earlier prompts', async () => {
    const [id, other] = [await newTask('first', 'second'), await newTask()];
    // 184 characters without a line break, so the rows come from wrapping alone. After `fill` the
    // caret is at the end, and the first ArrowUp has to move it instead of recalling a prompt.
    const paragraph = 'a paragraph that wraps '.repeat(8);
    await open(id);
    await field().fill(paragraph);
    await press('ArrowUp');
    await holds(paragraph);
    await press('Control+Home', 'ArrowUp');
    await holds('second');
    // The second ArrowUp has nothing older to go to and stays on "first".
    await press('ArrowUp', 'ArrowUp');
    await holds('first');
    // The first ArrowDown returns to "second", the next one leaves the browsing and uncovers the
    // draft.
    await press('ArrowDown', 'ArrowDown');
    await holds(paragraph);
    // The caret needs to be on the first row, not at its very start.
    await press('Control+Home', 'ArrowRight', 'ArrowUp');
    await holds('second');
    await press('Escape');
    await holds(paragraph);

    // Switching tasks while a recalled prompt covers the draft must not write that prompt into the
    // draft.
    await press('Control+Home', 'ArrowUp');
    await select(other);
    await holds('');
    await select(id);
    await holds(paragraph);
    await storedDraft(id).toBe(paragraph);

    await press('Control+Home', 'ArrowUp', 'Enter');
    await holds('');
    expect(prompts()).toEqual(['second']);
  });
});

describe('commands', () => {
  test('/compact shows its summary, and leaves what was typed meanwhile', async () => {
    await open(await newTask('first', 'second'));
    view.provider.otherwise('The gist of it');
    const compacting = view.holdNext(conversation.compact);
    await type('/compact');
    // The second Enter comes while the first command is still running, and must not start another.
    await press('Enter', 'Enter');
    await field().fill('next');
    await press('Enter');
    compacting.release();
    await shown('Conversation compacted.');
    await shown('The gist of it');
    await holds('next');
    // One compaction and no prompt: the Enter on "next" was ignored too, because the draft was
    // still busy.
    expect([view.sent(conversation.compact).length, prompts()]).toEqual([1, []]);
  });

  test('/fork clears only the draft that it came from', async () => {
    const [id, other] = [await newTask('first'), await newTask()];
    // Both drafts hold the same text, so clearing whichever task is open when the answer comes
    // would show up here.
    await view.call(conversation.setDraft, other, { text: '/fork' });
    await open(id);
    const forking = view.holdNext(conversation.fork);
    await type('/fork');
    await press('Enter');
    await select(other);
    forking.release();
    await shown('Forked conversation.');
    await storedDraft(id).toBe('');
    await holds('/fork');
  });

  test('/loop hands over what it has read, and keeps the text when that fails', async () => {
    await view.call(settings.set, { loopsEnabled: true });
    const conversationId = await newTask();
    await open(conversationId);
    view.refuseNext(loops.create, 'Too many');
    await type('/loop 5m tidy');
    await press('Enter');
    await shown('Create loop failed: Too many');
    await holds('/loop 5m tidy');
    // "5m" has become 300 seconds and is no longer part of the task's text.
    expect(view.sent(loops.create)).toEqual([
      [{ mode: 'interval', intervalSeconds: 300, tasks: ['tidy'], conversationId }],
    ]);
  });

  test('a stored command is sent as its prompt, and leaves when the turn starts', async () => {
    // The answer repeats the name and the rest as they were passed, so the final prompt shows that
    // "/Check  the diff" was read as "check" and "the diff".
    view.answer(slash.resolve, ({ name, rest }) => ({ name, description: '', prompt: `Please ${name} ${rest}` }));
    await open();
    const sending = view.holdNext(chat.send);
    await type('/Check  the diff');
    await press('Enter');
    await sending.arrived;
    await holds('/Check  the diff');
    sending.release();
    await holds('');
    expect(prompts()).toEqual(['Please check the diff']);
  });
});

describe('plan mode', () => {
  // Steps from the default permissions through the whole cycle. Each notice is awaited before the
  // next key, since a change of mode can wait for the back end.
  async function cycleToPlan(): Promise<void> {
    for (const mode of ['Auto-review', 'Full access', 'Plan mode']) {
      await press('Shift+Tab');
      await shown(`Mode: ${mode}`);
    }
  }

  test('is the task’s own, and is gone after it has been left', async () => {
    await open(await newTask());
    await cycleToPlan();
    await view.page.getByRole('button', { name: 'Exit & Execute' }).click();
    await ready();
    await type('go');
    await press('Enter');
    // The prompt is exactly "go", so leaving plan mode has also ended its preamble.
    await expect.poll(prompts).toEqual(['go']);
  });

  test('goes from the new-task screen to the task, and its preamble only with the first prompt', async () => {
    await open();
    await cycleToPlan();
    await shown('Plan mode · Shift+Tab to toggle');
    await type('go');
    await press('Enter');
    await shown('Done.');
    await idle();
    // The conversation id is taken from the call, because the task only comes into being with this
    // first prompt.
    const [[{ conversationId, content }]] = view.sent(chat.send) as [Parameters<typeof chat.send.pack>];
    expect(content).toMatch(/^\[PLAN MODE.*\]\n\ngo$/);
    expect(await view.call(plan.isModeActive, conversationId!)).toBe(true);
    await ready();
    // Sends the recalled prompt. Getting a bare "go" shows that the preamble was neither recalled
    // with it nor added again.
    await press('ArrowUp', 'Enter');
    await expect.poll(() => prompts()[1]).toBe('go');
  });
});

test('during a turn the text is a follow-up, which keeps its id when it is tried again', async () => {
  // The stall keeps the turn running, so the composer stays in its follow-up state for the rest of
  // the test.
  view.provider.script(['Working', { stall: true }]);
  await open(await newTask());
  await type('go');
  await press('Enter');
  await shown('Working');
  await button('Choose Steer or Queue').click();
  await view.page.getByRole('menuitemradio', { name: 'Queue' }).click();
  await ready();

  view.refuseNext(turn.queue, 'Not now.');
  // Outside a turn this line would open the memory editor; during one it goes out unchanged.
  await type('# as typed');
  await press('Enter');
  await shown('Not now. Your draft is still editable.');
  await button('Queue this turn').click();
  await holds('');
  const [first, second] = view.sent(turn.queue);
  expect(first).toMatchObject([{ input: [{ type: 'text', text: '# as typed' }] }]);
  // Equal in every field, the id included, so that a retry can be recognised as the same
  // follow-up.
  expect(second).toEqual(first);

  await button('Stop current turn').click();
  await expect.poll(() => view.sent(turn.interrupt)).toHaveLength(1);
});

test('a word is composed undisturbed while a turn streams', async () => {
  // 2001 steps at 10 ms each last about twenty seconds, longer than the composition below takes.
  view.provider.script({ steps: ['Working', ...Array(2000).fill(' on')], paceMs: 10 });
  await open(await newTask());
  await type('go\n');
  await shown('Working');
  const word = await view.compose('に');
  for (const text of ['にほ', 'にほん', 'にほんご']) {
    // Gives several pieces of the answer time to arrive between two changes of the word. A write
    // to the field in that time would break up the composition.
    await view.page.waitForTimeout(100);
    await word.change(text);
    await holds(text);
  }
  await word.confirm('日本語');
  await holds('日本語');
  expect([view.sent(turn.steer), view.sent(turn.queue)]).toEqual([[], []]);
});
