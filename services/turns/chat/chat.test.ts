/*
 * Drives whole turns from the request that the interface sends down to the stored messages, with a
 * provider that replays scripted replies in order. A test scripts the replies, sends a message,
 * perhaps interferes, and then compares the stored rows, the requests that the provider got and
 * the events pushed to the desktop. Interference needs a known moment, so tests wait for a chunk,
 * a tool call or a mocked step before they stop, steer or quit. Handlers, tools and the current
 * task are set up anew before each test.
 */
import { getEventListeners } from 'node:events';
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTick } from 'node:timers/promises';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type ChatSendRequest, chat, type DeliveryMode, type InputItem, type Message, turn } from '#bridge';
import { buildMemoryBlock, createConversation, getMessages, pushPendingDocument } from '#services/conversations';
import { getDb } from '#services/db';
import { buildRetrievalBlock, routeChatTurn } from '#services/knowledge';
import { patchSettings, setActiveWorkspace } from '#services/settings';
import { toolRegistry } from '#services/tools';
import { extractGoals, runFollowThroughCheck } from '#services/verification';
import { useDatabase } from '#tests/database';
import { hold, type Reply, useProvider } from '#tests/provider';
import { tempFolder } from '#tests/temp';
import { newDocument, say } from '#tests/transcripts';
import { registerTurnControlHandlers } from '../control/handlers';
import { stopRunningTurn } from '../control/interrupt';
import { turnRuntimeRegistry } from '../ledger/registry';
import { runHeadlessTurn } from './agent-turn';
import { registerChatHandlers } from './handlers';

// With `spy` the real functions keep running and record their calls, until a test replaces one to
// make it hang or answer differently.
vi.mock('#services/knowledge', { spy: true });
vi.mock('#services/verification', { spy: true });
vi.mock('node:fs/promises', { spy: true });

const desktop = useDatabase();
const provider = useProvider();
let task: string;

/**
 * Plays a step that ignores being stopped: whoever awaits it without a way out hangs the test.
 */
const never = new Promise<never>(() => {});
const request = (content: string) => ({ conversationId: task, model: provider.model, content });
const send = (content = 'Go', more?: Partial<ChatSendRequest>) =>
  desktop.ask(chat.send, { ...request(content), ...more });
/** Reaches its handler in this very tick, as two requests in one packet do. */
const atOnce = ({ channel }: { channel: string }, argument: unknown) => desktop.requests.dispatch(channel, [argument]);
const stop = () => desktop.call(chat.cancel, task);
/**
 * Includes the user's messages and tool results. An assistant row that holds nothing but calls
 * shows up as an empty string.
 */
const contents = () => getMessages(task).map(({ content }) => content);
const outcomes = () => desktop.received(chat.onTurnSettled).map(({ status }) => status);
const doneTexts = () => desktop.received(chat.onDone).map(({ message }) => message.content);
/**
 * Looks at what was pushed since the record was last emptied, so it marks the start of the first
 * reply, not of a later one in the same test.
 */
const underWay = () =>
  vi.waitFor(() => expect([...desktop.received(chat.onChunk), ...desktop.received(chat.onToolCall)]).not.toEqual([]));
/**
 * A steer names the turn it is meant for, here the one active at the moment of the call. A queued
 * follow-up names none.
 */
const followUp = (deliveryMode: DeliveryMode, input: InputItem[] = [{ type: 'text', text: 'Next' }]) =>
  desktop.call(turn[deliveryMode], {
    conversationId: task,
    deliveryMode,
    expectedTurnId: deliveryMode === 'steer' ? turnRuntimeRegistry.lookupActive(task)?.turnId : undefined,
    input,
  });

/**
 * The schema declares `text` a string, which the test of corrected calls relies on: a number there
 * has to be rejected.
 */
function addTool(name: string, handler: Parameters<typeof toolRegistry.registerNative>[1]) {
  const inputSchema = { type: 'object', properties: { text: { type: 'string' } } };
  toolRegistry.registerNative(
    {
      id: name,
      name,
      title: name,
      description: name,
      inputSchema,
      risks: ['read'],
      requiresApproval: false,
      enabled: true,
      providerKind: 'native',
      providerId: 'internal',
    },
    handler,
  );
}

