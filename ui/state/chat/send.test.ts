/*
 * Runs the chat store in a page against a scripted provider and checks what the store, the toasts
 * and the back end hold afterwards. A test scripts the provider before it sends, since the turn
 * takes its answers from there. Where the order of events matters, it holds a bridge call with
 * `view.holdNext` or a stream with `hold()`, acts in between, and then releases it. Steps through
 * `view.call` play another party at the back end, while those through the field or `inPage` are
 * the user's own.
 */
import { expect, test } from 'vitest';
import { chat, conversation, PLAN_PREAMBLE, plan, settings, TURN_ALREADY_ACTIVE, turn } from '#bridge';
import { hold } from '#tests/view';
import { file, useChatView } from './fixtures/chat-view';

const { view, open, select, send, field, attach, state, shows, newTask, channels } = useChatView();

/**
 * Asks the back end, not the task list in the store, so it proves that the title was saved.
 */
const titleOf = async (id: string) => (await view.call(conversation.get, id)).title;
/**
 * Returns before the turn has ended, because the end arrives as events. What follows has to wait
 * with `shows` or a poll.
 */
const stop = () => view.inPage(({ chat }) => chat().cancelStream());
const selectedTask = async () => (await state()).activeConversationId!;

// Holding `chat.send` keeps the send pending with no turn begun. In that state the prompt exists
// only in the page, so coming back to the task must restore it from the pending send, and the
// draft must still be full.
test('a first message survives a visit elsewhere, and names its task although the turn fails', async () => {
  const [other, pause] = [await newTask(), hold()];
  view.provider.script(['Half', pause, { drop: true }]);
  view.provider.otherwise({ status: 400, message: 'Overloaded' });
  await open();
  await field().fill('Fix login');
  // Lets the first draft save go out before Enter. It is the one request that `slice(1)` drops
  // below.
  await expect.poll(channels).toEqual(['conversation:setDraft']);
  const routing = view.holdNext(chat.send);
  await field().press('Enter');
  await routing.arrived;
  const id = await selectedTask();
  // The whole list must match in this order: the new task receives the draft before the new-task
  // screen's is emptied, and both come before the send. A failure in between thus leaves the text
  // in at least one draft.
  expect(view.requests.slice(1).filter(({ channel }) => !channel.startsWith('plan:'))).toMatchObject([
    { channel: 'conversation:create', args: ['scripted'] },
    { channel: 'conversation:setDraft', args: [id, { text: 'Fix login' }] },
    { channel: 'conversation:setDraft', args: [null, { text: '', attachments: [] }] },
    { channel: 'chat:send' },
  ]);

  await select(other);
  expect(await state()).toMatchObject({ texts: [], isStreaming: false });
  await select(id);
  expect(await state()).toMatchObject({ texts: ['Fix login'], isStreaming: true, draft: 'Fix login' });
  // A second Enter while `isStreaming` is true returns at once from `sendMessage`, which the
  // single `chat.send` at the end confirms.
  await field().press('Enter');
  // The user types on behind the sent prompt. When the turn starts only "Fix login" is taken off
  // the front, which leaves "and then".
  await field().fill('Fix loginand then');
  routing.release();
  await shows({ texts: ['Fix login'], streamingContent: 'Half', draft: 'and then' });
  // The stream now breaks off after "Half" and the next request meets status 400, so the turn
  // fails with part of an answer. That part stays in the transcript.
  pause.release();
  await shows({ isStreaming: false, streamingContent: '', toasts: [expect.stringContaining('Overloaded')] });
  expect((await state()).texts).toEqual(['Fix login', expect.stringMatching(/^Half/)]);
  expect(await titleOf(id)).toBe('Fix login');
  expect(view.sent(chat.send)).toHaveLength(1);
});

