/*
 * Tests the side chat, the plan, and the artifacts and sources panels against a provider whose
 * replies are scripted in advance. A hold inside a reply or a bridge call stops the work halfway,
 * so that a test can switch panels or tasks, or change data, at exactly that point. Results are
 * checked twice where it matters: in the panel, and through bridge calls that read what was
 * stored.
 */
import { describe, expect, test } from 'vitest';
import { chat, conversation, plan } from '#bridge';
import { hold } from '#tests/view';
import { usePanelView } from './fixtures/panel-view';

const { view, open, show, select, newTask, panel, button, toasts } = usePanelView();

/**
 * Goes through the bridge, so the turn starts without any typing in the page.
 */
const ask = (conversationId: string) =>
  view.call(chat.send, { conversationId, content: 'Go', model: view.provider.model });

describe('the side chat', () => {
  const input = () => panel().getByPlaceholder('Side message (Enter to send');
  // Returns the polling expectation itself; the caller adds the matcher and awaits it.
  const entries = () => expect.poll(() => panel().locator('article p').allTextContents());
  const threadId = () => view.page.evaluate(() => localStorage.getItem('oskavel.sidechat.conversationId') ?? '');
  // Reads the stored messages, which do not depend on what the panel shows.
  const stored = async (id: string) => (await view.call(conversation.getMessages, id)).map(({ content }) => content);
  const idle = () => panel().locator('[role=log][aria-busy=false]').waitFor();

  async function send(text: string): Promise<void> {
    await input().fill(text);
    await input().press('Enter');
  }

  // Waits until the input has left the page. What is there on return must then have been kept
  // outside the input.
  async function lookAway(): Promise<void> {
    await show('files');
    await input().waitFor({ state: 'detached' });
  }

  test('keeps every round and the typed text while the user looks elsewhere, and is the same after a restart', async () => {
    const pause = hold();
    const tool = { call: 'get_goal' };
    // One message leads to three provider rounds: text with a tool call, a tool call alone, and
    // the final text. The middle round adds no paragraph, so the entries show two replies.
    view.provider.script(['First look.', tool], tool, ['Nearly', pause, ' there.']);
    const task = await newTask();
    await open(task, 'sidechat');
    await input().click();
    await (await view.compose('にほん')).confirm('日本');
    // The Enter that confirms a composition must not send the message.
    expect(view.sent(chat.send)).toEqual([]);

    await send('Why?');
    await entries().toEqual(['Why?', 'First look.', 'Nearly']);
    await lookAway();
    await show('sidechat');
    await entries().toEqual(['Why?', 'First look.', 'Nearly']);
    // A reply is still running, so this text has to stay in the field unsent. The checks below
    // find it there, and a single send.
    await send('and now?');
    await lookAway();
    pause.release();
    // The reply ends while the panel is away, so its arrival has to be read from storage.
    await expect.poll(async () => stored(await threadId())).toContain('Nearly there.');
    await show('sidechat');
    await entries().toEqual(['Why?', 'First look.', 'Nearly there.']);
    expect(await input().inputValue()).toBe('and now?');
    expect(view.sent(chat.send)).toHaveLength(1);

    await view.restart();
    await select(task);
    await entries().toEqual(['Why?', 'First look.', 'Nearly there.']);
    expect(await view.call(conversation.get, await threadId())).toMatchObject({ title: 'Side chat' });
  });

  test('a thread that is extracted during a reply starts clean, and the former one keeps what was typed', async () => {
    const pause = hold();
    // In order: the task's own reply, the reply to "Old", which breaks off after the pause, and
    // the reply to "x". The refusal below is left for the former thread when it asks again.
    view.provider.script('```js\nlet a;\n```', ['Slow', pause, { drop: true }], 'Answered.');
    view.provider.script({ status: 400, message: 'Broken' });
    const task = await newTask();
    await ask(task);
    await open(task, 'sidechat');
    await send('Old');
    await entries().toEqual(['Old', 'Slow']);
    const former = await threadId();
    // Typed but not sent when the thread is replaced, so it has to end up as the draft of the
    // former thread.
    await input().fill('Unsent');

    await view.page.getByRole('button', { name: 'Extract' }).click();
    await entries().toEqual([expect.stringContaining('let a;')]);
    await send('x');
    await entries().toEqual([expect.stringContaining('let a;'), 'x', 'Answered.']);
    await idle();
    pause.release();
    await expect.poll(toasts).toContainEqual(expect.stringContaining('Broken'));
    // The error belongs to the former thread. It may appear as a toast, but not as an alert in the
    // new one.
    expect(await panel().getByRole('alert').count()).toBe(0);
    // The first message is the extracted code, so the slice leaves the new exchange.
    expect((await stored(await threadId())).slice(1)).toEqual(['x', 'Answered.']);
    await expect.poll(async () => (await view.call(conversation.getDraft, former)).text).toBe('Unsent');
  });

  test('a failed send gives its text back only when it was not stored, and a deleted thread is replaced', async () => {
    view.provider.script({ status: 400, message: 'No such model' });
    await open(await newTask(), 'sidechat');
    // The bridge refuses this send before anything is stored, so the text comes back whole, with
    // its trailing space. The scripted 400 remains for the second try.
    view.refuseNext(chat.send, 'The disk is full');
    await send('Keep me ');
    await panel().getByRole('alert').getByText('The disk is full').waitFor();
    await idle();
    expect(await input().inputValue()).toBe('Keep me ');
    await entries().toEqual([]);

    await input().press('Enter');
    await panel().getByRole('alert').getByText('No such model').waitFor();
    await idle();
    // This time the message was stored before the provider refused. It stands in the thread, and
    // giving the text back as well would invite a duplicate.
    await entries().toEqual(['Keep me']);
    expect(await input().inputValue()).toBe('');

    await input().fill('Next');
    await lookAway();
    // Deleted behind the panel's back. On return a new thread takes its place, and the typed text
    // must still be there.
    await view.call(conversation.delete, await threadId());
    await show('sidechat');
    await panel().getByText('Ephemeral thread').waitFor();
    await expect.poll(() => input().inputValue()).toBe('Next');
  });

  test('"new" during a reply starts an empty thread that can be used at once', async () => {
    // The first reply stalls, so the new thread has to work without waiting for its end.
    view.provider.script(['Slow', { stall: true }], 'Quick.');
    await open(await newTask(), 'sidechat');
    await send('Old');
    await entries().toEqual(['Old', 'Slow']);
    await button('new').click();
    await entries().toEqual([]);
    await send('Fresh');
    await entries().toEqual(['Fresh', 'Quick.']);
  });
});

