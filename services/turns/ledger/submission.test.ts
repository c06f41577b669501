/*
 * Checks the validation of a follow-up from both sides: values exactly at their limits pass, and
 * values just past them, or of the wrong kind, are refused. The tables spread a change over one
 * valid submission and compare the whole rejection, so reason, message and field name are all part
 * of the contract.
 */
import { expect, test } from 'vitest';
import type { Refusal } from './refusal';
import { validateFollowUpSubmission } from './submission';

/**
 * A lone space counts as text that is not empty, since the limits test expects items like this to
 * pass.
 */
const text = { type: 'text', text: ' ' };
const image = { type: 'image', imageUrl: 'data:image/png;base64,AA==' };
const valid = { conversationId: 'task', deliveryMode: 'queue', input: [text] };

/**
 * Answers undefined when the submission is accepted, so a row whose change is wrongly let through
 * fails its comparison instead of passing unnoticed.
 */
function rejectionOf(change: object) {
  try {
    return void validateFollowUpSubmission({ ...valid, ...change });
  } catch (error) {
    return (error as Refusal).rejection;
  }
}

test('values at their limits pass', () => {
  // One long text, one image path and 30 short texts make 32 items, the most that are allowed.
  const input = [
    { type: 'text', text: 'x'.repeat(1_000_000) },
    { type: 'localImage', path: 'p'.repeat(4096), sizeBytes: 0, name: '' },
    ...Array(30).fill(text),
  ];
  const submission = { ...valid, conversationId: 'c'.repeat(256), input };
  expect(validateFollowUpSubmission(submission)).toMatchObject({ ...submission, actor: 'user', expectedTurnId: null });
});

// biome-ignore format: a table
test.each([
  ['settingsOverride', 'follow-up submissions cannot override model', 'model', { model: 'm', other: 1 }],
  ['invalidInput', 'unsupported follow-up field: other', 'other', { other: 1, model: 'm' }],
  ['invalidInput', 'conversationId must be a non-empty bounded ID', 'conversationId', { conversationId: ' task' }],
  ['invalidInput', 'deliveryMode must be steer or queue', 'deliveryMode', { deliveryMode: 'now' }],
  ['invalidInput', 'Steer requires expectedTurnId', 'expectedTurnId', { deliveryMode: 'steer' }],
  ['invalidInput', 'Queue cannot target an active turn', 'expectedTurnId', { expectedTurnId: null }],
  ['invalidInput', 'actor is not supported', 'actor', { actor: null }],
  ['invalidInput', 'sourceTaskId must be a non-empty bounded ID', 'sourceTaskId', { sourceTaskId: 't'.repeat(257) }],
  ['invalidInput', 'input must contain 1-32 ordered items', 'input', { input: Array(33).fill(text) }],
  ['invalidInput', 'input must contain 1-32 ordered items', 'input', { input: [] }],
])('a submission is refused as %s: %s', (reason, message, field, change) => {
  // The two rows with both `model` and `other` differ only in key order: the first unknown key
  // decides the reason. A queued follow-up is refused even for an `expectedTurnId` of null,
  // because only undefined counts as left out.
  expect(rejectionOf(change)).toEqual({ reason, message, field });
});

test.each([
  ['invalidInput', 'input[1]', 'must be a typed input object', null],
  ['invalidInput', 'input[1]', 'contains unsupported fields', { ...text, name: 'n' }],
  ['unsupportedInput', 'input[1].type', 'is not supported', { type: 'audio' }],
  ['invalidInput', 'input[1].text', 'must be non-empty and bounded', { ...text, text: 'x'.repeat(1_000_001) }],
  ['invalidInput', 'input[1].path', 'must be non-empty and bounded', { type: 'localImage', path: 'a.png ' }],
  ['unsupportedInput', 'input[1].mimeType', 'must be an image MIME type', { ...image, mimeType: 'application/pdf' }],
  ['invalidInput', 'input[1].name', 'must be a bounded string', { ...image, name: null }],
  ['invalidInput', 'input[1].width', 'must be a non-negative integer', { ...image, width: 2 ** 53 }],
])('an item is refused as %s: %s %s', (reason, field, complaint, item) => {
  // A good item comes first, so the fault sits at index 1 and the test proves that the index is
  // counted and not fixed. The width of 2 ** 53 is one above the largest safe integer.
  expect(rejectionOf({ input: [text, item] })).toEqual({ reason, message: `${field} ${complaint}`, field });
});
