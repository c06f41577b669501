/*
 * Drives the transcript in a real page through a scripted provider and a bridge whose calls can be
 * held, answered or refused. Most of what is tested is about position and time: the tests measure
 * pixels over several frames, and hold the provider's text to look at a state that would otherwise
 * pass at once. Helpers at the top create tasks, push approval requests and read back the
 * decisions that were sent. Each test makes its own tasks.
 */
import { describe, expect, test } from 'vitest';
import { type ApprovalRequest, conversation, memory, research, session, tools } from '#bridge';
import { hold } from '#tests/view';
import { useTranscriptView } from '../fixtures/transcript-view';

const { view, transcript, composer, button, text, clipboard, newTask, open, select, send } = useTranscriptView();

const chips = () => view.page.getByRole('group', { name: /^Approval needed/ });
const decisions = () => view.sent(tools.respondToApproval).flat();
/**
 * The distance in pixels from the end of the view to the end of the content. Zero means that the
 * newest line is in view; rounding absorbs fractions of a pixel.
 */
const fromBottom = () =>
  transcript().evaluate((area) => Math.round(area.scrollHeight - area.scrollTop - area.clientHeight));
/**
 * Waits inside the page for a number of animation frames, so that scroll handlers and layout have
 * had their turn before something is measured.
 */
const frames = (count: number) =>
  view.page.evaluate(async (count) => {
    for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
  }, count);

/**
 * Makes 200 rows of uneven height, so that an estimate of one height for all would show as a jump.
 * Odd rows get `index % 7` more paragraphs: row 13 gets six, row 7 gets none, and even rows get
 * none.
 */
const longTask = (name: string) =>
  newTask(Array.from({ length: 200 }, (_, index) => `${name} ${index}${'\n\nmore'.repeat(index % 2 ? index % 7 : 0)}`));

/**
 * Puts a request straight into the store of the inline approvals, without a turn that asks for it.
 * `fields` comes last in the object and so can replace the defaults, such as `args`.
 */
function askInChip(callId: string, fields?: Partial<ApprovalRequest>): Promise<void> {
  const tool = { toolId: 'hub__open__issue', name: 'hub__open__issue', serverId: 'hub', providerKind: 'mcp' } as const;
  const request: ApprovalRequest = { callId, ...tool, risks: ['network'], args: { title: callId }, ...fields };
  return view.inPage(
    ({ useInlineApprovalsStore }, request) => useInlineApprovalsStore.getState().push(request),
    request,
  );
}

