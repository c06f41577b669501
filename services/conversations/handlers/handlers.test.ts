/*
 * Exercises the conversation handlers as a caller of the bridge would, and checks both the answers
 * and what is left in the database. The handlers are registered before each test. The compaction
 * tests also script the provider's replies, and read its recorded chats to see what the model was
 * sent.
 */
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { conversation, sessions } from '#bridge';
import { getDb, transaction } from '#services/db';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { countRows, newTask, say } from '#tests/transcripts';
import { searchSessions } from '../search/sessions';
import { getMessages } from '../store/messages';
import { registerConversationHandlers, runningTurns } from './handlers';

const desktop = useDatabase();
beforeEach(registerConversationHandlers);

test('requests about a task that is gone say so', async () => {
  const answers = await Promise.all([
    desktop.ask(conversation.get, 'gone'),
    desktop.ask(conversation.getDraft, 'gone'),
    desktop.ask(conversation.setDraft, 'gone', {}),
    desktop.ask(conversation.lineage, ''),
    desktop.ask(conversation.compact, 'gone'),
    desktop.ask(conversation.delete, 'gone'),
  ]);
  // Each answer becomes true or its error text. The last entry shows that deleting a task that
  // does not exist succeeds.
  expect(answers.map((answer) => answer.success || answer.error)).toEqual([
    'Conversation not found',
    'Error: The draft task no longer exists.',
    'Error: The draft task no longer exists.',
    'conversationId is required',
    'conversation not found',
    true,
  ]);
});

test('a search answers 50 hits unless asked for others, and 200 at most', async () => {
  const task = newTask();
  // One match more than the highest limit, so that 200 hits prove the cap and not a shortage of
  // messages.
  transaction(() => Array.from({ length: 201 }, () => say(task, 'weir')));
  const hits = async (limit?: number) => (await desktop.call(sessions.search, 'weir', limit)).length;
  // No limit, 0 and -1 all give the default of 50, 2.5 counts as 2, and 500 is lowered to 200.
  expect(await Promise.all([undefined, 0, -1, 2.5, 500].map(hits))).toEqual([50, 50, 50, 2, 200]);
});

test('a task is deleted only after its turn has ended', async () => {
  const task = newTask();
  const saved: string[] = [];
  // Imitates a turn that still saves a message while it is being stopped. The wait puts that save
  // in a later pass of the event loop, so a deletion that did not await stop would run before it.
  async function stop(id: string) {
    await new Promise(setImmediate);
    saved.push(say(id, 'Cancelled', { role: 'assistant' }).conversationId);
  }
  onTestFinished(runningTurns.fill({ stop }));
  await desktop.call(conversation.delete, task);
  expect(saved).toEqual([task]);
  // The late message must be gone too, both from its table and from the search index.
  expect(['conversations', 'messages', 'sessions_fts'].map(countRows)).toEqual([0, 0, 0]);
});

describe('compaction', () => {
  const provider = useProvider();
  const CHANGED = 'Conversation changed while summarizing. Retry compaction after the active turn finishes.';
  const compact = (task: string) => desktop.call(conversation.compact, task);

  // Adds four messages, just enough for compaction. The reply without text and the tool output are
  // there to be left out, so only the question and the answer should reach the model.
  function addTurn(task: string): string {
    const call = { id: 'c', type: 'function', function: { name: 'shell_command', arguments: '{}' } } as const;
    say(task, 'Question');
    say(task, '', { role: 'assistant', toolCalls: [call] });
    say(task, 'Output', { role: 'tool', toolCallId: 'c' });
    say(task, 'Answer', { role: 'assistant' });
    return task;
  }

  function startTurn(task: string): void {
    getDb().exec(`
      INSERT INTO conversation_turns (id, conversation_id, kind, status, started_at, created_at, updated_at)
      VALUES ('turn', '${task}', 'regular', 'running', 1, 1, 1)`);
  }

  test('what was said is replaced by its summary, which the next compaction carries on', async () => {
    const task = addTurn(newTask('Heron'));
    // What the model should be sent after the instruction. The last entry is the closing request.
    const said = [
      { role: 'user', content: 'Question' },
      { role: 'assistant', content: 'Answer' },
      { role: 'user', content: expect.stringContaining('summary') },
    ];
    const instruction = { role: 'system', content: expect.stringMatching(/^You are a summarizer\./) };
    const content = expect.stringMatching(/^## Conversation compacted at [\d-]+T[\d:.]+Z\n\nIn short$/);
    provider.script('In short', 'Shorter');

    expect(await compact(task)).toEqual({ summary: 'In short' });
    expect(getMessages(task)).toMatchObject([{ role: 'system', content }]);
    // The words of the old transcript can no longer be found, but the task still can by its title.
    expect([searchSessions('question').length, searchSessions('heron').length]).toEqual([0, 1]);
    // Only the summary is left, and one message is below the minimum of four.
    await expect(compact(task)).rejects.toThrow('Conversation is too short to compact.');

    await compact(addTurn(task));
    // In the second request the earlier summary is sent as a user message. The question after it
    // has the same role, so the two are joined into one, and the rest follows as before.
    expect(provider.chats.map(({ messages }) => messages)).toEqual([
      [instruction, ...said],
      [instruction, { role: 'user', content: expect.stringMatching(/In short\n\nQuestion$/) }, ...said.slice(1)],
    ]);
  });

  // Each row holds the name of the case, what happens while the model is at work, its reply and
  // the expected error.
  test.each([
    ['the summary is empty', () => {}, ' ', 'Summarizer returned empty output.'],
    ['the provider fails', () => {}, { status: 400, message: 'Too long.' }, 'Too long.'],
    ['a message arrives meanwhile', (task: string) => say(task, 'Also'), 'In short', CHANGED],
    ['a turn starts meanwhile', startTurn, 'In short', CHANGED],
  ])('the transcript stays when %s', async (_, meanwhile, reply, failure) => {
    const task = addTurn(newTask());
    const before = getMessages(task);
    // The function runs when the provider is asked, which is after compaction has read the
    // transcript and before it replaces it.
    provider.script(() => {
      meanwhile(task);
      return reply;
    });
    await expect(compact(task)).rejects.toThrow(failure);
    // Only the first four are compared, because one of the cases adds a fifth message.
    expect(getMessages(task).slice(0, 4)).toEqual(before);
  });

  // The running turn has to be noticed before the request goes out, not just when the summary is
  // stored.
  test('no model is asked while a turn runs', async () => {
    const task = addTurn(newTask());
    startTurn(task);
    await expect(compact(task)).rejects.toThrow(CHANGED);
    expect(provider.chats).toEqual([]);
  });
});