beforeEach(() => {
  // Without the reset, a routeChatTurn that one test left hanging would hold up the messages of
  // the next.
  vi.resetAllMocks();
  registerChatHandlers();
  registerTurnControlHandlers();
  addTool('echo', async ({ text }) => `Echo ${text}`);
  addTool('hang', () => never);
  task = createConversation(provider.model).id;
});

test('rounds of calls get ids of their own, and the answer the reasoning of them all', async () => {
  const echo = (id: string, args: unknown) => ({ call: 'echo', id, args });
  // The provider gives one id twice, in different rounds, and once an empty one. Just the first
  // "same" may stay, since a result is matched to its call by id.
  provider.script(
    [{ reasoning: 'first' }, echo('same', { text: 'a' }), echo('', '')],
    echo('same', { text: 'x'.repeat(9000) }),
    [{ reasoning: 'last' }, 'Done'],
  );
  expect(await send()).toMatchObject({ success: true, data: { conversationId: task } });

  const rows = getMessages(task);
  const generated = expect.stringMatching(/^[a-z\d]{9}$/i);
  expect(rows.flatMap((row) => row.toolCallId ?? [])).toEqual(['same', generated, generated]);
  // The round in the middle brought no reasoning and is not counted, so that of the third reply
  // stands under round 2.
  expect(rows.at(-1)?.reasoning).toBe('--- round 1 ---\nfirst\n\n--- round 2 ---\nlast');
  // "Echo " and 9000 letters make 9005: the row keeps the whole result, while the text sent to the
  // model refers to that row by its id.
  expect(rows.at(-2)?.content).toHaveLength(9005);
  expect(provider.chats[2]?.messages.at(-1)?.content).toContain(`ref="${rows.at(-2)?.id}"`);
  // Three replies make two completed rounds, as the answer itself is not reported as one.
  expect(desktop.received(chat.onRoundComplete)).toHaveLength(2);
});

test('a folder that is opened while a turn is being prepared does not become its workspace', async () => {
  const { path } = setActiveWorkspace(tempFolder());
  // Retrieval is part of the preparation, so the switch falls between the start of the turn and
  // its first call. The tool must still report the first folder.
  vi.mocked(buildRetrievalBlock).mockImplementationOnce(async () => {
    setActiveWorkspace(tempFolder());
    return '';
  });
  addTool('where', async (_, { workspacePath = '' }) => workspacePath);
  provider.script({ call: 'where' }, 'Done');
  await send();
  expect(contents()).toEqual(['Go', '', path, 'Done']);
});

test('50 rounds leave no listener on the signal of their turn', async () => {
  let signal = new AbortController().signal;
  provider.otherwise(() => {
    // The signal has to be caught while the turn runs, because afterwards the registry no longer
    // has an active turn for the task.
    signal = turnRuntimeRegistry.lookupActive(task)!.signal;
    return { call: 'echo' };
  });
  await send();
  // The provider would ask for calls forever, so the count also shows that a turn ends after 50
  // rounds.
  expect(provider.chats).toHaveLength(50);
  expect(getEventListeners(signal, 'abort')).toEqual([]);
});

test.each<[Partial<ChatSendRequest>, string]>([
  [{ content: ' ' }, 'chat:send: content (non-empty string) is required'],
  [{ model: '' }, 'chat:send: model id is required'],
  [{ conversationId: 'gone' }, 'The task no longer exists.'],
  [
    { model: 'deepseek-v4-pro', input: [{ type: 'localImage', path: '/a.png' }] },
    'This model does not support images. Choose a vision model or remove the images.',
  ],
])('the message %j is refused, and nothing is stored', async (request, error) => {
  expect(await send('Go', request)).toEqual({ success: false, error });
  expect(contents()).toEqual([]);
});

test('a failed turn keeps what arrived or says that nothing did, and the next one is accepted', async () => {
  // The second turn uses up two replies: its stream drops after "Half", and the renewed request is
  // refused with "Gone". The row therefore holds both the words that arrived and the later error.
  provider.script(
    { status: 400, message: 'No.' },
    ['Half', { wait: 50 }, { drop: true }],
    { status: 400, message: 'Gone' },
    'Fine',
  );
  await send('One');
  expect(contents()[1]).toMatch(/^This turn failed before a reply could be generated: .*No\./);
  await send('Two');
  expect(contents()[3]).toMatch(/^Half\n\n_\[stream interrupted: .*Gone.*\]_$/);
  expect(await send('Three')).toMatchObject({ success: true });
  // Failed turns announce a final message too, the same text that was stored.
  expect(doneTexts()).toEqual([contents()[1], contents()[3], 'Fine']);
  expect(outcomes()).toEqual(['failed', 'failed', 'completed']);
});