describe('the plan', () => {
  const box = (number: number) => panel().getByRole('textbox', { name: `Step ${number}` });
  const stepsOf = async (task: string) =>
    (await view.call(plan.get, task)).steps.map(({ text, status }) => `${text} ${status}`);

  async function plannedTask(): Promise<string> {
    const task = await newTask();
    // Each id equals the original text, so later updates can name the same step after its text has
    // changed.
    await view.call(plan.update, task, { steps: ['Read', 'Edit'].map((text) => ({ id: text, text })) });
    return task;
  }

  test('an edit outlives the changes of the model and a switch of the task, and undoes none of them', async () => {
    const [task, other] = [await plannedTask(), await newTask()];
    await open(task, 'plan');
    await box(2).fill('');
    // "Write tests" is typed in three parts. After each part the model sends its own version of
    // the plan, with step 2 still called "Edit" and a new status for both steps. The typed text
    // has to survive all three.
    for (const [typed, status] of Object.entries({ Write: 'in_progress', ' te': 'pending', sts: 'done' })) {
      await view.page.keyboard.type(typed);
      const steps = ['Read', 'Edit'].map((id) => ({ id, text: id, status }));
      view.provider.script({ call: 'update_plan', args: { steps } }, 'Noted.');
      await ask(task);
      // Once step 1 shows the new status, the model's change has reached the panel and the next
      // part may be typed.
      await expect.poll(() => panel().getByLabel('Status of step 1').inputValue()).toBe(status);
    }
    // Nothing is saved while the field is still being edited; the switch of the task below does
    // that.
    expect(view.sent(plan.update)).toEqual([]);
    await select(other);
    await expect.poll(() => stepsOf(task)).toEqual(['Read done', 'Write tests done']);
    // Just the edited step is sent, without a status. With the status of an earlier moment the
    // save could undo the model's "done".
    expect(view.sent(plan.update)).toEqual([[task, { replace: false, steps: [{ id: 'Edit', text: 'Write tests' }] }]]);
  });

  test('Enter saves unless it ends a composition, and approval spares a step that has not been seen', async () => {
    const task = await plannedTask();
    await view.call(plan.enterMode, task);
    await open(task, 'plan');
    await box(1).fill('');
    await (await view.compose('にほん')).confirm('日本');
    expect(view.sent(plan.update)).toEqual([]);
    await view.page.keyboard.press('Enter');
    await expect.poll(() => stepsOf(task)).toEqual(['日本 pending', 'Edit pending']);

    // Holds the approval on its way, which leaves time for a step to arrive that the user has not
    // seen.
    const held = view.holdNext(plan.update);
    await button('Approve all').click();
    await held.arrived;
    expect(await button('Reject').isDisabled()).toBe(true);
    await view.call(plan.update, task, { steps: [{ text: 'Late' }] });
    held.release();
    await expect.poll(toasts).toEqual(['Plan approved']);
    // The two steps on screen at the click are done, and the late one is still pending.
    expect(await stepsOf(task)).toEqual(['日本 done', 'Edit done', 'Late pending']);
    expect(await view.call(plan.isModeActive, task)).toBe(false);
  });

  test('a rejection empties the plan and leaves plan mode on', async () => {
    const task = await plannedTask();
    await view.call(plan.enterMode, task);
    await open(task, 'plan');
    await button('Reject').click();
    await panel().getByText('No plan yet').waitFor();
    // Unlike an approval, a rejection does not end plan mode.
    expect([await stepsOf(task), await view.call(plan.isModeActive, task)]).toEqual([[], true]);
  });

  test('a task whose messages do not come never shows the plan of the one before', async () => {
    const [first, second] = [await plannedTask(), await newTask()];
    await view.call(plan.enterMode, first);
    await open(second, 'plan');
    await select(first);
    await button('Approve all').waitFor();
    // Set after the first task is on screen, so it catches the messages of the second.
    const held = view.holdNext(conversation.getMessages);
    // Not awaited yet, because the messages it needs are held until the refusal below.
    const selected = select(second);
    await held.arrived;
    await panel().getByText('No plan yet').waitFor();
    held.refuse('The disk is gone');
    await selected;
    await view.page.getByText('The disk is gone').waitFor();
    expect(await panel().getByRole('textbox').count()).toBe(0);
  });
});

