/*
 * Checks what a saved message looks like when it is read again, and what saving it does to the
 * search index and to its artifacts. `say` saves and returns the message, and `getMessages` reads
 * the stored rows, so most tests compare the two. Others damage the rows directly, turn the clock
 * back or roll back a surrounding transaction. The last two cover the neighbours of the store:
 * documents held for a turn, and events for the main window.
 */
import { expect, test, vi } from 'vitest';
import { type ApiToolCall, chat, type VisualizationState } from '#bridge';
import { closeDb, getDb, transaction } from '#services/db';
import { useDatabase } from '#tests/database';
import { countRows, newDocument, newTask, say } from '#tests/transcripts';
import { getArtifact } from '../artifacts/read';
import { appendArtifactRevision, createArtifact } from '../artifacts/store';
import { searchSessions } from '../search/sessions';
import { emitChatEvent } from './chat-events';
import { getMessages } from './messages';
import { drainPendingDocuments, pushPendingDocument } from './pending-documents';

const desktop = useDatabase();

/**
 * `extra_content` is not part of the function call itself, but has to survive storing unchanged
 * like the rest.
 */
const CALL: ApiToolCall = {
  id: 'call_1',
  type: 'function',
  function: { name: 'shell_command', arguments: '{}' },
  extra_content: { google: { thought_signature: 'c2lnbmVk' } },
};

/**
 * The order of the counts in the expectations below: messages, index rows, artifacts, revisions.
 */
const storedRows = () => ['messages', 'sessions_fts', 'artifacts', 'artifact_revisions'].map(countRows);

/**
 * It expects revision 1, so it fits only an artifact that has not been edited yet.
 */
function revise(artifactId = ''): void {
  appendArtifactRevision({ artifactId, expectedRevision: 1, content: 'Edited', actorKind: 'user' });
}

test('a reply is stored and searched without its reasoning, with its tool markup as code', () => {
  const task = newTask();
  const saved = say(task, '<think>plan</think>\n\nAnswer <OUTPUT>\nx\n</OUTPUT>', { role: 'assistant', model: '' });

  closeDb();
  expect(getMessages(task)).toEqual([saved]);
  // The strict comparison also rejects keys that are present but undefined: the empty model must
  // leave no `model` field at all. `contentRaw` keeps the tool markup, but not the think block.
  expect(saved).toStrictEqual({
    id: saved.id,
    conversationId: task,
    role: 'assistant',
    content: 'Answer ```text\nx\n```',
    contentRaw: 'Answer <OUTPUT>\nx\n</OUTPUT>',
    reasoning: 'plan',
    timestamp: expect.any(Number),
  });
  // The query is another form of the stored word `Answer`, so this also covers matching by word
  // stem.
  expect(searchSessions('answers')).toMatchObject([{ messageId: saved.id }]);
  expect(searchSessions('plan')).toEqual([]);
});

test('other messages are stored as given, and only what the user and the model said is searched', () => {
  const task = newTask();
  const content = 'Try <bash>ls</bash>';
  const given = [
    { role: 'user' },
    { role: 'assistant', toolCalls: [CALL], model: 'm', stage: 'planner', proofStatus: 'waived', draft: 'First' },
    { role: 'tool', toolCallId: CALL.id },
    { role: 'system' },
  ] satisfies Parameters<typeof say>[2][];

  const saved = given.map((fields) => say(task, content, fields));
  expect(saved).toMatchObject(given.map((fields) => ({ ...fields, content })));
  // The draft is on the message that the save returns, but it is not stored.
  expect(getMessages(task)).toEqual(saved.map(({ draft, ...message }) => message));
  // The four messages have the same text, so the missing hits for the tool and system messages are
  // due to their role alone.
  expect(searchSessions('try').map(({ messageId }) => messageId)).toEqual([saved[0]?.id, saved[1]?.id]);

  // One column is broken JSON, the other valid JSON that is no list. Both fields must be absent
  // from the message.
  getDb().exec(`UPDATE messages SET tool_calls = '[broken', documents = '{}'`);
  expect(getMessages(task).filter((message) => 'toolCalls' in message || 'documents' in message)).toEqual([]);
  // Here both are lists, and only elements that are objects are kept: none of the tool calls, and
  // one of the four documents. Its `artifactId` is no string, which must not make the read fail.
  getDb().exec(`UPDATE messages SET tool_calls = '[null]', documents = '[null, 7, [], {"artifactId": {}}]'`);
  expect(getMessages(task)[0]).toMatchObject({ toolCalls: [], documents: [{}] });
});

