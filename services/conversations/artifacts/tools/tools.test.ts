/*
 * Runs the artifact tools as a model would, either one call at a time through `use` or in whole
 * turns against a scripted provider through `runTurn`. The tests compare three traces of a call:
 * its JSON answer or error, the events that reached the desktop, and what the database holds
 * afterwards. Each test starts with a new conversation. Failures matter as much as successes here,
 * since a refused call must leave the artifact alone and still let the turn finish.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { type ApiToolCall, chat, type Fields, type Message } from '#bridge';
import type { ToolCallContext } from '#services/base';
import { type ApiMessage, chatStream } from '#services/providers';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { createConversation } from '../../store/conversations';
import { getMessages } from '../../store/messages';
import { type NewMessage, saveMessage } from '../../store/save-message';
import { drainPendingArtifacts } from '../pending';
import { getArtifact, readArtifact } from '../read';
import { createArtifact } from '../store';
import { artifactTools } from './list';

const desktop = useDatabase();
const provider = useProvider();
/**
 * A chart with a single bar; the height tells versions apart, 1 for the original and 2 for the
 * update.
 */
const chart = (y: number) => JSON.stringify({ type: 'bar', data: [{ x: 'a', y }], xKey: 'x', yKeys: ['y'] });
/**
 * The slash and spaces in the title matter to the tests of export names.
 */
const CHART = { type: 'chart', title: 'Q3 revenue / cost', content: chart(1), fallbackText: 'one' };
/**
 * Fits a chart that is still at revision 1; the tests add the artifact id.
 */
const UPDATE = { expectedRevision: 1, content: chart(2), fallbackText: 'two' };
let task: string;

beforeEach(() => {
  task = createConversation(provider.model).id;
});

/**
 * Tools are looked up by the name the model would use. An unknown name throws before any handler
 * runs.
 */
async function runTool(name: string, args: Fields, context: ToolCallContext) {
  const { handler } = artifactTools.find(({ descriptor }) => descriptor.name === name)!;
  return (await handler(args, context)) as string;
}

/**
 * The given context is spread last, so a test can add a call id or remove the conversation by
 * passing undefined.
 */
async function use(name: string, args: Fields, context?: ToolCallContext) {
  return JSON.parse(await runTool(name, args, { conversationId: task, model: 'model', ...context }));
}

/**
 * Lists every visualization state received so far in order of arrival, which is why the tests pick
 * states by position.
 */
const shown = () => desktop.received(chat.onVisualizationState).map(({ visualization }) => visualization);

/** A turn against the scripted provider: tool rounds, and then the answer with the turn's visualizations. */
async function runTurn(conversationId: string, prompt: string): Promise<Message> {
  // One id for the whole turn: the tool calls run under it, and the final answer collects their
  // visualizations by it.
  const correlationId = randomUUID();
  const save = (message: Omit<NewMessage, 'id' | 'conversationId'>) =>
    saveMessage({ ...message, id: randomUUID(), conversationId });
  save({ role: 'user', content: prompt });
  // Ends with the first reply that has no tool calls; each round before that adds its messages to
  // the history the model sees next.
  for (;;) {
    const reply = await askModel(getMessages(conversationId));
    // Draining belongs to the final save, so the visualizations of all rounds end up on the answer
    // and not on the messages that made the calls.
    if (!reply.toolCalls) return save({ role: 'assistant', ...reply, artifacts: drainPendingArtifacts(correlationId) });
    // Saved before the tools run, because the history must show the calls ahead of their results.
    save({ role: 'assistant', ...reply });
    // The calls run one after the other, so their states arrive in the order of the calls.
    for (const { id, function: call } of reply.toolCalls) {
      const context = { conversationId, correlationId, callId: id, model: provider.model };
      // A failing tool becomes a text such as 'Error: ...' that the model reads as its result, so
      // the turn goes on.
      const content = await runTool(call.name, JSON.parse(call.arguments), context).catch(String);
      save({ role: 'tool', toolCallId: id, content });
    }
  }
}

function askModel(history: Message[]): Promise<{ content: string; toolCalls?: ApiToolCall[] }> {
  // The provider expects snake_case names for the calls and for the id that ties a result to its
  // call.
  const messages = history.map(
    ({ role, content, toolCalls, toolCallId }): ApiMessage => ({
      role,
      content,
      tool_calls: toolCalls,
      tool_call_id: toolCallId,
    }),
  );
  const tools = artifactTools.map(({ descriptor: { name, description, inputSchema } }) => ({
    type: 'function' as const,
    function: { name, description, parameters: inputSchema },
  }));
  // Failures can come through the callback or as a rejection of `chatStream` itself; both reject
  // this promise, so no error leaves the test hanging.
  return new Promise((resolve, onError) => {
    const onDone = (content: string, toolCalls?: ApiToolCall[]) => resolve({ content, toolCalls });
    chatStream(messages, provider.model, tools, { onChunk() {}, onDone, onError }).catch(onError);
  });
}