// Two reads can bring the same prompt: the load of the task, and the reload that the turn's start
// sets off because the emptied transcript lacks it. The merge of stored and arrived messages has
// to leave one.
test('a prompt whose turn starts while its task is loading shows once', async () => {
  const [id, other] = [await newTask(), await newTask()];
  view.provider.script({ stall: true });
  await open(id);
  const routing = view.holdNext(chat.send);
  await send('Go');
  await select(other);
  const load = view.holdNext(conversation.get);
  // Not awaited yet, since the load cannot finish while `conversation.get` is held. Awaiting here
  // would block the test for good.
  const selection = select(id);
  await load.arrived;
  routing.release();
  await shows({ draft: '', texts: ['Go'] });
  load.release();
  await selection;
  expect(await state()).toMatchObject({ texts: ['Go'], isStreaming: true });
});

// The start of a turn does not tell whose it is, so the foreign one empties the composer as if
// "Mine" had begun. Only the refusal shows the mistake, and by then the user has typed and
// attached more.
test('a send that meets another turn goes back into the draft, and that turn streams on', async () => {
  const [id, pause] = [await newTask(), hold()];
  view.provider.script(['Foreign', pause, ' answer']);
  await open(id);
  await attach(file('a.txt'));
  const routing = view.holdNext(chat.send);
  await send('Mine');
  await routing.arrived;
  // Left running until `pause` is released, because its script waits there between "Foreign" and "
  // answer".
  const foreign = view.call(chat.send, { conversationId: id, model: 'scripted', content: 'Wake up' });
  await shows({ streamingContent: 'Foreign', draft: '', files: [] });
  await field().fill('Later');
  await attach(file('b.txt'));
  routing.release();

  // The returned text goes in front of the newer one with a blank line between, and its file comes
  // first too. The prompt leaves the transcript, while the stream of the other turn is untouched.
  await shows({ draft: 'Mine\n\nLater', files: ['a.txt', 'b.txt'], texts: [], toasts: [TURN_ALREADY_ACTIVE] });
  expect(await state()).toMatchObject({ streamingContent: 'Foreign', isStreaming: true });
  pause.release();
  await foreign;
  await shows({ texts: ['Foreign answer'], isStreaming: false });
  expect((await view.call(conversation.getDraft, id)).text).toBe('Mine\n\nLater');
});

// Sends "Mine" twice on purpose. The first is stored with an earlier timestamp, so `wasStored`
// must not take it for the second, or the failed prompt would be lost. Removal from the transcript
// goes by id, which keeps the first one there.
test('a send that fails after another turn has come and gone goes back into the draft', async () => {
  const id = await newTask();
  view.provider.script('First answer', 'Foreign answer');
  await open(id);
  await send('Mine');
  await shows({ texts: ['Mine', 'First answer'], isStreaming: false });
  await attach(file('a.txt'));
  const routing = view.holdNext(chat.send);
  await send('Mine');
  await routing.arrived;
  await view.call(chat.send, { conversationId: id, model: 'scripted', content: 'Wake up' });
  await shows({ draft: '', files: [] });
  routing.refuse('Routing failed');
  const texts = ['Mine', 'First answer', 'Foreign answer'];
  await shows({ draft: 'Mine', files: ['a.txt'], texts, toasts: ['Routing failed'], isStreaming: false });
});

test('a prompt that cannot go out stays in the draft', async () => {
  await open(await newTask('text-only'));
  // Refused before any turn starts, so the draft was never emptied and must not receive the text a
  // second time.
  view.refuseNext(chat.send, 'No key');
  await send('Look');
  await shows({ toasts: ['No key'], texts: [], isStreaming: false, draft: 'Look' });
  await attach(file('a.png', { kind: 'image' }));
  await field().press('Enter');
  await shows({ toasts: [expect.stringMatching(/^text-only does not support images/), 'No key'], files: ['a.png'] });
  // The image is turned down in the page, before a request is made. The one send counted is the
  // refused "Look".
  expect(view.sent(chat.send)).toHaveLength(1);
});

