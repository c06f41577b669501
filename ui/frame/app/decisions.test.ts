/*
 * Tests the dialogs in which the agent waits for the user: approvals of tool calls, and questions.
 * Some requests are only pushed to the page by `askApproval` and `askQuestion`; others come from a
 * scripted turn whose tool call really waits, and only those give the model a tool result. What
 * the user decided is read from the requests sent back. Both dialogs disregard input that comes
 * too soon after earlier input, so the tests call `rest` before a deliberate key or click and use
 * `quickHands` for a hasty one.
 */
import { describe, expect, test } from 'vitest';
import { app, askUser, chat, tools } from '#bridge';
import { useFrameView } from './fixtures/frame-view';

const { view, open, rest, newTask, startTurn, askApproval, askQuestion, button, dialog, focusedText, toasts } =
  useFrameView();

const approval = () => dialog('Allow this action?');
const question = () => dialog('Question from agent');
const decisions = () => view.sent(tools.respondToApproval).flat();
const answers = () => view.sent(askUser.respond).map(([{ answer }]) => answer);
/**
 * What the model was last told about a tool call. It is undefined until a request with a tool
 * result has gone out, so callers poll it.
 */
const lastToolResult = () => view.provider.chats.at(-1)?.messages.findLast(({ role }) => role === 'tool')?.content;

/** Real input that bears the times of quick hands, so that a slow machine makes no pause between two of them. */
async function quickHands() {
  // The events go through the browser's debugging protocol because it accepts a timestamp with
  // each of them.
  const session = await view.page.context().newCDPSession(view.page);
  let timestamp = 0;
  function next() {
    // The first event takes the current time in seconds, and each later one is a millisecond after
    // the last, however long the test really waited. The six events of "fix" are thus followed by
    // the next key one millisecond later, even if a dialog was opened in between.
    timestamp = timestamp ? timestamp + 0.001 : Date.now() / 1000;
    return { timestamp };
  }
  return {
    async type(text: string) {
      for (const key of text) {
        // The code of the upper-case character equals the virtual key code for letters, digits and
        // the space, such as 70 for "f"; other characters would need a table.
        const press = { key, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) };
        await session.send('Input.dispatchKeyEvent', { type: 'keyDown', text: key, ...press, ...next() });
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press, ...next() });
      }
    },
    // `x` and `y` are the corner of a bounding box, and the 9 pixels move the pointer inside it. A
    // `clickCount` of 2 marks the second half of a double click.
    async click({ x, y }: { x: number; y: number }, clickCount: number) {
      for (const type of ['mousePressed', 'mouseReleased'] as const) {
        await session.send('Input.dispatchMouseEvent', {
          type,
          x: x + 9,
          y: y + 9,
          button: 'left',
          clickCount,
          ...next(),
        });
      }
    },
  };
}