describe('the list', () => {
  test('older rows come in batches, and move nothing under the eyes of someone who reads', async () => {
    // Two tasks, because the last part of the test switches between them.
    const [first, second] = [await longTask('First'), await longTask('Second')];
    await open();
    const seen = await view.inPage(async ({ useChatStore }, id) => {
      const spacers = new Set<number>();
      const area = () => document.querySelector('[aria-label="Transcript"]');
      // Sees each change of the DOM before it is painted, and so also catches spacer heights that
      // stand for a single frame. From a row, two parents up is the element around the rows, and
      // the spacer is its previous sibling. With no sibling there, the height counts as 0.
      new MutationObserver(() => {
        const rows = area()?.querySelector('[data-message-id]')?.parentElement?.parentElement;
        if (rows) spacers.add(rows.previousElementSibling?.clientHeight ?? 0);
      }).observe(document.body, { childList: true, subtree: true });
      // Not awaited, so that the loop below can watch the rows while they are still coming in.
      void useChatStore.getState().selectConversation(id);

      // The timeout set within the animation frame lets that frame be painted before the promise
      // resolves.
      const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      // A scroll position above zero shows that the area exists and has moved to its end. Before
      // that there is nothing to scroll up from.
      while (!area()?.scrollTop) await painted();
      area()!.scrollTop -= 600;
      const line = area()!.querySelector(`[data-message-id="193-${id}"]`)!;
      const top = () => line.getBoundingClientRect().top - area()!.getBoundingClientRect().top;
      // A set keeps one entry per different position, so a row that stays still for 30 frames
      // leaves exactly one.
      const tops = new Set([top()]);
      for (let frame = 0; frame < 30; frame++) await painted().then(() => tops.add(top()));
      return { spacers: [...spacers], tops: [...tops] };
    }, first);
    // Of 200 rows, 36 are mounted at first and 164 are held back. Batches of 48 follow, giving
    // 116, 68 and 20, and the last 20 leave no spacer. Each hidden row stands for 72 pixels, so
    // the first spacer is 164 * 72 = 11808 high. The single entry in `tops` says that the row did
    // not move.
    expect(seen).toEqual({ spacers: [164, 116, 68, 20, 0].map((hidden) => hidden * 72), tops: [expect.any(Number)] });
    expect(await fromBottom()).toBeGreaterThanOrEqual(600);

    // Old rows get their true height on the way up.
    const steps = await transcript().evaluate(async (area) => {
      const moved = new Set<number>();
      for (let step = 0; step < 20; step++) {
        // Takes the last row that begins less than 200 pixels below the top of the view, so that
        // rows above it can change their height while it is measured.
        const line = [...area.querySelectorAll('[data-message-id]')].findLast(
          (row) => row.getBoundingClientRect().top < area.getBoundingClientRect().top + 200,
        )!;
        const before = line.getBoundingClientRect().top;
        area.scrollBy(0, -300);
        for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
        moved.add(Math.round(line.getBoundingClientRect().top - before));
      }
      return [...moved];
    });
    // Scrolling up by 300 must move the row down by 300 in each of the 20 steps. A row above that
    // took its true height without compensation would add a second number.
    expect(steps).toEqual([300]);

    for (const task of [second, first]) {
      // Leaves the open task at its very top, so that a position carried over to the next one
      // would be noticed.
      await transcript().evaluate((area) => area.scrollTo(0, 0));
      await select(task);
      // Row 0 is in the last batch to be mounted. The view must still be at the end after that,
      // not merely before it.
      await view.page.locator(`[data-message-id="0-${task}"]`).waitFor({ state: 'attached' });
      await expect.poll(fromBottom).toBe(0);
    }
  });

  test('the older part of a long task arrives without moving or rebuilding the row that is being read', async () => {
    const [task, older] = [await newTask(Array.from({ length: 605 }, (_, index) => `Row ${index}`)), hold()];
    // Requests for an older page carry `before` and wait here; the first page goes through at
    // once.
    view.answer(conversation.getMessages, async (id, page) => {
      if (page?.before) await older.wait;
      return view.call(conversation.getMessages, id, page);
    });
    await open();
    // Not awaited yet, because the selection may itself wait for the page that is held.
    const selection = select(task);
    // Every older page is held, so row 105 of the 605 can have come with the first one alone.
    await text('Row 105').waitFor({ state: 'attached' });
    await expect.poll(fromBottom).toBe(0);
    await transcript().evaluate((area) => area.scrollBy(0, -600));
    await frames(3);
    // A handle belongs to one DOM node, whereas a locator would find a rebuilt row again. If the
    // row were replaced, the handle would be left detached and its box could not match.
    const row = (await text('Row 594').elementHandle())!;
    const before = await row.boundingBox();
    older.release();
    await selection;
    await text('Row 0').waitFor({ state: 'attached' });
    expect(await row.boundingBox()).toEqual(before);
  });

  test('the view follows text and chips, but leaves alone someone who scrolled up, also when the answer ends', async () => {
    // Three holds split the answer, so that the reader can scroll between its parts and before its
    // end.
    const [middle, late, end] = [hold(), hold(), hold()];
    const lines = (name: string) => `${'line\n\n'.repeat(40)}${name}\n\n`;
    view.provider.script([lines('one'), middle, lines('two'), late, lines('three'), end]);
    await open(await longTask('Row'));
    await send();
    await text('one').waitFor();
    await expect.poll(fromBottom).toBe(0);

    // 500 pixels up counts as reading: the second part may arrive, but the first must not move.
    await transcript().evaluate((area) => area.scrollBy(0, -500));
    const top = (await text('one').boundingBox())!.y;
    middle.release();
    await text('two').waitFor();
    await frames(3);
    expect((await text('one').boundingBox())!.y).toBe(top);

    // 100 pixels from the end is near enough to count as being there, so the next part takes the
    // view along again.
    await transcript().evaluate((area) => area.scrollTo(0, area.scrollHeight - area.clientHeight - 100));
    await frames(2);
    late.release();
    await text('three').waitFor();
    await expect.poll(fromBottom).toBe(0);

    // The chip stands above the streaming text, which is taller than the view. Following the end
    // would leave it out of sight, so the view has to go up to it, and back down once it is
    // resolved.
    await askInChip('above a long text');
    await expect.poll(async () => (await chips().boundingBox())!.y).toBeGreaterThan(0);
    await view.push(tools.onApprovalResolved, { callId: 'above a long text' });
    await expect.poll(fromBottom).toBe(0);

    await transcript().evaluate((area) => area.scrollBy(0, -1500));
    await frames(2);
    const before = (await text('two').boundingBox())!.y;
    // When the turn ends, the streamed text gives way to a finished row. The reader, now 1500
    // pixels up, must not notice.
    end.release();
    await text('The turn has ended.').waitFor({ state: 'attached' });
    await frames(3);
    expect((await text('two').boundingBox())!.y).toBe(before);
  });

  test('a jump ends with the divider at the top', async () => {
    const conversationId = await longTask('Row');
    await open(conversationId);
    await view.inPage(({ useChatStore, useChaptersStore, scrollToChapter }, conversationId) => {
      // The index becomes the timestamp, so the messages have the times 0 to 199. A chapter
      // created at 40 then belongs before row 40, far above the rows that are mounted first.
      const messages = useChatStore.getState().messages.map((message, timestamp) => ({ ...message, timestamp }));
      useChatStore.setState({ messages });
      const chapter = {
        id: 'early',
        conversationId,
        title: 'Early',
        summary: null,
        anchorMessageId: '',
        createdAt: 40,
      };
      useChaptersStore.setState({ chapters: [chapter] });
      return scrollToChapter('early');
    }, conversationId);
    await frames(5);
    const divider = await view.page.getByRole('separator', { name: 'Chapter: Early' }).boundingBox();
    // Two pixels are allowed for rounding.
    expect(Math.abs(divider!.y - (await transcript().boundingBox())!.y)).toBeLessThanOrEqual(2);
  });

  test('a broken message and rounds of tool calls take nothing from the other rows', async () => {
    const round = { role: 'assistant', content: ' ' } as const;
    const final = '{"action":"final","answer":"**Done**"}';
    await open(
      await newTask(['Ask', round, { role: 'tool', content: 'out' }, { ...round, reasoning: 'x' }, 'Go', final]),
    );
    await view.inPage(({ useChatStore }) => {
      const [first, ...others] = useChatStore.getState().messages;
      // `JSON.parse` returns `any`, which lets null past the type of `content`. Rendering that row
      // then throws, and its error boundary has to keep the failure to itself.
      useChatStore.setState({ messages: [{ ...first!, content: JSON.parse('null') }, ...others] });
    });
    await text('This message cannot be shown.').waitFor();
    // The last message is stored as JSON with an action, yet its answer is what is shown, with the
    // Markdown applied. The output of the tool is not shown at all.
    expect(await transcript().getByRole('paragraph').allInnerTexts()).toEqual(expect.arrayContaining(['Go', 'Done']));
    expect(await transcript().innerText()).not.toContain('out');
    // Counted over the whole transcript: blank rounds bring no Copy button of their own, while the
    // round with reasoning still shows it.
    expect([await button('Copy').count(), await button('Reasoning 1 char').count()]).toEqual([1, 1]);
  });

  test('a long answer reads the same in blocks as parsed whole', async () => {
    // Each part has blank lines where a block does not end, inside the fence and between the list
    // items, so that cutting at any blank line would change the result.
    const part = (step: number) =>
      `## Step ${step}\n\n1. a\n\n   \`\`\`\n   x\n\n   \`\`\`\n\n2. b\n\n| c |\n|-|\n| d |\n\n> e\n\n`;
    const long = Array.from({ length: 200 }, (_, step) => part(step)).join('');
    // The second copy ends in a link definition. It shows nothing itself, but could apply anywhere
    // in the text, so this copy is the one parsed whole.
    await open(await newTask(['In blocks', long, 'Whole', `${long}[unused]: https://example.com`]));
    // Line breaks between tags are dropped before comparing, as they make no difference to what is
    // shown.
    const markup = (row: number) =>
      transcript()
        .locator('[data-message-id]')
        .nth(row)
        .evaluate((shown) => shown.querySelector('h2')?.parentElement?.innerHTML.replaceAll('>\n<', '><'));
    await expect.poll(() => markup(1), { timeout: 20_000 }).toBe(await markup(3));
  });
});