test('the answer of a turn carries the last state of each call, and its artifacts are linked to it', async () => {
  // A lone brace is no valid JSON, so this call fails after its loading card has appeared.
  const broken = { ...CHART, content: '{' };
  // Both calls belong to one reply, followed by a second reply with the closing text.
  provider.script(
    [CHART, broken].map((args) => ({ call: 'create_visualization', args })),
    'Here it is.',
  );
  const answer = await runTurn(task, 'Draw it.');

  const states = shown();
  // Each call shows a loading state and then its outcome. The ready state keeps the creation time
  // of its loading state, so the card holds its place in time.
  expect(states).toMatchObject([
    { callId: 'call_1', status: 'loading', artifactId: null, revision: null },
    { callId: 'call_1', status: 'ready', revision: 1, createdAt: states[0]!.createdAt },
    { callId: 'call_2', status: 'loading' },
    { callId: 'call_2', status: 'error', artifactId: null, error: 'chart content must be valid JSON' },
  ]);
  // The second and fourth states are the last of their calls; a failed chart is carried along too.
  expect(answer.artifacts).toEqual([states[1], states[3]]);
  const { artifact, revision } = readArtifact(states[1]!.artifactId!);
  expect(artifact).toMatchObject({
    sourceMessageId: answer.id,
    exportMimeType: 'application/json',
    exportMetadata: { visualization: true, fallbackText: 'one' },
    provenance: { source: 'create_visualization', toolCallId: 'call_1' },
  });
  expect(revision).toMatchObject({ sourceMessageId: answer.id, actorKind: 'assistant', actorId: provider.model });
  // Saving the answer has already emptied the list, so draining the same turn again finds nothing.
  expect(drainPendingArtifacts(artifact.provenance.correlationId as string)).toBeUndefined();
});

test("a fork that updates its source's chart is refused, and its answer is saved", async () => {
  provider.script({ call: 'create_visualization', args: CHART }, 'Here it is.');
  const artifactId = (await runTurn(task, 'Draw it.')).artifacts![0]!.artifactId!;
  // A snapshot for the comparison at the end, which must find content, revision and links
  // unchanged.
  const before = readArtifact(artifactId);
  const fork = createConversation(provider.model, { forkedFromId: task }).id;
  // Copies get new ids and leave out the artifacts, so the fork knows the chart from its history
  // without owning it.
  for (const message of getMessages(task)) {
    saveMessage({ ...message, id: randomUUID(), conversationId: fork, artifacts: undefined });
  }

  provider.script({ call: 'update_visualization', args: { artifactId, ...UPDATE } }, 'That chart is not mine.');
  await runTurn(fork, 'Double it.');

  // The refusal reaches the model as a tool message, and the turn still ends in a saved answer.
  expect(getMessages(fork).slice(-2)).toMatchObject([
    { role: 'tool', content: `Error: artifact belongs to another conversation: ${artifactId}` },
    { role: 'assistant', content: 'That chart is not mine.' },
  ]);
  expect(readArtifact(artifactId)).toEqual(before);
  // Both states stem from the first turn; the refused update did not even show a loading card.
  expect(shown()).toHaveLength(2);
});

test('an update shows the new revision, and a failed one the revision that stands', async () => {
  const { artifactId } = await use('create_visualization', CHART);
  // Expects revision 1 unless told otherwise, so the second plain call is already stale.
  const update = (changes?: Fields) => use('update_visualization', { artifactId, ...UPDATE, ...changes });
  expect(await update()).toEqual({ artifactId, revision: 2 });
  await expect(update()).rejects.toThrow('artifact revision conflict: expected 1, current 2');
  await expect(update({ expectedRevision: 2.5 })).rejects.toThrow('expectedRevision must be an integer');
  // One byte over the limit.
  await expect(update({ fallbackText: 'a'.repeat(32_769) })).rejects.toThrow('fallbackText exceeds 32768 bytes');

  // The first two states come from the creation. The stale update shows 2 both while loading and
  // after failing, since that is the revision that stands, not the 1 it expected.
  expect(shown().slice(2, 6)).toMatchObject([
    { status: 'loading', revision: 1, artifactId, title: CHART.title },
    { status: 'ready', revision: 2, fallbackText: 'two' },
    { status: 'loading', revision: 2 },
    { status: 'error', revision: 2 },
  ]);
  // The call id is null because the context of `use` sets none.
  expect(readArtifact(artifactId).revision.metadata).toEqual({ fallbackText: 'two', toolCallId: null });
});