// The counterpart of a refused send: the turn did start and the prompt is stored, so `fail`
// reports the error and returns before it touches draft or transcript.
test('a prompt whose own turn fails stays sent', async () => {
  view.provider.otherwise({ status: 400, message: 'Overloaded' });
  await open(await newTask());
  await field().fill('Mine');
  await view.inPage(({ chat }) => chat().sendMessage('Mine', [], { fromComposer: true }));
  expect(await state()).toMatchObject({ draft: '', toasts: [expect.stringContaining('Overloaded')] });
  expect((await state()).texts).toContain('Mine');
});

// Without `fromComposer` the send carries no draft, so the turn's start has nothing to take away,
// even though the text in the field begins with the same word.
test('a prompt from elsewhere leaves the composer alone, and a task keeps the title it has', async () => {
  const id = await newTask();
  await view.call(conversation.updateTitle, id, 'Named');
  view.provider.script('Done');
  await open(id);
  await field().fill('Accept it, but');
  await attach(file('a.txt'));
  await view.inPage(({ chat }) => chat().sendMessage('Accept'));
  expect(await state()).toMatchObject({ texts: ['Accept', 'Done'], draft: 'Accept it, but', files: ['a.txt'] });
  expect(await titleOf(id)).toBe('Named');
});

test.each([
  { renamed: undefined, title: 'Generated' },
  { renamed: 'By hand', title: 'By hand' },
])('the generated title replaces only the provisional one: $title', async ({ renamed, title }) => {
  const id = await newTask();
  view.provider.script({ stall: true });
  view.answer(settings.get, async () => ({ ...(await view.call(settings.get)), aiGeneratedTitles: true }));
  // The rename happens while the title is being generated, after the provisional one was set. The
  // spaces around the answer must be trimmed.
  view.answer(chat.generateTitle, async () => {
    if (renamed) await view.call(conversation.updateTitle, id, renamed);
    return ' Generated ';
  });
  await open(id);
  // 39 letters and an emoji are 41 UTF-16 units, so a cut at 40 would split the emoji. The
  // expected provisional title is the 39 letters alone.
  await send(`${'x'.repeat(39)}😀`);
  // Selecting the task makes one of these reads. In the renamed row the title is "By hand" even
  // before the generated one is answered, so the poll on the title alone could pass too early.
  await expect.poll(() => view.sent(conversation.get)).toHaveLength(2);
  await shows({ isStreaming: true });
  await expect.poll(() => titleOf(id)).toBe(title);
  // Lists what the page itself sent. The rename went through `view.call` and does not count, so
  // that row has the provisional title only.
  expect(view.sent(conversation.updateTitle).flatMap(([, text]) => text)).toEqual(
    renamed ? ['x'.repeat(39)] : ['x'.repeat(39), title],
  );
});

test('a task begun in plan mode enters it before its first turn', async () => {
  view.provider.script('A plan');
  await open();
  await view.inPage(({ useUiStore, chat }, prompt) => {
    useUiStore.getState().setPlanMode(true);
    return chat().sendMessage(prompt, [], { fromComposer: true });
  }, `${PLAN_PREAMBLE}Refactor`);
  const id = await selectedTask();
  // The mode has to be entered first, or the first turn would run outside it. The composer's flag
  // is dropped once the task is selected, but the task's own mode stays on.
  expect(channels().filter((name) => /enterMode|chat:send/.test(name))).toEqual(['plan:enterMode', 'chat:send']);
  expect(await view.call(plan.isModeActive, id)).toBe(true);
  expect(await view.inPage(({ useUiStore }) => useUiStore.getState().planMode)).toBe(false);
  await expect.poll(() => titleOf(id)).toBe('Refactor');
});