describe('Stop', () => {
  // With the check off, the stopped answer is returned and the request succeeds. With it on, the
  // request fails with the interrupt. The stored outcome is "cancelled" in both cases, and a
  // stopped answer is not checked.
  test.each([
    ['off', { success: true }],
    ['on', { success: false, error: 'user-interrupt' }],
  ])('in mid-answer shows the words so far, with the follow-through check %s', async (check, answer) => {
    if (check === 'off') patchSettings({ worldModelFollowThroughRounds: 0 });
    provider.script(['Half', hold()]);
    const sent = send();
    await underWay();
    await stop();
    expect(await sent).toMatchObject(answer);
    expect([doneTexts(), outcomes()]).toEqual([['Half [cancelled]'], ['cancelled']]);
    expect(runFollowThroughCheck).not.toHaveBeenCalled();
  });

  test('does not wait for a deaf tool, and keeps the documents made before', async () => {
    provider.script({ call: 'hang' }, 'Again');
    const sent = send();
    await underWay();
    // The document waits under the correlation id of the running turn. As no words have arrived,
    // the stored message needs a placeholder text to carry it.
    pushPendingDocument(turnRuntimeRegistry.lookupActive(task)?.correlationId, newDocument());
    await stop();
    expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
    expect(getMessages(task).at(-1)).toMatchObject({
      content: '_[turn ended before its answer]_',
      documents: [{ name: 'notes.md' }],
    });
    expect(await send()).toMatchObject({ success: true });
  });

  test('reaches a message that is still being routed', async () => {
    vi.mocked(routeChatTurn).mockReturnValue(never);
    const sent = send();
    await vi.waitFor(() => expect(routeChatTurn).toHaveBeenCalled());
    // There is no turn to report on yet, hence null. The message is stored after routing, so
    // nothing of it remains and no outcome is announced.
    expect(await stop()).toBeNull();
    expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
    expect([contents(), outcomes()]).toEqual([[], []]);
  });

  test('from outside cancels the turn and leaves the queue alone', async () => {
    const outside = new AbortController();
    provider.script(['Half', hold()]);
    // runHeadlessTurn expects the user's message in the database, so it is stored by hand here.
    say(task, 'Loop');
    const running = runHeadlessTurn({ conversationId: task, model: provider.model, signal: outside.signal });
    await underWay();
    await followUp('queue');
    outside.abort();
    await expect(running).rejects.toThrow();
    // A dispatched follow-up would show as an active turn or a second outcome. A cancelled turn
    // must start neither.
    expect([outcomes(), turnRuntimeRegistry.lookupActive(task)]).toEqual([['cancelled'], null]);
  });

  test.each<[string, Reply, string[]]>([
    ['a call', { call: 'hang' }, ['New']],
    ['an answer', ['Half', hold()], ['Half [cancelled]', 'New']],
  ])('during %s sends no late phase or error into a turn that starts at once', async (_, reply, done) => {
    provider.script(reply, 'New');
    const sent = send();
    await underWay();
    // Forgets the events of the first turn up to here, so that whatever it still sends after the
    // stop stands out.
    desktop.pushed.length = 0;
    // The cancellation is dispatched first and the new turn starts in the same tick, before the
    // old one has had time to unwind. The single pair of phases must belong to the new turn.
    await Promise.all([
      atOnce(chat.cancel, task),
      runHeadlessTurn({ conversationId: task, model: provider.model }),
      sent,
    ]);
    expect(desktop.received(chat.onPhase).map(({ phase }) => phase)).toEqual(['understanding', 'done']);
    expect([desktop.received(chat.onError), doneTexts()]).toEqual([[], done]);
  });

  test('lets the stopped answer be saved before a message that follows at once', async () => {
    provider.script(['Half', hold()], 'New');
    const sent = send();
    await underWay();
    // Both requests arrive before the stopped turn can save anything. If the second did not wait,
    // "Next" would be stored ahead of "Half [cancelled]".
    await Promise.all([sent, atOnce(chat.cancel, task), atOnce(chat.send, request('Next'))]);
    expect(contents()).toEqual(['Go', 'Half [cancelled]', 'Next', 'New']);
  });

  test.each(['steer', 'queue'] as const)('gives back a follow-up (%s) whose image is still loading', async (mode) => {
    // Two gates set the order: the answer ends first, which lets the follow-up begin to load its
    // image, and the image arrives after the stop.
    const [answered, loaded] = [hold(), hold()];
    vi.mocked(readFile).mockImplementation(() => loaded.wait.then(() => Buffer.from('image')));
    provider.script(['First', answered]);
    const sent = send();
    await underWay();
    await followUp(mode, [{ type: 'localImage', path: import.meta.filename, mimeType: 'image/png' }]);
    answered.release();
    await vi.waitFor(() => expect(readFile).toHaveBeenCalled());

    expect(await stop()).toMatchObject({ recoveredFollowUps: 1 });
    await Promise.all([sent, turnRuntimeRegistry.whenIdle(task)]);
    loaded.release();
    // Gives the late image a pass through the event loop, in which a follow-up that was not really
    // withdrawn would start. The single provider request below shows that none did.
    await nextTick();
    expect(await desktop.call(turn.listFollowups, task)).toMatchObject([{ status: 'recovered' }]);
    expect([contents(), provider.chats.length]).toEqual([['Go', 'First'], 1]);
  });
});

