/*
 * Calls the pure functions behind the chat state directly on small hand-made values and compares
 * what they return. One test follows attachments into turn input, one takes typed text back out of
 * stored prompts, one reorders queued follow-ups, and one joins messages with tool records. Many
 * values are partial objects cast to their type, so a function that starts to read another field
 * needs it added here too.
 */
import { expect, test } from 'vitest';
import type { ComposerAttachment, FollowUp, Message, ToolCallRecord } from '#bridge';
import { PLAN_PREAMBLE } from '#bridge';
import { file } from './fixtures/chat-view';
import { buildCanonicalFollowUpInput, getRecentUserPromptsFrom } from './input';
import { hydrateToolHistory } from './tool-history';
import { moveQueuedFollowUp } from './turn-state';

const text = (text: string) => ({ type: 'text', text });

// The item list must match in length as well, so each attachment adds exactly one item after the
// trimmed "Hi". The last two rows differ only in content length: with a source path, one character
// still travels as the image itself, while 1,000,001 characters exceed the item limit and go as a
// path.
test.each<[ComposerAttachment, object]>([
  [file('Main.PY'), text('[Attachment Main.PY]\n```py\nx\n```')],
  [file('Makefile'), text('[Attachment Makefile]\n```\nx\n```')],
  [file('a', { kind: 'pdf', content: '' }), text('[PDF a]\n(no extractable text)')],
  [file('a', { kind: 'binary' }), text('[Attachment a: binary file, content not included.]')],
  [file('a', { kind: 'rag-pending' }), text('[Indexing a — chunks not yet available for this turn]')],
  [file('a', { kind: 'image' }), { type: 'image', imageUrl: 'x' }],
  [file('a', { kind: 'image', sourcePath: '/a' }), { type: 'image', imageUrl: 'x' }],
  [file('a', { kind: 'image', sourcePath: '/a', content: 'x'.repeat(1_000_001) }), { type: 'localImage', path: '/a' }],
])('an attachment becomes one item behind the text: %#', (attachment, item) => {
  expect(buildCanonicalFollowUpInput(' Hi ', [attachment])).toMatchObject([text('Hi'), item]);
});

test('recalled prompts hold only what was typed', () => {
  // Listed oldest first, while the result is newest first. An attachment block is cut only behind
  // typed text, so a prompt that begins with "[PDF a]" counts as typed. The blank prompt is
  // skipped without using up the limit, which is why a limit of 1 still finds "See".
  const contents = [`${PLAN_PREAMBLE}Plan`, '[PDF a]\nx', 'See\n\n[PDF a]\nx', ' '];
  const messages = contents.map((content) => ({ role: 'user', content }) as Message);
  expect(getRecentUserPromptsFrom(messages)).toEqual(['See', '[PDF a]\nx', 'Plan']);
  expect(getRecentUserPromptsFrom(messages, 1)).toEqual(['See']);
});

test('a queued follow-up moves only where there is room', () => {
  // The array holds c, a, b, but the positions say a, b, c, so the result must follow position and
  // not array order.
  const queued = [2, 0, 1].map((position) => ({ id: 'abc'[position], position }) as FollowUp);
  const move = (id: string, direction: -1 | 1) => moveQueuedFollowUp(queued, id, direction).join('');
  expect([move('c', -1), move('a', -1), move('c', 1), move('gone', 1)]).toEqual(['acb', 'abc', 'abc', 'abc']);
});

test('cards are rebuilt from messages and ledger', () => {
  const call = (id: string, args: string) => ({ id, type: 'function', function: { name: 't', arguments: args } });
  const messages = [
    { role: 'assistant', timestamp: 5, toolCalls: [call('whole', '{"a":1}'), call('list', '[1]')] },
    { role: 'tool', timestamp: 6, toolCallId: 'whole', content: 'All of it' },
  ] as Partial<Message>[] as Message[];
  // With 10 as the third argument, a running record that started at 10 stays running and one from
  // 9 becomes unknown. For "whole", the full tool message wins over the ledger's shorter result.
  const records = [
    { id: 'now', status: 'running', startedAt: 10 },
    { id: 'stale', status: 'running', startedAt: 9 },
    { id: 'short', status: 'denied', startedAt: 7, result: 'Some' },
    { id: 'whole', status: 'done', startedAt: 6, result: 'All' },
  ] as ToolCallRecord[];
  expect(hydrateToolHistory(messages, records, 10)).toMatchObject([
    { callId: 'list', status: 'unknown', args: {}, rawArguments: '[1]' },
    { callId: 'whole', status: 'success', args: { a: 1 }, result: 'All of it', resultIsPreview: false },
    { callId: 'short', status: 'denied', result: 'Some', resultIsPreview: true },
    { callId: 'stale', status: 'unknown' },
    { callId: 'now', status: 'running' },
  ]);
});