describe('messages', () => {
  test('reasoning is open while it streams, closes itself, and is not copied', async () => {
    const [thinking, end] = [hold(), hold()];
    // The strings are spread into single characters, so the think tags arrive in pieces and must
    // be recognised across them.
    view.provider.script({ steps: [...'<think>plan', thinking, ...'</think>Answer', end], paceMs: 20 });
    const task = await newTask();
    await open(task);
    await send();
    await view.page.getByRole('button', { name: 'Reasoning thinking… 4 chars', expanded: true }).waitFor();
    await text('plan').waitFor();
    thinking.release();
    await text('Answer').waitFor();
    expect(await button('Reasoning 4 chars').getAttribute('aria-expanded')).toBe('false');
    end.release();
    await button('Copy').waitFor();

    // Opens the task again, to check the stored message and not just the one that was streamed.
    await open(task);
    expect(await button('Reasoning 4 chars').getAttribute('aria-expanded')).toBe('false');
    await button('Copy').click();
    await button('Copied').waitFor();
    expect(await clipboard()).toBe('Answer');
  });

  test('a vote replaces the other, and a second click takes it back', async () => {
    await open(await newTask(['Ask', 'The answer']));
    const pressed = () =>
      transcript()
        .getByRole('button', { pressed: true })
        .evaluateAll((all) => all.map((one) => one.ariaLabel));
    // The clicks build on each other: a good vote, a bad one in its place, then the same button
    // again, which leaves nothing pressed.
    for (const [name, votes] of [
      ['Good response', ['Good response']],
      ['Bad response', ['Bad response']],
      ['Bad response', []],
    ] as const) {
      await button(name).click();
      await expect.poll(pressed).toEqual(votes);
    }
  });

  test('a selection across messages holds only what was said', async () => {
    await open(await newTask(['Ask', { content: 'Run\n\n```sh\nls\n```', reasoning: 'why', model: 'm' }, 'Thanks']));
    await transcript().evaluate((area) => getSelection()!.selectAllChildren(area));
    await view.page.keyboard.press('Control+C');
    // Neither the reasoning, the model's name, the language of the code block nor the label of a
    // button may be among the copied words.
    expect((await clipboard()).trim().split(/\s+/)).toEqual(['Ask', 'Run', 'ls', 'Thanks']);
  });

  test('without a mouse, the newest answer is remembered and forked', async () => {
    const task = await newTask(['Ask', 'The answer']);
    await open(task);
    const { keyboard } = view.page;
    await text('The answer').waitFor();
    const reached = view.page.locator(`[data-message-id="1-${task}"] footer:focus-within`);
    // Tabs until the focus is inside the footer of the answer. The number of stops before it does
    // not matter.
    while ((await reached.count()) === 0) await keyboard.press('Tab');
    // The footer must be fully visible on focus alone, as there is no pointer over it.
    expect(await reached.evaluate((shown) => getComputedStyle(shown).opacity)).toBe('1');
    await keyboard.press('Enter');
    await text('Saved to memory').waitFor();
    expect(view.sent(memory.add)).toEqual([['The answer']]);

    for (const key of ['Shift+Tab', 'Shift+Tab', 'Enter']) await keyboard.press(key);
    await view.page.getByRole('dialog', { name: 'Fork from message' }).waitFor();
    // The second Enter repeats the submit, and the count at the end shows that a single fork was
    // sent.
    for (const key of ['Shift+Tab', 'Enter', 'Enter']) await keyboard.press(key);
    // The label names the seed by the first eight characters of the message's id.
    const seed = button(`Seeded from message: ${`1-${task}`.slice(0, 8)} Show`);
    await seed.press('Enter');
    await text('The answer').waitFor();
    expect(view.sent(conversation.fork)).toHaveLength(1);
  });

  test('Escape closes only the dialog, and a pinned chapter stands after the newest message', async () => {
    const end = hold();
    // The answer is held halfway so that Escape is pressed during a turn. The full "Still going"
    // at the end shows that the turn was not stopped by it.
    view.provider.script(['Still ', end, 'going']);
    await open(await newTask(['Ask', 'The answer']));
    await send();
    await text('Still').waitFor();
    for (const action of ['Fork from here', 'Pin as memory chapter']) {
      await button(action).click();
      await view.page.getByRole('dialog').waitFor();
      await view.page.keyboard.press('Escape');
      await view.page.getByRole('dialog').waitFor({ state: 'detached' });
    }
    end.release();
    await text('The turn has ended.').waitFor({ state: 'attached' });

    view.refuseNext(session.markChapter, 'The disk is full');
    await button('Pin as memory chapter').first().click();
    // The line break submits the form from the title field. The blanks around the title must be
    // gone from the chapter's name.
    await view.page.keyboard.type(' Schema \n');
    await text('The disk is full').waitFor();
    await button('Pin as memory chapter').first().click();
    // Nothing is typed this time: the title has survived the refusal, or the button would be
    // disabled.
    await button('Pin chapter').click();
    await text('Pinned chapter: Schema').waitFor();
    await view.page.getByRole('separator', { name: 'Chapter: Schema' }).waitFor();
    // The chapter was pinned on the first message that offers it, but it is placed by its time, so
    // it stands below the newest answer.
    expect(await transcript().innerText()).toMatch(/Still going.*Schema/s);
  });
});

