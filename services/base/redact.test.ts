/*
 * Whole outputs are compared, so a secret left in fails as surely as a harmless character lost.
 */
import { expect, test } from 'vitest';
import { redactSecrets } from './redact';

// In the row with escaped quotes the opening quote is two characters long, so a closing one may be
// longer only by a multiple of four. The mark after "a" has four characters, 2 too many, and is
// passed over; the one after "b" has six, 4 too many, and ends the value.
test.each([
  ['OPENAI_API_KEY=sk-1 npm test', 'OPENAI_API_KEY=[redacted] npm test'],
  ['db.Password : hunter2, user: ann', 'db.Password : [redacted], user: ann'],
  ['a-session-id=1;PRIVATEKEY=2}', 'a-session-id=[redacted];PRIVATEKEY=[redacted]}'],
  ['curl -H "Authorization: Bearer abc" x', 'curl -H "Authorization: [redacted]" x'],
  ['authorization: basic YTpi\nnext', 'authorization: [redacted]\nnext'],
  ['Authorization: Token 0123', 'Authorization: [redacted]'],
  ['url=https://x.test/?access_token=abc', 'url=https://x.test/?access_token=[redacted]'],
  ['{"password": "hun\\"ter2", "n": 1}', '{"password": "[redacted]", "n": 1}'],
  [`TOKEN="my secret: phrase" SECRET='two\nlines' ok`, `TOKEN="[redacted]" SECRET='[redacted]' ok`],
  ['{"body":"{\\"access_token\\":\\"a b\\"}"}', '{"body":"{\\"access_token\\":\\"[redacted]\\"}"}'],
  [String.raw`{\"secret\":\"a\\\"b\\\\\",\"n\":1}`, String.raw`{\"secret\":\"[redacted]\",\"n\":1}`],
  ['cookie="cut off in the mid', 'cookie="[redacted]'],
  // The quote that ends the prompt looks like one that opens a value; the real secret must not slip out behind it.
  ['echo "Password: "; TOKEN="a b"', 'echo "Password: "[redacted]"[redacted]"'],
])('%j becomes %j', (text, expected) => {
  expect(redactSecrets(text)).toBe(expected);
});

// No separator, no secret word in either name, and twice an empty value.
test.each(['the token is missing', 'name=ann, key: 3', 'password=""', 'token=, next'])('%j stays', (text) => {
  expect(redactSecrets(text)).toBe(text);
});
