import { expect, test } from 'vitest';
import { redactSensitiveText, redactUrl, sanitizeHeaders } from './redact';

const WEB_TOKEN = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl';
const inJson = (value: unknown) => JSON.stringify({ body: JSON.stringify(value) });

test.each([
  ['{"password":"Tr0ub4dor&3","n":1}', '{"password":[REDACTED],"n":1}'],
  [`password = 'correct "horse" battery' ok`, 'password = [REDACTED] ok'],
  ['{"session_id":"s3cr3t","secretAccessKey":"abc"}', '{"session_id":[REDACTED],"secretAccessKey":[REDACTED]}'],
  [inJson({ access_token: 'a"b\\', n: 1 }), String.raw`{"body":"{\"access_token\":[REDACTED],\"n\":1}"}`],
  ['{"authorization":"x","n":1}', '{"authorization":[REDACTED],"n":1}'],
  ['token="cut in the mid', 'token=[REDACTED]'],
  ['Cookie: lang=en; sid=SECRET\nnext', 'Cookie: [REDACTED]\nnext'],
  ['Authorization: Token 0123456789abcdef', 'Authorization: [REDACTED]'],
  ['?session=1&page=2&session_id=3', '?session=[REDACTED]&page=2&session_id=[REDACTED]'],
  [`bearer YTpi== and ${WEB_TOKEN}.`, 'bearer [REDACTED] and [REDACTED].'],
  ['{"total_tokens":512}', '{"total_tokens":512}'],
])('%s becomes %s', (text, expected) => {
  expect(redactSensitiveText(text)).toBe(expected);
});

test.each([
  ['https://ann:pw@x.test/?access_token=1&q=a%20b&access_token=2', 'https://#:#@x.test/?access_token=#&q=a+b'],
  ['https://x.test/?q=a%20b', 'https://x.test/?q=a%20b'],
  [`https://x.test/?id=${WEB_TOKEN}&next=%2F%3Ftoken%3D1`, 'https://x.test/?id=#&next=%2F%3Ftoken%3D#'],
])('the address %s becomes %s', (url, expected) => {
  expect(redactUrl(url)).toBe(expected.replaceAll('#', '%5BREDACTED%5D'));
});

test('fragments, data addresses and headers are redacted and bounded', () => {
  expect(redactUrl('https://x.test/#access_token=1')).toBe('https://x.test/#access_token=[REDACTED]');
  expect(redactUrl('data:,{"secret":"a"}')).toBe('data:,{"secret":[REDACTED]}');
  expect(redactUrl(`data:image/png;base64,${'A'.repeat(2_100_000)}`)).toHaveLength(8192);
  const many = Object.fromEntries(Array.from({ length: 70 }, (_, n) => [`h${n}`, '']));
  const headers = sanitizeHeaders({ 'X-Session-Id': '1', Accept: 'a'.repeat(2000), ...many });
  expect(headers).toMatchObject({ 'X-Session-Id': '[REDACTED]', Accept: 'a'.repeat(1000) });
  expect(Object.keys(headers)).toHaveLength(64);
});
