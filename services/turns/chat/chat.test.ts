import { randomUUID } from 'node:crypto';
import { getEventListeners } from 'node:events';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type ChatSendRequest, chat, type MessageDocument, turn } from '#bridge';
import { createConversation, getMessages, pushPendingDocument, saveMessage } from '#services/conversations';
import { patchSettings } from '#services/settings';
import { toolRegistry } from '#services/tools';
import { useDatabase } from '#tests/database';
import { hold, useProvider } from '#tests/provider';
import { registerTurnControlHandlers } from '../control/handlers';
import { turnRuntimeRegistry } from '../ledger/registry';
import { TOOL_ROUND_CAP_MESSAGE } from '../rounds/rounds';
import * as unbuilt from '../unbuilt-domains';
import { runHeadlessTurn } from './agent-turn';
import { registerChatHandlers } from './handlers';

vi.mock('../unbuilt-domains', { spy: true });

const desktop = useDatabase();
const provider = useProvider();
let task: string;

const never = new Promise<never>(() => {});
const send = (content = 'Go', more?: Partial<ChatSendRequest>) =>
  desktop.ask(chat.send, { conversationId: task, model: provider.model, content, ...more });
const stop = () => desktop.call(chat.cancel, task);
const contents = () => getMessages(task).map(({ content }) => content);
const outcomes = () => desktop.received(chat.onTurnSettled).map(({ status }) => status);
const doneTexts = () => desktop.received(chat.onDone).map(({ message }) => message.content);
const streamed = (text: string) => vi.waitFor(() => expect(desktop.received(chat.onChunk).at(-1)?.content).toBe(text));
const steer = (input: ChatSendRequest['input'] = []) =>
  desktop.call(turn.steer, {
    conversationId: task,
    deliveryMode: 'steer',
    expectedTurnId: turnRuntimeRegistry.lookupActive(task)?.turnId,
    input,
  });

function checkFollowThrough() {
  const config = { mode: 'full', repairBudget: 5, followThroughRounds: 5, extractionModel: null } as const;
  vi.mocked(unbuilt.resolveWorldModelConfig).mockReturnValue(config);
}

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
  vi.resetAllMocks();
  registerChatHandlers();
  registerTurnControlHandlers();
  addTool('echo', async ({ text }) => `Echo ${text}`);
  addTool('hang', () => never);
  task = createConversation(provider.model).id;
});

test('rounds of calls get ids of their own, and the answer the reasoning of them all', async () => {
  const echo = (id: string, args: unknown) => ({ call: 'echo', id, args });
  provider.script(
    [{ reasoning: 'first' }, echo('same', { text: 'a' }), echo('', '')],
    echo('same', { text: 'x'.repeat(9000) }),
    [{ reasoning: 'last' }, 'Done'],
  );
  expect(await send()).toMatchObject({ success: true, data: { conversationId: task } });

  const rows = getMessages(task);
  const generated = expect.stringMatching(/^[a-z\d]{9}$/i);
  expect(rows.flatMap((row) => row.toolCallId ?? [])).toEqual(['same', generated, generated]);
  expect(rows.at(-1)?.reasoning).toBe('--- round 1 ---\nfirst\n\n--- round 2 ---\nlast');
  expect(rows.at(-2)?.content).toHaveLength(9005);
  expect(provider.chats[2]?.messages.at(-1)?.content).toContain(`ref="${rows.at(-2)?.id}"`);
  expect(desktop.received(chat.onRoundComplete)).toHaveLength(2);
});

test('a turn ends at the round cap, and leaves no listener on its signal', async () => {
  let signal = new AbortController().signal;
  provider.otherwise(() => {
    signal = turnRuntimeRegistry.lookupActive(task)!.signal;
    return { call: 'echo' };
  });
  expect(await send()).toEqual({ success: false, error: TOOL_ROUND_CAP_MESSAGE });
  expect([provider.chats.length, contents().length, outcomes()]).toEqual([50, 101, ['failed']]);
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
  expect(doneTexts()).toEqual([contents()[1], contents()[3], 'Fine']);
  expect(outcomes()).toEqual(['failed', 'failed', 'completed']);
});