describe('approvals', () => {
  test('a held key answers one call, all of the next is readable, and Escape denies only it', async () => {
    // 300 characters with a word at the end, so that waiting for the text proves that the command
    // is not cut short.
    const long = `echo ${'x'.repeat(290)} last`;
    const end = hold();
    const shell = (args: object) => ({ call: 'shell_command', args });
    view.provider.script(
      shell({ command: 'echo one | rev' }),
      [shell({ command: 'echo two | rev' }), shell({ cwd: '.', command: `${long} | rev` })],
      [end, 'All done'],
    );
    await open(await newTask());
    await send();
    // The dialog takes no click until the hands have rested for half a second.
    await view.page.waitForTimeout(550);
    await button('Allow').click();
    await chips().getByText('command=echo two | rev').waitFor();
    const { keyboard } = view.page;
    // Digits typed in the composer are text and answer nothing. The click on the chip then takes
    // the focus out of the composer.
    await composer().pressSequentially('123');
    await chips().getByText('Inline approval').click();
    await keyboard.down('1');
    await chips().getByText(long).waitFor();
    // Pressing a key that is already down sends a repeat. The next call is on screen by now, and
    // none of the ten repeats may answer it; nor may Alt+1 below.
    for (let repeat = 0; repeat < 10; repeat++) await keyboard.down('1');
    await keyboard.up('1');
    await keyboard.press('Alt+1');
    await keyboard.down('Escape');
    await chips().waitFor({ state: 'detached' });
    // Escape is still held after the last chip has gone. The repeat must not stop the turn, which
    // is why the rest of the answer is awaited.
    await keyboard.down('Escape');
    await keyboard.up('Escape');
    end.release();
    await text('All done').waitFor();
    expect(await composer().inputValue()).toBe('123');
    expect(decisions().map(({ decision }) => decision)).toEqual(['allow', 'allow', 'deny']);
  });

  test('a key allows no call that is out of view, and characters that turn text around are spelled out', async () => {
    view.answer(tools.respondToApproval, () => null);
    await open(await longTask('Row'));
    await text('Row 198').click();
    await view.page.mouse.wheel(0, -1500);
    await expect.poll(fromBottom).toBeGreaterThan(1400);
    // The text holds a character that reverses the direction of what follows, which would make the
    // command read as another one.
    await askInChip('unseen', { args: { command: 'ls \u202e~ r- mr;' } });
    await view.page.locator('[data-call-id]:focus').getByText('"ls \\u202e~ r- mr;"').waitFor();
    // The chip has the focus but is out of view, so the first press brings it into view and sends
    // nothing. The second press is the one that allows it.
    await view.page.keyboard.press('1');
    await expect.poll(fromBottom).toBeLessThan(120);
    expect(decisions()).toEqual([]);
    await view.page.keyboard.press('1');
    await expect.poll(decisions).toMatchObject([{ decision: 'allow' }]);
  });

  test('a double click answers one chip, a refusal can be tried again, and "3" asks first', async () => {
    view.answer(tools.respondToApproval, () => null);
    await open(await newTask());
    // Belongs to another task, so it adds no chip here and the counts below are for "a" and "b"
    // alone.
    await askInChip('elsewhere', { conversationId: 'another task' });
    for (const callId of ['a', 'b']) await askInChip(callId);
    await chips().first().getByText('Hub / open__issue').waitFor();
    await button('1 Approve').first().click();
    await expect.poll(() => chips().count()).toBe(1);
    // The second half of the double click, sent after "a" has gone and with the pointer where it
    // was. It must not answer "b", which may have moved under it.
    await view.page.mouse.down({ clickCount: 2 });
    await view.page.mouse.up({ clickCount: 2 });

    view.refuseNext(tools.respondToApproval, 'The disk is full');
    await button('2 Deny').click();
    await chips().getByRole('alert').getByText('The disk is full').waitFor();
    // Cancel sends nothing and keeps the chip, so "3" can be pressed once more. The refused denial
    // still counts as sent, which gives "b" two entries below.
    for (const answer of ['Cancel', 'OK']) {
      await view.page.keyboard.press('3');
      await text('Always allow "hub__open__issue" in this workspace without asking again?').waitFor();
      await button(answer).click();
    }
    await chips().waitFor({ state: 'detached' });
    expect(decisions()).toEqual([
      { callId: 'a', decision: 'allow', scope: 'once' },
      { callId: 'b', decision: 'deny', scope: 'once' },
      { callId: 'b', decision: 'allow', scope: 'workspace' },
    ]);
  });
});

