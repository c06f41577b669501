// Whole turns in the real program, against a provider that refuses what real ones refuse.

import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { chat, conversation, type Fields, type InputItem, permissions, settings, tools, turn } from '#bridge';
import { isAlive, put, recordedPids } from '#tests/commands';
import { hold, useView } from '#tests/view';

/**
 * The page module collects the events in its exported array, and inPage reads that array back. The
 * type argument gives those reads their types.
 */
const view = useView<typeof import('./turns.test-page')>({ page: new URL('./turns.test-page.tsx', import.meta.url) });
let task: string;

// The null policy takes back a standing allow, so a shell call asks for approval unless the test
// calls allowShell.
beforeEach(async () => {
  await view.open();
  await view.call(permissions.setGlobalPolicy, 'shell_command', null);
  task = (await view.call(conversation.create, view.provider.model)).id;
});
// This runs after each test, so a history that the provider refused fails the test even if its own
// assertions passed.
afterEach(() => expect(view.provider.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([]));

const shell = (command: string) => ({ call: 'shell_command', args: { command } });
const text = (text: string): InputItem => ({ type: 'text', text });
const allowShell = () => view.call(permissions.setGlobalPolicy, 'shell_command', 'allow');
const rows = () => view.call(conversation.getMessages, task);
const state = () => view.call(turn.getState, task);
const lastRequest = () => view.provider.chats.at(-1)!.messages;
const events = () => view.inPage((page) => page.events);
const received = async (name: string) =>
  (await events()).filter((event) => event.name === name).map(({ payload }) => payload);
const outcomes = async () => (await received('turn-settled')).map(({ status }) => status);

/**
 * The promise settles when the turn ends, not when the message is accepted. Tests that act in
 * mid-turn therefore keep it and await it later.
 */
function send(content: string, model = view.provider.model) {
  return view.page.evaluate((request) => window.api.chat.send(request), { conversationId: task, model, content });
}

/**
 * Answers the oldest payload of that name, so it cannot be used to wait for a second event of the
 * same kind.
 */
async function first(name: string): Promise<Fields> {
  await expect.poll(() => received(name)).not.toEqual([]);
  return (await received(name))[0]!;
}

async function approveOnce(): Promise<void> {
  const callId = String((await first('approval')).callId);
  await view.call(tools.respondToApproval, { callId, decision: 'allow', scope: 'once' });
}

/**
 * Reads the active turn immediately before steering, because the request names the turn that it is
 * meant for.
 */
async function steer(...input: InputItem[]) {
  const expectedTurnId = (await state()).activeTurn?.turnId;
  await view.call(turn.steer, { conversationId: task, deliveryMode: 'steer', expectedTurnId, input });
}

async function queue(...input: InputItem[]): Promise<string> {
  return (await view.call(turn.queue, { conversationId: task, deliveryMode: 'queue', input })).followUp.id;
}

/** Enters further models of the scripted provider, by id. */
function addModels(models: Record<string, Fields>) {
  // A new model starts as a copy of the scripted one, with its id and traits laid over it, so it
  // reaches the same provider.
  const scripted = view.provider.settings.customModels[0]!;
  const added = Object.entries(models).map(([id, traits]) => ({ ...scripted, id, ...traits }));
  return view.call(settings.set, { customModels: [scripted, ...added] });
}

/**
 * Stores messages directly through the back end, without running a turn. The task and the messages
 * are passed as an argument because the function runs there and not in the test.
 */
function seed(messages: Fields[]) {
  return view.inBackEnd(
    ({ conversations }, { task: conversationId, messages }) => {
      for (const message of messages) {
        // The message is spread last, so its own role and content win over the defaults.
        conversations.saveMessage({ id: crypto.randomUUID(), conversationId, role: 'user', content: '', ...message });
      }
    },
    { task, messages },
  );
}

test('a tool turn is told and stored in order', async () => {
  view.provider.script(shell('echo hi'), 'done');
  const sent = send('Say hi');
  await approveOnce();
  expect(await sent).toMatchObject({ success: true, data: { conversationId: task } });

  // Phases carry their name in the payload, so it is added here; otherwise three different steps
  // would look alike. The approval comes after the call has been announced and before its result.
  expect((await events()).map(({ name, payload }) => (name === 'phase' ? `phase ${payload.phase}` : name))).toEqual([
    'turn-started',
    'phase understanding',
    'round-complete',
    'tool-call',
    'phase acting',
    'approval',
    'tool-call-result',
    'phase done',
    'done',
    'turn-settled',
  ]);
  expect(await outcomes()).toEqual(['completed']);
  expect(await rows()).toMatchObject([
    { role: 'user', content: 'Say hi' },
    { role: 'assistant', toolCalls: [{ function: { name: 'shell_command' } }] },
    { role: 'tool', content: expect.stringContaining('--- stdout ---\nhi\n') },
    { role: 'assistant', content: 'done' },
  ]);
});

// The steer arrives while the call waits for approval. Placed at once, it would stand between the
// call and its result, an order that chat providers refuse, so it has to be held back until the
// result is in.
test('a steer during a call follows its result', async () => {
  const url = 'data:image/png;base64,AA==';
  view.provider.script(shell('echo hi'), 'done');
  const sent = send('Say hi');
  await first('approval');
  await steer(text('use bash'), { type: 'image', imageUrl: url, name: 'plan.png' });
  await approveOnce();
  await sent;

  expect(lastRequest().slice(-2)).toMatchObject([
    { role: 'tool' },
    { role: 'user', content: [text('use bash'), { type: 'image_url', image_url: { url } }] },
  ]);
  // The last row is the answer, so the steer is the one before it. The stored text keeps the image
  // by name, whereas the provider received its data.
  expect((await rows()).at(-2)).toMatchObject({ role: 'user', content: 'use bash\n\n[Image: plan.png]' });
  expect((await state()).followUps).toMatchObject([{ status: 'delivered' }]);
});

test('the queue runs in its new order, and waits behind an item whose image is gone', async () => {
  // The first answer is held back, so that queueing and reordering happen while a turn is still
  // active.
  const [pause, path] = [hold(), put(join(view.workspace, 'a.png'), 'image')];
  view.provider.script([pause, 'First answer']);
  // Half the message count numbers the answers. For C the request holds the system message, First,
  // First answer and C, and 4 / 2 gives Answer 2. A turn that left stray messages behind would
  // shift the later numbers.
  view.provider.otherwise(({ messages }) => `Answer ${messages.length / 2}`);
  const sent = send('First');
  await first('turn-started');
  const [a, b, c] = [await queue({ type: 'localImage', path }), await queue(text('B')), await queue(text('C'))];
  await view.call(turn.reorderFollowups, { conversationId: task, orderedIds: [c, a, b] });
  // The file exists while the item is queued and is gone before its turn comes, so the failure
  // happens at delivery.
  rmSync(path);
  pause.release();
  await sent;

  // These are First, C and the item with the image. B must not overtake the failed item, so it
  // stays queued.
  await expect.poll(outcomes).toEqual(['completed', 'completed', 'failed']);
  const rejectionMessage = 'Queued follow-up input could not be prepared. Reattach any unavailable input and retry.';
  expect((await state()).followUps).toMatchObject([
    { status: 'rejected', rejectionMessage },
    { status: 'queued' },
    { status: 'delivered' },
  ]);
  await send('Next');
  // The new message makes a fourth turn, and its completion sets the queue going again, so B is
  // the fifth. The failed item leaves no row among the messages.
  await expect.poll(outcomes).toHaveLength(5);
  const said = (await rows()).map(({ content }) => content);
  expect(said).toEqual(['First', 'First answer', 'C', 'Answer 2', 'Next', 'Answer 3', 'B', 'Answer 4']);
});

test('Stop ends a call that never returns, and the task goes on', async () => {
  const options = [{ label: 'Yes' }, { label: 'No' }];
  const question = { call: 'ask_user_question', args: { question: 'Shall I?', header: 'Choice', options } };
  await allowShell();
  // Both calls come in one reply. The question is left unanswered, so the second call must not
  // start; at the end, one tool-call event and the absent file show this.
  view.provider.script([question, shell('touch late')]);
  view.provider.otherwise('Fine');
  const sent = send('Ask me');
  await first('tool-call');
  await queue(text('Later'));

  expect(await view.call(chat.cancel, task)).toMatchObject({ status: 'cancelled', persisted: true });
  expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
  // Stopping a turn does not start the queue. The item waits until the next turn has completed.
  expect((await state()).followUps).toMatchObject([{ status: 'queued', position: 0 }]);

  expect(await send('Go on')).toMatchObject({ success: true });
  // The cancelled turn has no answer, so its message and the new one would be two user messages in
  // a row. They are joined into one, and the unfinished calls are left out. The slice drops the
  // system message.
  expect(view.provider.chats[1]?.messages.slice(1)).toEqual([{ role: 'user', content: 'Ask me\n\nGo on' }]);
  await expect.poll(outcomes).toEqual(['cancelled', 'completed', 'completed']);
  expect([(await received('tool-call')).length, existsSync(join(view.workspace, 'late'))]).toEqual([1, false]);
});

test('deleting a task ends its turn and its command', async () => {
  const alive = () => recordedPids(join(view.workspace, 'pids')).filter(isAlive);
  await allowShell();
  // The shell notes its own process id and then waits on a command that does not end by itself, so
  // it can disappear only by being ended.
  view.provider.script(shell('echo $$ >> pids; tail -f /dev/null'));
  const sent = send('Wait');
  await expect.poll(alive).toHaveLength(1);
  await queue(text('Later'));

  await view.call(conversation.delete, task);
  expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
  await expect.poll(alive).toEqual([]);
  // A single outcome shows that the queued item did not run after the deletion.
  expect([await outcomes(), await rows()]).toEqual([['cancelled'], []]);
});

test('after a kill in mid-call, the turn and its steer are recovered and the queue is kept', async () => {
  view.provider.script(shell('echo hi'));
  view.provider.otherwise('Fine');
  // The kill cuts this request off, so its rejection is expected and swallowed.
  send('Say hi').catch(() => {});
  await first('approval');
  // The call still waits for approval, so this steer is accepted but not yet delivered when the
  // program dies.
  await steer(text('use bash'));
  await queue(text('A'));
  await queue(text('B'));

  await view.restart('kill');

  await expect.poll(state).toMatchObject({
    activeTurn: null,
    orphaned: false,
    lastOutcome: { status: 'recovered' },
    followUps: [
      { status: 'recovered', recoveryReason: 'application restart: in-flight delivery was not confirmed' },
      { status: 'queued', position: 0 },
      { status: 'queued', position: 1 },
    ],
  });
  expect(await send('Again')).toMatchObject({ success: true });
  // The restarted page begins with an empty list, so these are Again, A and B. The recovered turn
  // is not among them.
  await expect.poll(outcomes).toEqual(['completed', 'completed', 'completed']);
  const logged = await view.inBackEnd(({ eventLog }) => eventLog.listEvents({ type: 'turn.recovered' }));
  expect(logged).toMatchObject([{ payload: { recoveredTurns: 1, recoveredFollowUps: 1 } }]);
});

test('a model that always calls a tool is stopped after 50 rounds', async () => {
  await allowShell();
  view.provider.otherwise(shell('echo again'));
  expect(await send('Loop')).toEqual({
    success: false,
    error:
      'Tool-call cap reached (50 rounds this stage). Re-prompt with "continue" to keep going — the partial work is saved.',
  });
  const results = (await rows()).filter(({ role }) => role === 'tool');
  // The fiftieth round still runs its call and stores the result; what does not happen is a
  // fifty-first request.
  expect([view.provider.chats.length, results.length, await outcomes()]).toEqual([50, 50, ['failed']]);
});

/**
 * At four characters a token, each message counts as 1000 tokens. Even positions are the user's
 * and odd ones the assistant's.
 */
const thousands = (count: number) =>
  Array.from({ length: count }, (_, n) => ({ role: n % 2 ? 'assistant' : 'user', content: 'x'.repeat(4000) }));
const toolCalls = [{ id: 'cut', type: 'function', function: { name: 'shell_command', arguments: '{}' } }];
/** Its text and its calls come to 1000 tokens. */
const interrupted = { role: 'assistant', content: 'x'.repeat(3912), toolCalls };

// Three quarters of 100,000 is 75,000, so exactly that many tokens must not fold and one more
// must. The last two cases repeat this with a stored call that has no result.
test.each([
  { tokens: 75_000, folded: 0, second: {} },
  { tokens: 75_001, folded: 40, second: {} },
  { tokens: 75_000, folded: 0, second: interrupted },
  { tokens: 75_001, folded: 40, second: interrupted },
])(
  'in a window of 100,000, a task of $tokens tokens is folded only above three quarters (%#)',
  async ({ tokens, folded, second }) => {
    await addModels({ narrow: { contextWindow: 100_000 } });
    await seed(thousands(74).map((row, n) => (n === 1 ? { ...row, ...second } : row)));
    view.provider.script('Fine');
    // The 74 seeded rows make 74,000 tokens and this message the rest. For 75,001 it is 1001 * 4 =
    // 4004 characters long.
    expect(await send('y'.repeat((tokens - 74_000) * 4), 'narrow')).toMatchObject({ success: true });

    expect((await rows()).filter(({ compressedInto }) => compressedInto)).toHaveLength(folded);
    const summary = /^You are Scripted.*\n\n<conversation_summary>\nCompressed (\d+) earlier messages/s;
    // Without a summary the pattern does not match and the count falls back to 0, which is what
    // the unfolded cases expect. Folded rows stay in the store and are merely marked.
    expect(Number(summary.exec(String(lastRequest()[0]?.content))?.[1] ?? 0)).toBe(folded);
  },
);

// Such a model can only write its call into the text. The call found there gets an id of its own
// and needs a decision from the user, even though the same tool is allowed in general.
test('the call of a model without tools is put to the user despite a standing allow', async () => {
  const written = 'Let me look. {"action":"shell_command","input":{"command":"git status"}} One moment.';
  await addModels({ plain: { supportsTools: false } });
  await allowShell();
  view.provider.script(written, 'No repository.');
  const sent = send('Status?', 'plain');
  await approveOnce();
  await sent;

  expect(await received('approval')).toMatchObject([{ callId: expect.stringMatching(/^fb_/), dangerous: true }]);
  // The result goes back as a user message, because a model without tools gets no tool role. Git
  // exits with 128 outside a repository.
  expect(lastRequest().slice(-2)).toEqual([
    { role: 'assistant', content: written },
    { role: 'user', content: expect.stringMatching(/^Result of shell_command:\nExit: 128/) },
  ]);
});

test('odd replies, other models, compression and a failed turn leave nothing that a provider refuses', async () => {
  await addModels({ plain: { supportsTools: false, supportsVision: false }, narrow: { contextWindow: 100_000 } });
  await allowShell();
  // These 80 rows come to 80,000 tokens, above three quarters of the narrow window, so the switch
  // to that model forces a compression.
  await seed(thousands(80));
  // Used as a scripted reply, so the system message is added while the first turn is still
  // running. The reply itself is empty.
  const switchModel = async () => {
    await view.call(conversation.appendSystem, task, '— Switched to Plain —');
    return '';
  };
  // The first reply breaks many rules at once: half a surrogate pair, blank ids, one id used
  // twice, an impossible tool name, and arguments that are cut off, empty or not an object.
  view.provider.script(
    [
      'Half \ud83d',
      { ...shell('echo one'), id: '' },
      { call: 'made up!', id: 'twice', args: '{"cut' },
      { call: 'shell_command', id: 'twice', args: '' },
      { call: '', id: ' ', args: '[]' },
    ],
    switchModel,
    'Plain answer',
    { status: 400, message: 'No.' },
    'Retried',
  );
  // The sends are awaited one by one, so they use up the script in order. The first takes two
  // replies, the others one each, and the 400 falls to the first Three.
  const answers = [await send('One \ud83d'), await send('Two', 'plain')];
  answers.push(await send('Three', 'narrow'), await send('Three', 'narrow'));

  expect(answers.map(({ success }) => success)).toEqual([true, true, false, true]);
  expect(lastRequest()[0]?.content).toMatch(/<conversation_summary>.*Switched to Plain.*This turn failed/s);
  // Each of the four odd calls has a result of its own, including the two that came with the same
  // id.
  expect(lastRequest().filter(({ role }) => role === 'tool')).toHaveLength(4);
});