describe('approvals', () => {
  test('an allowed tool asks in a chip from then on, unless it is destructive or would not be seen', async () => {
    const [task, other] = [await newTask('Fix login'), await newTask('Nightly loop')];
    await open(task);
    await askApproval('first', { conversationId: task });
    expect(await approval().innerText()).toMatch(/Task: Fix login.*Github \/ create_issue.*Network.*Flaky test/s);
    expect(await focusedText()).toBe('Deny');
    await button('Allow').click();
    await approval().waitFor({ state: 'detached' });
    expect(decisions()).toEqual([{ callId: 'first', decision: 'allow', scope: 'once' }]);

    // "first" was already decided and is not asked again, and the doubled "chip" is queued once.
    // The tool is now allowed to ask in a chip, but "elsewhere" belongs to a task that is not open
    // and "destructive" carries a risk, so both go to the dialog.
    await askApproval('first', { conversationId: task });
    await askApproval('chip', { conversationId: task });
    await askApproval('chip', { conversationId: task });
    await askApproval('elsewhere', { conversationId: other });
    await askApproval('destructive', { risks: ['destructive', 'sandboxBypass'] });
    const queues = () =>
      view.inPage(({ useInlineApprovalsStore }) => {
        const { queue, modalQueue } = useInlineApprovalsStore.getState();
        return [queue, modalQueue].map((requests) => requests.map(({ callId }) => callId));
      });
    expect(await queues()).toEqual([['chip'], ['elsewhere', 'destructive']]);
    await approval().getByText('Task: Nightly loop').waitFor();

    await view.push(tools.onApprovalResolved, { callId: 'elsewhere' });
    expect(await approval().innerText()).toMatch(/Background work.*Destructive\s+sandboxBypass/s);
    expect(await approval().getByRole('option', { name: 'This conversation' }).isDisabled()).toBe(true);
    // The end of a call takes its request away as well, found by `callId`, although the dialog
    // showed it as background work without a task.
    const ended = { conversationId: other, callId: 'destructive', result: '', duration: 1 };
    await view.push(chat.onToolCallResult, { ...ended, status: 'denied' });
    expect(await queues()).toEqual([['chip'], []]);
  });

  test('a real call comes back after a reload, survives a refused answer, and runs once it is allowed', async () => {
    const task = await newTask();
    // The output, "dewolla", does not occur in the command, so finding it in the tool result
    // proves that the command ran.
    view.provider.script({ call: 'shell_command', args: { command: 'echo allowed | rev' } }, 'Done');
    await open(task);
    await startTurn(task);
    await approval().waitFor();
    await open();
    await approval().getByText('Oskavel / shell_command').waitFor();

    // After the refusal the dialog stays with its error, and the chosen scope stays too: the
    // second click sends "conversation" without choosing it again.
    view.refuseNext(tools.respondToApproval, 'The disk is full');
    await approval().getByLabel('Decision scope:').selectOption('This conversation');
    await button('Allow').click();
    await approval().getByRole('alert').getByText('The disk is full').waitFor();
    await button('Allow').click();
    await expect.poll(lastToolResult).toContain('dewolla');
    expect(decisions()).toMatchObject([{ scope: 'conversation' }, { scope: 'conversation' }]);
  });

  test('hasty hands decide nothing, and the focus returns to where they were', async () => {
    await open();
    const { keyboard } = view.page;
    const field = view.page.getByLabel('Message Oskavel');
    await field.and(view.page.locator(':read-write')).click();
    const typist = await quickHands();
    await typist.type('fix');
    // The arguments carry the id, so the dialog's text tells which of the three requests is in
    // front.
    for (const callId of ['a', 'b', 'c']) await askApproval(callId, { args: { callId } });
    await approval().waitFor();
    // By its timestamps this is the same burst of typing as "fix". The focus is on Deny by now,
    // where a space would press the button, so the keys must neither decide nor reach the field.
    await typist.type(' it now');
    expect([await field.inputValue(), decisions()]).toEqual(['fix', []]);

    await rest();
    // Measured once, because the next request puts its Allow in the same place. The second half of
    // the double click therefore falls on the button for "b" and must be ignored.
    const [clicker, allow] = [await quickHands(), (await button('Allow').boundingBox())!];
    await clicker.click(allow, 1);
    await approval().getByText('"b"').waitFor();
    await clicker.click(allow, 2);
    await rest();
    expect(decisions()).toMatchObject([{ callId: 'a' }]);

    // A held key repeats only after a delay.
    await keyboard.down('Enter');
    await approval().getByText('"c"').waitFor();
    await rest();
    await keyboard.down('Enter');
    await keyboard.up('Enter');
    await rest();
    expect(decisions()).toMatchObject([{ callId: 'a' }, { callId: 'b', decision: 'deny' }]);

    await keyboard.press('Escape');
    await approval().waitFor({ state: 'detached' });
    expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);
  });

  test('the rest of a double click does not confirm what lay beneath', async () => {
    await open();
    await view.inPage(({ confirmAction }) => void confirmAction('Delete it?'));
    // Measured before the approval covers it, so the later clicks can aim at the spot directly.
    const confirm = (await dialog('Delete it?').getByRole('button').last().boundingBox())!;
    await askApproval('above');
    await button('Allow').click();
    await approval().waitFor({ state: 'detached' });
    // Counts as the second half of the click that allowed the request, and falls on the button
    // just uncovered. Only the fresh click after it may confirm.
    await (await quickHands()).click(confirm, 2);
    expect(await dialog('Delete it?').count()).toBe(1);
    await (await quickHands()).click(confirm, 1);
    await dialog('Delete it?').waitFor({ state: 'detached' });
  });

  test('hands that type into an embedded page decide nothing', async () => {
    await open();
    // Keys typed into the frame's textarea raise no events in the outer document, so the dialog
    // cannot learn from them that someone is typing.
    await view.page.evaluate(() => {
      const page = document.body.appendChild(document.createElement('iframe')).contentDocument!;
      page.body.appendChild(page.createElement('textarea')).focus();
    });
    const typist = await quickHands();
    await typist.type('fix');
    await askApproval('unread');
    await approval().waitFor();
    await typist.type(' it');
    expect([await focusedText(), decisions()]).toEqual(['Deny', []]);
  });

  test('no toast covers the buttons of a tall request in a small window', async () => {
    await view.resize({ width: 800, height: 600 });
    await open();
    await askApproval('tall', { args: { files: Array(80).fill('a.txt') } });
    // Five messages of growing length, up to 800 characters, against a request that lists 80
    // files. The lower edge of the toasts must stay above Allow.
    for (const count of [20, 40, 60, 80, 100]) await view.push(app.onError, { message: 'Failed. '.repeat(count) });
    const toasts = (await view.page.locator('[data-above-overlays]').boundingBox())!;
    expect(toasts.y + toasts.height).toBeLessThan((await button('Allow').boundingBox())!.y);
  });

  test('the focus cannot leave the dialog, and the end of 5 MB can be read', async () => {
    await open();
    // Each line has 16 characters, so 320,000 of them make 5,120,000 before the dangerous last
    // line.
    await askApproval('large', { args: { patch: `${'+ one more line\n'.repeat(320_000)}rm -rf ~` } });
    await view.page.mouse.click(20, 20);
    for (let presses = 0; presses < 9; presses++) {
      await view.page.keyboard.press('Tab');
      expect(await approval().evaluate((shown) => shown.contains(document.activeElement))).toBe(true);
    }
    const args = approval().locator('pre');
    await args.press('End');
    const endShows = () =>
      args.evaluate((box) => {
        // Two things have to hold: the last element lies within the visible box, and the text
        // really ends with the last line, not with a shortened form.
        const [end, frame] = [box.lastElementChild!, box].map((element) => element.getBoundingClientRect());
        return end!.bottom <= frame!.bottom && box.textContent.endsWith('line\nrm -rf ~');
      });
    await expect.poll(endShows).toBe(true);
    expect(decisions()).toEqual([]);
  });
});

