/*
 * Checks the two clean-ups of a model's reply as tables of input and stored result: one splits off
 * inline reasoning, the other turns plain tool tags into code fences.
 */
import { expect, test } from 'vitest';
import { splitInlineReasoningWithDraft } from './inline-reasoning';
import { sanitizePseudoTags } from './pseudo-tags';

// Only a closed block at the start of the reply counts. Reasoning that is given leaves the reply
// as it is, and the draft's reasoning serves only when the reply has none.
test.each([
  [' <think> plan\n</think>\n\nAnswer </think> ', undefined, undefined, 'Answer </think> ', 'plan'],
  ['<think>plan</think>Answer', 'given', undefined, '<think>plan</think>Answer', 'given'],
  ['So <think>plan</think>', undefined, undefined, 'So <think>plan</think>', undefined],
  ['<think>plan', undefined, undefined, '<think>plan', undefined],
  ['Answer', undefined, '<think>plan</think>Draft', 'Answer', 'plan'],
  ['<think>own</think>Answer', undefined, '<think>plan</think>Draft', 'Answer', 'own'],
])('reasoning of %j, given %j, with the draft %j', (reply, given, draft, content, reasoning) => {
  expect(splitInlineReasoningWithDraft(reply, given, draft)).toEqual({ content, reasoning });
});

// A body with three backticks gets a fence of four, and one with five a fence of six.
test.each([
  ['<BASH>ls</bash> then <stdout>\n\na\n\n</stdout>', '```bash\nls\n``` then ```text\n\na\n\n```'],
  ['<tool>a <bash>ls</bash></tool>', '```bash\na <bash>ls</bash>\n```'],
  ['```\n<run>a</run>\n```\n<run>b</run>', '```\n<run>a</run>\n```\n```bash\nb\n```'],
  ['<output>\n```js\nx\n```\n</output>\nAfter', '````text\n```js\nx\n```\n````\nAfter'],
  ['<result>`````</result>', '``````text\n`````\n``````'],
  ['<bash x="1">a</bash> <shell >b</shell> <run>c', '<bash x="1">a</bash> <shell >b</shell> <run>c'],
])('tool markup in %j', (reply, stored) => {
  expect(sanitizePseudoTags(reply)).toBe(stored);
});