describe('notices', () => {
  test('compressed messages are behind one pill', async () => {
    // Twelve of them are the share of the model's window that a compression folds.
    const task = await newTask(Array.from({ length: 24 }, (_, index) => `Old ${index}\n\n${'word '.repeat(3520)}`));
    const shown = async () => (await transcript().innerText()).match(/^Old \d+$/gm);
    const old = Array.from({ length: 24 }, (_, index) => `Old ${index}`);
    view.provider.script('New');
    await open(task);
    await send();
    await text('The turn has ended.').waitFor({ state: 'attached' });
    // Opened again so that the rows come from storage, where the first twelve now belong to a
    // summary.
    await open(task);
    await text('New').waitFor();
    expect(await shown()).toEqual(old.slice(12));
    // Unfolding puts the twelve back in their own order above the others, as if they had never
    // been folded.
    await button('12 earlier messages compressed show').click();
    expect(await shown()).toEqual(old);
  });

  test('a cancelled research run says so and vanishes, and a notice can be dismissed', async () => {
    const conversationId = await newTask(['Ask']);
    const counts = { sourcesFound: 9, sourcesFetched: 3, claimsExtracted: 0, claimsAccepted: 0, claimsDisputed: 0 };
    const run = { runId: 'run', conversationId, elapsedMs: 42_000, ...counts };
    await open(conversationId);
    await view.push(research.onProgress, { ...run, stage: 'reading' });
    await text('3/9 read').waitFor();
    await button('Cancel').click();
    await expect.poll(() => view.sent(research.cancel)).toEqual([['run']]);
    await view.push(research.onProgress, { ...run, stage: 'cancelled' });
    // A cancelled run also reports a failure. The text must still speak of the cancellation, and
    // the banner then goes away without a click.
    await view.push(research.onFailed, { runId: 'run', conversationId, error: 'Aborted' });
    await text('Cancelled — partial results discarded').waitFor();
    await text('42s').waitFor({ state: 'detached' });

    const notice = { id: 'event', conversationId, title: 'Agent', message: 'Finished', ts: Date.now() };
    await view.inPage(({ useInlineNoticesStore }, notice) => useInlineNoticesStore.getState().push(notice), notice);
    await button('Dismiss notice').click();
    await text('Finished').waitFor({ state: 'detached' });
  });
});