describe('questions', () => {
  const options = [{ label: 'A1' }, { label: 'A2', preview: '# Second' }, { label: 'A3', description: 'The third' }];
  const asking = (multiSelect: boolean) => ({
    call: 'ask_user_question',
    args: { question: 'Which?', header: 'Twenty letters wide!', options, multiSelect },
  });

  test('a half-answered question stays when another arrives, and nothing typed is lost', async () => {
    const task = await newTask();
    view.provider.script(asking(true), 'Thanks');
    await open(task);
    await startTurn(task);
    const { keyboard } = view.page;
    await question().getByRole('checkbox', { name: 'A3' }).click();
    // The header is cut to 12 characters: "Twenty letters wide!" becomes "Twenty lette".
    expect(await question().innerText()).toMatch(/^Twenty lette\n\d+s · multi-select/);
    // The repeated id must be queued once, behind the question that is already half answered.
    await askQuestion('b');
    await askQuestion('b');
    await keyboard.press('ArrowUp');
    await question().getByRole('heading', { name: 'Second' }).waitFor();
    // From A2 the keys go up to A1, tick it, and then go down past A2 and A3 to the field for a
    // free answer. The result lists the choices in the order they were made, with the spaces
    // around "x" and "n" trimmed.
    for (const key of ['ArrowUp', 'Space', 'ArrowDown', 'ArrowDown', 'ArrowDown']) await keyboard.press(key);
    await keyboard.type(' x \n');
    await keyboard.press('Tab');
    await keyboard.type(' n ');
    await question().getByRole('button', { name: 'Send' }).click();
    await expect.poll(lastToolResult).toBe('A3, A1, x — n');

    await question().getByText('Open it?').waitFor();
    await rest();
    for (const key of ['Tab', 'Tab']) await keyboard.press(key);
    expect(await focusedText()).toBe('Cancel');
    await keyboard.press('Enter');
    await question().waitFor({ state: 'detached' });
    expect(answers().slice(1)).toEqual([{ kind: 'cancelled' }]);
    // The back end never asked that one.
    await expect.poll(toasts).toEqual([expect.stringContaining('not delivered')]);
  });

  test('a single choice is sent by a click or by Enter, and a blank answer is not', async () => {
    await open();
    const { keyboard } = view.page;
    await askQuestion('a');
    // Notes of spaces alone are dropped: the expected answer has no field for them.
    await question().getByPlaceholder('Optional notes').fill('  ');
    await question().getByRole('radio', { name: 'Decline' }).click();
    await askQuestion('b');
    await rest();
    for (const key of ['Space', 'ArrowDown', 'ArrowDown']) await keyboard.press(key);
    // Nothing has been written, so no answer may go out and the question must stay. The keys after
    // it go back up and choose "Open URL" with Enter.
    await question().getByRole('button', { name: 'Send' }).click();
    for (const key of ['ArrowUp', 'ArrowUp', 'Enter']) await keyboard.press(key);
    await expect
      .poll(answers)
      .toEqual(['Decline', 'Open URL'].map((label) => ({ kind: 'single', label, header: 'Link' })));
  });

  test('a question goes when its turn is stopped', async () => {
    const task = await newTask();
    view.provider.script(asking(false));
    await open(task);
    await startTurn(task);
    await question().waitFor();
    // The back end withdraws the question, so closing it must neither send an answer nor raise a
    // toast about one that was not delivered.
    await view.call(chat.cancel, task);
    await question().waitFor({ state: 'detached' });
    expect([answers(), await toasts()]).toEqual([[], []]);
  });
});