test('quitting in mid-answer keeps the words, the queue, and a steer as a draft', async () => {
  provider.script(['Half', hold()]);
  const sent = send();
  await underWay();
  await followUp('steer');
  await followUp('queue');
  await turnRuntimeRegistry.shutdown();
  expect([contents(), outcomes()]).toEqual([['Go', 'Half [cancelled]'], ['cancelled']]);
  // A steer was meant for the turn that is gone, so it comes back as a draft. The queued one keeps
  // its place.
  expect(await desktop.call(turn.listFollowups, task)).toMatchObject([{ status: 'recovered' }, { status: 'queued' }]);
  // Waits for the request itself, so that its end does not run into the next test.
  await sent;
});

test('clearing a task for deletion also ends a message that has no turn yet', async () => {
  vi.mocked(routeChatTurn).mockReturnValue(never);
  const sent = send();
  await vi.waitFor(() => expect(routeChatTurn).toHaveBeenCalled());
  // Called directly, not through the cancel request, and it has to find the message although no
  // turn is registered for it.
  await stopRunningTurn(task);
  expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
});

test.each([
  ['a route', routeChatTurn],
  ['its goals', extractGoals],
])('the turn goes on after 30 s without %s', async (_, step) => {
  const asked = hold();
  vi.mocked(step).mockImplementation(() => {
    asked.release();
    return never;
  });
  provider.script('Done');
  // Just these two timers are faked, so that the rest of the asynchronous work goes on by itself.
  // They must be in place before the message is sent, or the step's limit would run on the real
  // clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const sent = send('Fix the login');
  // The clock may move no sooner than the step has been asked, as its limit would not be running
  // yet.
  await asked.wait;
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
  expect([(await sent).success, contents()]).toEqual([true, ['Fix the login', 'Done']]);
});

test('a memory folder that cannot be listed does not cost the turn', async () => {
  writeFileSync(join(desktop.userData, 'oskavel-memory'), 'a file in its place');
  // Proves that the obstacle works. Otherwise the test would pass without having tried anything.
  expect(buildMemoryBlock).toThrow();
  provider.script('Done');
  expect(await send()).toMatchObject({ success: true });
});

