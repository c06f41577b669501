/*
 * Checks the transcript's text and placement functions by example, without drawing anything.
 * Tables of rows cover the functions with many cases, and the other tests compare a few results at
 * a time.
 */
import { expect, test } from 'vitest';
import type { Chapter, Message, ResearchProgress } from '#bridge';
import type { InlineNotice } from '#ui/state';
import { shortArgPreview } from './approvals/preview';
import { placeMarkers } from './list/placement';
import { parseSeedContext, parseWakeupContent, splitAnswer, truncateForMemory } from './message/content';
import { formatModelIdFallback } from './message/labels';
import { countersText, fmtElapsed } from './notices/research-texts';
import { extractSummary } from './notices/summary';

// Only the first think block comes off, and its tag must be in lower case at the start. A final
// action is unwrapped when it is the whole body and its answer is a string; with text after it, or
// an object as the answer, it stays as it is.
test.each([
  [' \n<think> a </think>\n b', { reasoning: 'a', body: 'b', isThinking: false }],
  ['<think>partial', { reasoning: 'partial', body: '', isThinking: true }],
  ['<think>a</think><think>b</think>c', { reasoning: 'a', body: '<think>b</think>c', isThinking: false }],
  ['<think>a</think>{"action":"final","answer":"b"}', { reasoning: 'a', body: 'b', isThinking: false }],
  ['Answer <think>x</think>'],
  ['<THINK>x</THINK>'],
  ['{"action":"final","answer":"b"} and more'],
  ['{"action":"final","answer":{"b":1}}'],
])('the answer %j', (content, split?) => {
  // A row without a second element expects its content back unchanged. toEqual ignores properties
  // that are undefined, so a missing reasoning needs no mention.
  expect(splitAnswer(content)).toEqual(split ?? { body: content, isThinking: false });
});

test('beside a reasoning field, a think block is text', () => {
  expect(splitAnswer('<think>a</think>b', 'field')).toMatchObject({ reasoning: 'field', body: '<think>a</think>b' });
});

test('seeds, wake-ups and summaries are known only in their whole form', () => {
  // The opening and closing tags differ in case on purpose. The entity in the id is expected back
  // undecoded.
  const seed = '<SEED_CONTEXT kind="message" from_message_id="a&amp;b">\n text \n</seed_context>\n';
  expect(parseSeedContext(seed)).toEqual({ kind: 'message', fromMessageId: 'a&amp;b', body: 'text' });
  expect(parseSeedContext(`${seed}more`)).toBeNull();
  expect(parseWakeupContent('[scheduled wake-up] nightly\n\nRun\nit')).toEqual({ reason: 'nightly', body: 'Run\nit' });
  expect(parseWakeupContent('[scheduled wake-up]\n\nDo X')).toEqual({ body: 'Do X' });
  expect(parseWakeupContent('A [scheduled wake-up]')).toBeNull();
  expect(extractSummary('<conversation_summary>\na\n</conversation_summary>')).toBe('a');
  expect(extractSummary('<conversation_summary>a')).toBe('<conversation_summary>a');
});

test('a memory is cut after 280 characters, but not within one', () => {
  // With 279 characters, one more just fits once the outer spaces are trimmed. In the second text
  // the cut falls after a space, which goes too. The emoji takes two UTF-16 units, 280 and 281, so
  // it is dropped whole rather than split.
  const text = 'x'.repeat(279);
  expect([` ${text}y `, `${text} y`, `${text}😀`].map(truncateForMemory)).toEqual([`${text}y`, `${text}…`, `${text}…`]);
});

test('an unlisted model gets a readable name', () => {
  expect(['lab/coder-v4_pro', 'big-4o--mini'].map(formatModelIdFallback)).toEqual(['Lab Coder V4 Pro', 'Big 4O Mini']);
});

// The flag is false not only when something is left out, as the second argument or the end of a
// long value. A line break or the right-to-left override U+202E also clears it, although the text
// itself is complete.
test.each([
  [{}, '', true],
  [{ command: 'ls -la' }, 'command=ls -la', true],
  [{ filter: { a: null } }, 'filter={"a":null}', true],
  [{ cwd: '.', command: 'rm -r ~' }, 'cwd=.', false],
  [{ command: 'echo\nrm -r ~' }, 'command=echo\nrm -r ~', false],
  [{ command: 'ls \u202e~ r- mr;' }, 'command=ls \u202e~ r- mr;', false],
  [{ a: 'x'.repeat(79) }, `a=${'x'.repeat(75)}…`, false],
])('the preview of %j', (args, text, isWhole) => {
  expect(shortArgPreview(args)).toEqual({ text, isWhole });
});

test('the counters and the time of a research run', () => {
  // The cast allows a partial object: these are the only fields that countersText reads at this
  // stage.
  const reading = (sourcesFetched: number, claimsExtracted: number) =>
    countersText({ stage: 'reading', sourcesFound: 9, sourcesFetched, claimsExtracted } as ResearchProgress);
  expect([reading(0, 0), reading(3, 14)]).toEqual(['—/9 read', '3/9 read · 14 claims']);
  expect([950, 42_000, 125_000].map(fmtElapsed)).toEqual(['950ms', '42s', '2m5s']);
});

test('at the time of a message, a chapter stands before it and a notice after it', () => {
  const messages = [10, 20].map((timestamp) => ({ id: `at ${timestamp}`, timestamp }) as Message);
  const chapter = { createdAt: 10 } as Chapter;
  // The notices are given newest first, and are expected back in order of time. Each key is the
  // message that the markers stand before, so the notice of time 10 is filed under "at 20", and
  // the one of time 20 under undefined, after the last message.
  const notices = [20, 15, 10].map((ts) => ({ ts }) as InlineNotice);
  expect([...placeMarkers(messages, { chapters: [chapter], notices })]).toEqual([
    ['at 10', { chapters: [chapter], notices: [] }],
    ['at 20', { chapters: [], notices: [{ ts: 10 }, { ts: 15 }] }],
    [undefined, { chapters: [], notices: [{ ts: 20 }] }],
  ]);
});