test('Stop ends a running card without a toast, and is heard once', async () => {
  view.provider.script({ call: 'shell_command', args: { command: 'sleep 60' } });
  await open(await newTask());
  // The page's title serves as a log. A second event would make it "[cancelled][cancelled]", and
  // the pattern below takes everything from the first bracket on.
  await view.inPage(({ onTurnSettled }) => void onTurnSettled(({ status }) => (document.title += `[${status}]`)));
  await send('Wait');
  // A running card means that the turn is known, so Stop goes through `turn.interrupt` with its id
  // and not through `chat.cancel`.
  await shows({ toolCalls: [{ status: 'running' }] });
  await stop();
  const result = 'Tool call cancelled; already-issued effects may have completed.';
  await shows({ toolCalls: [{ status: 'error', result }], isStreaming: false, toasts: [] });
  expect(view.sent(turn.interrupt)).toHaveLength(1);
  expect((await view.page.title()).match(/\[.*/)?.[0]).toBe('[cancelled]');
});

test("a stopped turn's answer stays; a late one and a note leave the next turn's text alone", async () => {
  const conversationId = await newTask();
  view.provider.script(['First', { stall: true }], ['Second', { stall: true }]);
  await open(conversationId);
  await send('One');
  await shows({ streamingContent: 'First' });
  await stop();
  await shows({ texts: ['One', expect.stringMatching(/^First/)], streamingContent: '', isStreaming: false });
  await send('Two');
  await shows({ streamingContent: 'Second' });
  // Neither message is the saved form of "Second": one has other text, the other is not from the
  // assistant. Each uses its role as id, so both are added.
  for (const role of ['assistant', 'system'] as const) {
    const message = { id: role, conversationId, role, content: 'Late', timestamp: 1 };
    await view.push(chat.onDone, { conversationId, message });
  }
  expect(await state()).toMatchObject({
    streamingContent: 'Second',
    isStreaming: true,
    texts: ['One', expect.any(String), 'Two', 'Late', 'Late'],
    toasts: [],
  });
});

// Start has revision 1008, so the idle snapshot of 1007 that is read afterwards is stale and
// changes nothing. Revision 1009 is newer but ends another turn. Only 1010 names the running turn
// and ends it.
test('the highest revision decides whether a task runs', async () => {
  const conversationId = await newTask();
  await open(conversationId);
  const at = (revision: number) => ({ conversationId, revision: 1000 + revision, occurredAt: revision });
  const settled = { status: 'completed', completedAt: 9, persisted: false } as const;
  const idle = { activeTurn: null, lastOutcome: null, orphaned: false, followUps: [], observedAt: 7 };
  view.answer(turn.getState, () => ({ ...at(7), ...idle }));

  await view.push(chat.onTurnStarted, { ...at(8), turnId: 'this', kind: 'regular', status: 'running', startedAt: 8 });
  await view.inPage(({ chat }, id) => chat().hydrateTurnControl(id), conversationId);
  await view.push(chat.onTurnSettled, { ...at(9), turnId: 'other', ...settled });
  expect(await state()).toMatchObject({ isStreaming: true, activeTurn: { turnId: 'this' }, streamStartedAt: 8 });
  await view.push(chat.onTurnSettled, { ...at(10), turnId: 'this', ...settled });
  expect(await state()).toMatchObject({
    isStreaming: false,
    turnControlByConversation: { [conversationId]: { lastOutcome: { turnId: 'this', ...settled } } },
  });
});

// The end has the highest revision, 1003, so the task must be idle whichever comes last. "ab" is
// sent and "abab" stands in the field: taken once it leaves "ab", taken twice it would leave
// nothing.
test.each(['SRE', 'SER', 'RSE', 'RES', 'ESR', 'ERS'])(
  'with start, running snapshot and end in the order %s, a send leaves the draft once',
  async (order) => {
    const conversationId = await newTask();
    await open(conversationId);
    const answer = hold();
    // Held until all three steps are through, so that the send is still pending while they arrive.
    view.answer(chat.send, () => answer.wait.then(() => ({ conversationId, turnId: 't', correlationId: 'c' })));
    await send('ab');
    await field().fill('abab');

    const activeTurn = { conversationId, turnId: 't', kind: 'regular', status: 'running', startedAt: 1 } as const;
    const rest = { lastOutcome: null, orphaned: false, followUps: [], observedAt: 1 };
    const end = { status: 'completed', completedAt: 2, persisted: false, occurredAt: 2 } as const;
    view.answer(turn.getState, () => ({ conversationId, activeTurn, ...rest, revision: 1002 }));
    for (const step of order) {
      if (step === 'S') await view.push(chat.onTurnStarted, { ...activeTurn, occurredAt: 1, revision: 1001 });
      if (step === 'R') await view.inPage(({ chat }, id) => chat().hydrateTurnControl(id), conversationId);
      if (step === 'E') await view.push(chat.onTurnSettled, { conversationId, turnId: 't', ...end, revision: 1003 });
    }
    answer.release();
    const turnControlByConversation = { [conversationId]: { revision: 1003, activeTurn: null } };
    await shows({ draft: 'ab', isStreaming: false, turnControlByConversation });
  },
);

test('follow-ups are queued, moved and steered, and a recovered one is queued once', async () => {
  view.provider.script(['Working', { stall: true }]);
  await open(await newTask());
  const submit = (text: string, mode: 'steer' | 'queue') =>
    view.inPage(({ chat }, { text, mode }) => chat().submitFollowUp(text, mode), { text, mode });
  expect((await submit('Early', 'steer')).error).toBe('Waiting for the active turn identity. Try again.');
  await send('Go');
  await shows({ streamingContent: 'Working' });
  await attach(file('a.txt'));
  expect([await submit('A', 'queue'), await submit('B', 'queue')]).toEqual([{ success: true }, { success: true }]);
  // The first follow-up took the attached file along, hence two input parts, and emptied the
  // composer's files for the second.
  expect(await state()).toMatchObject({ files: [], followUps: [{ input: { length: 2 } }, { input: { length: 1 } }] });

  const [a, b] = (await state()).followUps.map(({ id }) => id) as [string, string];
  await view.inPage(({ chat }, ids) => chat().reorderQueuedFollowUps(ids), [b, a]);
  // The list is not sorted by position: its first entry now has the higher one.
  const [first, second] = (await state()).followUps;
  expect(first!.position).toBeGreaterThan(second!.position!);
  // With this one gone, the only queued entry counted at the end can be that of the retry.
  await view.inPage(({ chat }, id) => chat().deleteFollowUp(id), a);
  await view.inPage(({ chat }, id) => chat().sendFollowUpNow(id), b);
  await stop();
  await expect.poll(async () => (await state()).followUps.map(({ status }) => status)).toContain('recovered');

  const recovered = (await state()).followUps.find(({ status }) => status === 'recovered')!;
  const retry = () => view.inPage(({ chat }, id) => chat().retryFollowUp(id), recovered.id);
  // The draft is queued but the recovered entry cannot be deleted, so it can be retried again. The
  // second retry must succeed without queueing another copy.
  view.refuseNext(turn.deleteFollowup, 'Locked');
  expect([await retry(), await retry()]).toEqual([{ success: true }, { success: true }]);
  expect((await state()).followUps.filter(({ status }) => status === 'queued')).toHaveLength(1);
  expect((await state()).toasts).toEqual([expect.stringMatching(/^Draft queued, but/)]);
});

// Here the field no longer contains the sent text, so it has to be put back in front of the new
// one.
test('a prompt that fails before its turn comes back, although the user has typed over it', async () => {
  await open(await newTask());
  const routing = view.holdNext(chat.send);
  await send('Mine');
  await routing.arrived;
  await field().fill('Next');
  routing.refuse('No key');
  await shows({ draft: 'Mine\n\nNext', texts: [], isStreaming: false });
});

test('an answer that the provider begins again shows once', async () => {
  const [broken, end] = [hold(), hold()];
  view.provider.script(['Lost', broken, { drop: true }], ['Whole', ' answer', end]);
  await open(await newTask());
  await send('Go');
  await shows({ streamingContent: 'Lost' });
  broken.release();
  // The restart discards "Lost" before the new text is added. A new attempt can take longer than
  // the one second that a poll waits by default, and `end` keeps the answer streaming meanwhile.
  await expect.poll(state, { timeout: 10_000 }).toMatchObject({ streamingContent: 'Whole answer' });
  end.release();
  await shows({ texts: ['Go', 'Whole answer'], streamingContent: '' });
});
