/*
 * Pins down what is stored for a payload and what a short preview shows: which members are
 * redacted, where the caps fall, and when the declared level gives way to "redacted".
 */
import { expect, test } from 'vitest';
import { boundedJsonPreview, serializePayload } from './payload';

const shared = { a: 1 };
/**
 * The frame `{"t":""}` takes 8 units, so 16384 needs 16376 letters. Each "é" is one UTF-16 unit
 * but two bytes in UTF-8, which shows that the cap counts units.
 */
const ofLength = (units: number) => ({ t: 'é'.repeat(units - '{"t":""}'.length) });

test.each([
  ['nothing', undefined, {}, 'preview'],
  ['texts that look secret', { list: ['token', 'password'] }, { list: ['token', 'password'] }, 'preview'],
  [
    'names that look secret',
    { apiKey: 'a', nested: { refresh_token: { x: 1 }, kept: 1 }, list: [{ COOKIE: 'c' }], summaryTokens: 3 },
    {
      apiKey: '[redacted]',
      nested: { refresh_token: '[redacted]', kept: 1 },
      list: [{ COOKIE: '[redacted]' }],
      summaryTokens: '[redacted]',
    },
    'redacted',
  ],
  ['one object twice', [shared, shared], [shared, '[cycle]'], 'redacted'],
  ['what is not JSON', { n: 1n }, { _serializationError: expect.stringContaining('BigInt') }, 'redacted'],
  ['exactly the cap', ofLength(16384), ofLength(16384), 'preview'],
  ['one unit more', ofLength(16385), { truncated: true, originalBytes: 16385, cap: 16384 }, 'redacted'],
])('a payload of %s', (_, payload, stored, level) => {
  // structuredClone keeps the shared object shared, so the cycle case still meets it twice.
  // Comparing the clone with the payload afterwards shows that redaction works on a copy.
  const given = structuredClone(payload);
  const { json, redaction } = serializePayload(given, 'preview');
  expect([JSON.parse(json), redaction]).toEqual([stored, level]);
  expect(given).toEqual(payload);
});

test('every kind of secret name is known', () => {
  const names = `x-api-key clientSecret accessToken PASSWORD passwd Authorization bearer private_key openaiKey
    anthropic-key credentials set-cookie sessionId`.split(/\s+/);
  const { json } = serializePayload(Object.fromEntries(names.map((name) => [name, 'leaked'])));
  expect(json).not.toContain('leaked');
});

// The cap of 2048 less 16 for the mark leaves 2032 units. In the last case that cut would split an
// emoji, so the text ends at 2031.
test.each([
  ['no value', undefined, undefined],
  ['null', null, 'null'],
  ['a record', { password: 'p', n: 1 }, '{"password":"[redacted]","n":1}'],
  ['a text that fits', 'x'.repeat(2048), 'x'.repeat(2048)],
  ['a long text', 'x'.repeat(3000), 'x'.repeat(2032) + '… (truncated)'],
  ['an emoji across the cut', 'x'.repeat(2031) + '😀'.repeat(20), 'x'.repeat(2031) + '… (truncated)'],
])('the preview of %s', (_, value, preview) => {
  expect(boundedJsonPreview(value)).toBe(preview);
});