test('a database that refuses the results fails the turn, and the task goes on without that exchange', async () => {
  // Refuses the second of two results from one round. "Echo a" is missing below as well, so the
  // results of a round are stored together or not at all.
  getDb().exec(`
    CREATE TEMP TRIGGER refuse BEFORE INSERT ON messages WHEN NEW.content = 'Echo b'
    BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  provider.script(
    ['a', 'b'].map((text) => ({ call: 'echo', args: { text } })),
    'Fine',
  );
  expect(await send()).toEqual({ success: false, error: 'disk is full' });
  await send('Again');
  expect([contents(), outcomes()]).toEqual([
    ['Go', '', 'Again', 'Fine'],
    ['failed', 'completed'],
  ]);
});

// Quotes, the final full stop and the line break are stripped. If nothing is left, the first 40 of
// the message's 50 characters become the title.
test.each([
  ['"Fix Login Page."\n', 'Fix Login Page'],
  ['""', 'x'.repeat(40)],
])('the reply %j gives the title %j', async (reply, title) => {
  // The request names no model, so the one used for titles is pointed at the scripted provider.
  patchSettings({ customModels: [{ ...provider.settings.customModels[0], id: 'deepseek-v4-flash' }] });
  provider.script(reply);
  expect(await desktop.call(chat.generateTitle, 'x'.repeat(50))).toBe(title);
});

test('an answer is sent back once when a steer is rejected and a goal is still open', async () => {
  // Applies to one check, so the second answer ends the turn.
  vi.mocked(runFollowThroughCheck).mockResolvedValueOnce({
    continue: true,
    complaint: 'Not yet',
    systemNote: 'Open',
  });
  const pause = hold();
  provider.script(['First', pause], 'Second');
  const sent = send();
  await underWay();
  // The image does not exist, so the steer is rejected while the answer is being finished.
  // Together with the open goal this makes two reasons to go on, yet "First" may stand in the next
  // request once.
  await followUp('steer', [{ type: 'localImage', path: '/missing.png' }]);
  pause.release();
  await sent;
  expect(provider.chats[1]?.messages.slice(1).map(({ content }) => content)).toEqual(['Go', 'First', 'Not yet']);
  const shown = desktop.pushed.flatMap(({ payload }) => (payload as { message?: Message }).message?.content ?? []);
  // The user sees the system note "Open", whereas the complaint "Not yet" goes to the model alone.
  // The set removes repeats, as one message can be pushed several times.
  expect([...new Set(shown)]).toEqual(['First', 'Open', 'Second']);
});

describe('a model that writes its calls as text', () => {
  // Puts the call between two sentences, so that it has to be found inside ordinary prose.
  const written = (action: string, text: unknown) =>
    `Let me see. ${JSON.stringify({ action, input: { text } })} Thanks.`;

  test('is corrected, and sees its results', async () => {
    patchSettings({ customModels: [{ ...provider.settings.customModels[0], supportsTools: false }] });
    // The first call fails on its number. The second carries a quote and a brace inside its
    // string, which would end the call too early if braces were merely counted.
    provider.script(written('echo', 1), written('echo', 'a "}'), '{"action":"final","answer":"Done"}');
    await send();
    expect(contents()[2]).toBe('Tool-call validation failed (echo): echo: "text" expected string, got number');
    expect(getMessages(task)[4]?.toolCallId).toMatch(/^fb_/);
    // A model without native tools has no call to attach a result to, so the result returns as a
    // user message.
    expect(provider.chats[2]?.messages.slice(-2)).toEqual([
      { role: 'assistant', content: written('echo', 'a "}') },
      { role: 'user', content: 'Result of echo:\nEcho a "}' },
    ]);
    expect(contents().at(-1)).toBe('{"action":"final","answer":"Done"}');
  });

  test('loses its native tools at the third time in a row', async () => {
    // The first turn takes two replies, the second one and the third three. "<bash>", the shell
    // fence and the written call are the three in a row, so the count carries over from turn to
    // turn.
    provider.script(
      { call: 'echo', args: { text: 'early' } },
      '<bash>',
      '```sh',
      written('echo', 'late'),
      { call: 'echo' },
      'Done',
    );
    for (const prompt of ['One', 'Two', 'Three']) await send(prompt);
    const { tools, messages } = provider.chats.at(-1)!;
    expect(tools).toBeUndefined();
    // Two parts mean that the instructions occur once, although the last turn took several rounds.
    expect(String(messages[0]?.content).split('Tool calling instructions:')).toHaveLength(2);
    // The result of the earlier native call must stay in the history beside that of the written
    // one after the change.
    expect(JSON.stringify(messages)).toMatch(/Echo early.*Echo late/);
    expect(outcomes()).toEqual(['completed', 'completed', 'completed']);
  });
});