describe('Stop', () => {
  test.each([
    ['off', { success: true }],
    ['on', { success: false, error: 'user-interrupt' }],
  ])('in mid-answer shows the words so far, with the follow-through check %s', async (check, answer) => {
    if (check === 'on') checkFollowThrough();
    provider.script(['Half', hold()]);
    const sent = send();
    await streamed('Half');
    await stop();
    expect(await sent).toMatchObject(answer);
    expect([doneTexts(), outcomes()]).toEqual([['Half [cancelled]'], ['cancelled']]);
    expect(unbuilt.runFollowThroughCheck).not.toHaveBeenCalled();
  });

  test('does not wait for a deaf tool, and keeps the documents made before', async () => {
    const document: MessageDocument = {
      id: 'd',
      name: 'a.md',
      mimeType: 'text/markdown',
      content: 'A',
      sizeBytes: 1,
      createdAt: 1,
    };
    provider.script({ call: 'hang' }, 'Again');
    const sent = send();
    await vi.waitFor(() => expect(desktop.received(chat.onToolCall)).toHaveLength(1));
    pushPendingDocument(turnRuntimeRegistry.lookupActive(task)?.correlationId, document);
    await stop();
    expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
    expect(getMessages(task).at(-1)).toMatchObject({
      content: '_[turn ended before its answer]_',
      documents: [{ name: 'a.md' }],
    });
    expect(await send()).toMatchObject({ success: true });
  });

  test('reaches a message that is still being routed', async () => {
    vi.mocked(unbuilt.routeChatTurn).mockReturnValue(never);
    const sent = send();
    await vi.waitFor(() => expect(unbuilt.routeChatTurn).toHaveBeenCalled());
    expect(await stop()).toBeNull();
    expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
    expect([contents(), outcomes()]).toEqual([[], []]);
  });

  test('from outside cancels the turn and leaves the queue alone', async () => {
    const outside = new AbortController();
    provider.script(['Half', hold()]);
    saveMessage({ id: randomUUID(), conversationId: task, role: 'user', content: 'Loop' });
    const running = runHeadlessTurn({ conversationId: task, model: provider.model, signal: outside.signal });
    await streamed('Half');
    await desktop.call(turn.queue, {
      conversationId: task,
      deliveryMode: 'queue',
      input: [{ type: 'text', text: 'Next' }],
    });
    outside.abort();
    await running;
    expect([outcomes(), turnRuntimeRegistry.lookupActive(task)]).toEqual([['cancelled'], null]);
  });

  test('sends no late error into the turn that follows', async () => {
    provider.script({ call: 'hang' }, 'New');
    const sent = send();
    await vi.waitFor(() => expect(desktop.received(chat.onToolCall)).toHaveLength(1));
    const stopped = desktop.requests.dispatch(chat.cancel.channel, [task]);
    await Promise.all([runHeadlessTurn({ conversationId: task, model: provider.model }), stopped, sent]);
    expect([desktop.received(chat.onError), doneTexts()]).toEqual([[], ['New']]);
  });
});

test('an answer is sent back once when a steer is rejected and a goal is still open', async () => {
  checkFollowThrough();
  vi.mocked(unbuilt.runFollowThroughCheck).mockResolvedValueOnce({
    continue: true,
    complaint: 'Not yet',
    systemNote: 'Open',
  });
  const pause = hold();
  provider.script(['First', pause], 'Second');
  const sent = send();
  await streamed('First');
  await steer([{ type: 'localImage', path: '/missing.png' }]);
  pause.release();
  await sent;
  expect(provider.chats[1]?.messages.slice(1).map(({ content }) => content)).toEqual(['Go', 'First', 'Not yet']);
  expect(doneTexts()).toEqual(['Open', 'Second']);
});

describe('a model that writes its calls as text', () => {
  const written = (action: string, text: unknown) =>
    `Let me see. ${JSON.stringify({ action, input: { text } })} Thanks.`;

  test('is corrected, and sees its results', async () => {
    patchSettings({ customModels: [{ ...provider.settings.customModels[0], supportsTools: false }] });
    provider.script(written('echo', 1), written('echo', 'a "}'), '{"action":"final","answer":"Done"}');
    await send();
    expect(contents()[2]).toBe('Tool-call validation failed (echo): echo: "text" expected string, got number');
    expect(getMessages(task)[4]?.toolCallId).toMatch(/^fb_/);
    expect(provider.chats[2]?.messages.slice(-2)).toEqual([
      { role: 'assistant', content: written('echo', 'a "}') },
      { role: 'user', content: 'Result of echo:\nEcho a "}' },
    ]);
    expect(contents().at(-1)).toBe('{"action":"final","answer":"Done"}');
  });

  test('loses its native tools at the third time in a row', async () => {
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
    expect(String(messages[0]?.content).split('Tool calling instructions:')).toHaveLength(2);
    expect(JSON.stringify(messages)).toMatch(/Echo early.*Echo late/);
    expect(outcomes()).toEqual(['completed', 'completed', 'completed']);
  });
});

test('research answers with its report, or leaves the question to the model when it finds nothing', async () => {
  const counts = { sourceCount: 3, acceptedCount: 2, singleSourceCount: 1, disputedCount: 0 };
  vi.mocked(unbuilt.routeChatTurn).mockResolvedValue({ kind: 'research', body: 'Why?', depth: 'quick' });
  vi.mocked(unbuilt.runDeepResearch)
    .mockResolvedValueOnce({ ...counts, filename: 'r.md', summary: 'Because.', providersUsed: [] })
    .mockRejectedValueOnce(new unbuilt.NoSourcesError());
  provider.script('From memory');
  await send('/research Why?');
  await send('/research Why?');
  expect(doneTexts()).toEqual([
    'Because.\n\n**Sources:** 3 (2 accepted, 1 single-source, 0 disputed) · Providers: none\n\n[Open full report](artifact://research/r.md)',
    'From memory',
  ]);
  expect(provider.chats[0]?.messages[0]?.content).toContain('Deep research fallback');
  expect([contents()[0], outcomes()]).toEqual(['Why?', ['completed', 'completed']]);
});