test('a result stays after its call when the clock stands still or steps back', () => {
  const task = newTask();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(10_000);
  // The ids run backwards, c, b, a, so an order by id would be noticed. The first two share a
  // timestamp, and only the order of insertion separates them.
  say(task, 'question', { id: 'c' });
  say(task, 'call', { id: 'b', role: 'assistant', toolCalls: [CALL] });
  clock.mockReturnValue(8000);
  // The clock says 8000, but the save raises the time to 10,000, that of the newest message.
  // Otherwise the result would sort before its call.
  expect(say(task, 'result', { id: 'a', role: 'tool' }).timestamp).toBe(10_000);
  expect(getMessages(task).map(({ content }) => content)).toEqual(['question', 'call', 'result']);
});

test('a document follows its artifact, and its copy in another task has an artifact of its own', () => {
  const [source, fork] = [newTask(), newTask()];
  const [original] = say(source, 'Here', { documents: [newDocument()] }).documents!;
  // The stored document still says revision 1. The 2 expected next comes from the artifact, which
  // is looked up on each read.
  revise(original?.artifactId);
  const { documents } = getMessages(source)[0]!;
  expect(documents).toEqual([{ ...original, revision: 2 }]);
  // Saved again in its own task, the document keeps its artifact and its revision.
  expect(say(source, 'Again', { documents }).documents).toEqual(documents);

  // The documents passed in name the source's artifact at revision 2. As another task owns it, the
  // copy gets a new artifact that starts at revision 1.
  const [copy] = say(fork, 'Here', { documents }).documents!;
  expect(getMessages(fork)[0]?.documents).toEqual([copy]);
  expect(copy?.revision).toBe(1);
  expect(getArtifact(copy!.artifactId!)?.conversationId).toBe(fork);
});

test('a chart is linked to its message, but never taken from another task', () => {
  const [task, other] = [newTask(), newTask()];
  const { id } = createArtifact({
    conversationId: task,
    artifactType: 'chart',
    title: 'Sales',
    content: '{}',
    actorKind: 'assistant',
  });
  const artifacts = [{ artifactId: id, status: 'ready' } as VisualizationState];

  // The message keeps its reference to the chart, but the chart gets no link to a message of a
  // task that does not own it.
  expect(say(other, 'Mine', { artifacts }).artifacts).toEqual(artifacts);
  expect(getArtifact(id)).toMatchObject({ conversationId: task, sourceMessageId: undefined });
  const message = say(task, 'Mine', { artifacts });
  expect(getArtifact(id)?.sourceMessageId).toBe(message.id);
});

test("a save is undone with its caller's transaction, but not by a failing index", () => {
  const task = newTask();
  const save = () => say(task, 'Here', { documents: [newDocument()] });
  const failAfterSaving = () => {
    save();
    // Counted inside the transaction, so the zeros below show a rollback and not a save that never
    // happened.
    expect(storedRows()).toEqual([1, 1, 1, 1]);
    throw new Error('changed my mind');
  };
  expect(() => transaction(failAfterSaving)).toThrow('changed my mind');
  expect(storedRows()).toEqual([0, 0, 0, 0]);

  // Without its table the index cannot be written. The message and its document must be committed
  // all the same.
  getDb().exec('DROP TABLE sessions_fts');
  transaction(save);
  closeDb();
  expect(storedRows()).toEqual([1, 0, 1, 1]);
});

test("a turn's documents are handed out once", () => {
  const documents = [newDocument(), newDocument()];
  for (const document of documents) pushPendingDocument('turn', document);
  // Without a turn there is nothing to file the document under, so it must not turn up in a later
  // drain.
  pushPendingDocument(undefined, newDocument());
  expect([undefined, 'turn', 'turn'].map(drainPendingDocuments)).toEqual([undefined, documents, undefined]);
});

test('chat events reach the main window and no other', () => {
  const other = desktop.windows.create({ bridge: false, width: 800, height: 600 });
  const sentToOther = vi.spyOn(other, 'send');
  emitChatEvent(chat.onChunk, { conversationId: 'c', content: 'seen' });
  // With the main window closed, the second event is dropped without an error.
  desktop.windows.main()?.close();
  emitChatEvent(chat.onChunk, { conversationId: 'c', content: 'dropped' });
  expect(desktop.received(chat.onChunk)).toEqual([{ conversationId: 'c', content: 'seen' }]);
  expect(sentToOther).not.toHaveBeenCalled();
});