test('a call that is wrong from the start shows no card', async () => {
  // A plain markdown artifact, which the visualization tool must refuse although the id exists.
  createArtifact({ id: 'notes', artifactType: 'markdown', title: 'Notes', content: 'text', actorKind: 'user' });
  const create = (args: Fields, context?: ToolCallContext) => use('create_visualization', args, context);
  await expect(create({ ...CHART, type: 'code' })).rejects.toThrow('unsupported visualization type: code');
  await expect(create({ ...CHART, title: ' ' })).rejects.toThrow('title is required');
  await expect(create(CHART, { conversationId: undefined })).rejects.toThrow('requires a conversation');
  await expect(use('update_visualization', { artifactId: 'notes', ...UPDATE })).rejects.toThrow(
    'artifact is not a visualization: notes',
  );
  // These checks come before the loading state; a call that cannot start leaves no card behind.
  expect(shown()).toEqual([]);
});

// The slash and spaces of the title turn into single hyphens, and the extension follows the type.
// A title of punctuation leaves nothing usable, so the default name is taken. In the last case the
// title has 201 units and comes back with 199: the emoji is dropped whole, never halved. The file
// name loses its leading space and then its emoji in the same way.
test.each([
  ['its title', { type: 'mermaid', content: 'pie' }, { exportFilename: 'Q3-revenue-cost.mmd' }],
  ['a default', { title: '?!' }, { exportFilename: 'visualization.json' }],
  [
    'the given name, cut between characters',
    { title: 'a'.repeat(199) + '😀', exportFilename: ' ' + 'b'.repeat(239) + '😀' },
    { title: 'a'.repeat(199), exportFilename: 'b'.repeat(239) },
  ],
])('a visualization is exported under %s', async (_name, args, expected) => {
  const { artifactId } = await use('create_visualization', { ...CHART, ...args });
  expect(getArtifact(artifactId)).toMatchObject(expected);
});

test('a model revises, annotates, proposes and reads any artifact', async () => {
  const { id: artifactId } = createArtifact({ artifactType: 'html', title: 'Page', content: 'a', actorKind: 'user' });
  const update = (args: Fields) => use('artifact_update', { artifactId, content: 'abc', ...args }, { callId: 'call' });
  // The note is trimmed before it is cut, so the leading space does not use up one of the 500
  // units.
  await update({ expectedRevision: 1, note: ' ' + 'n'.repeat(600) });
  // The content is the same 'abc' as before, and still a new revision is appended; equal content
  // is not merged.
  expect(await update({ expectedRevision: 2 })).toEqual({ artifactId, revision: 3 });
  await expect(update({ expectedRevision: 3, content: '<iframe>' })).rejects.toThrow('HTML embedded documents');

  // The range selects the 'b' of 'abc'; it serves the note on revision 2 and the proposal on
  // revision 3, which have the same text.
  const range = { artifactId, startOffset: 1, endOffset: 2 };
  const { annotationId } = await use('artifact_annotate', { ...range, revision: 2, body: 'why?' });
  const proposal = await use('artifact_propose_edit', { ...range, expectedRevision: 3, replacement: 'X' });
  expect(proposal).toMatchObject({ proposedContent: 'aXc', actorKind: 'assistant', actorId: 'model' });
  // The desktop gets the very proposal that the tool returned, once.
  expect(desktop.received(chat.onArtifactEditProposed)).toEqual([{ conversationId: task, proposal }]);

  // The note made on revision 2 is found when that revision is read, although 3 is current by
  // then.
  expect(await use('artifact_read', { artifactId, revision: 2 })).toMatchObject({
    revision: { metadata: { note: 'n'.repeat(500), toolCallId: 'call' } },
    annotations: [{ id: annotationId, body: 'why?', startOffset: 1, actorId: 'model' }],
  });
  // Still revision 3: the failed update and the pending proposal have not changed the artifact.
  expect((await use('artifact_read', { artifactId })).revision).toMatchObject({
    revision: 3,
    metadata: { note: null },
  });
  // The general tools send no visualization states, even when they write.
  expect(shown()).toEqual([]);
});