test('the activity feed follows a turn, and a source can be dropped', async () => {
  const pause = hold();
  view.provider.script({ call: 'get_goal' }, [{ reasoning: 'Twelve chars' }, pause, 'Done.']);
  const task = await newTask();
  await open(task, 'artifacts');
  await panel().getByText('No artifacts yet').waitFor();
  // Awaited only after the release: the reply pauses in the middle, and waiting here would block
  // the test.
  const turn = ask(task);
  // "Twelve chars" has 12 characters, and at four to a token the estimate is 3.
  await panel().getByText('~3 reasoning', { exact: true }).waitFor();
  await panel().getByRole('listitem').getByText('internal:get_goal').waitFor();
  pause.release();
  await turn;
  await panel().getByText('thinking…').waitFor({ state: 'detached' });

  await show('sources');
  // Puts the attachment straight into the store, so no file has to be chosen in a dialog.
  await view.inPage(({ useChatStore }) =>
    useChatStore
      .getState()
      .addAttachments([
        { name: 'notes.txt', kind: 'text', mimeType: 'text/plain', size: 1536, content: 'Notes', previewText: 'Notes' },
      ]),
  );
  // 1536 bytes divided by 1024 is 1.5.
  await panel().getByText('1.5 KB').hover();
  await button('Remove notes.txt').click();
  await panel().getByText('No sources yet').waitFor();
});
