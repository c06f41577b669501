/*
 * Front matter must survive being written and read back, and odd or broken texts must split into
 * the expected data and body.
 */
import { expect, test } from 'vitest';
import { parseFrontMatter, serializeFrontMatter } from './front-matter';

/**
 * Run as JavaScript, this block would set a global, which the round trip looks for.
 */
const CODE = '---js\n{ ran: (globalThis.frontMatterRan = true) }\n---\ntext';

test.each([CODE, '---\nname: other\n---\ntext', '---', ''])('the body %j comes back as it was', (body) => {
  // "true" and "1" must not return as a boolean and a number, nor may the dashes in the
  // description end the block.
  const data = { name: 'true', description: 'a: b\n---\n# c', list: ['1'], metadata: { type: 'user' } };
  expect(parseFrontMatter(serializeFrontMatter({ ...data, absent: undefined }, body))).toStrictEqual({ data, body });
  expect(globalThis).not.toHaveProperty('frontMatterRan');
});

test.each([
  ['saved on Windows', '\uFEFF--- \r\nname: a\r\n---\r\n\r\ntext\r\n', { name: 'a' }, 'text'],
  ['with an empty block', '---\n---\ntext\n---\nmore', {}, 'text\n---\nmore'],
  ['without a body', '---\nname: a\n---', { name: 'a' }, ''],
  ['that asks for code to run', CODE, {}, CODE],
  ['with prose between two rules', '---\nprose\n---\ntext', {}, '---\nprose\n---\ntext'],
  ['whose block never ends', '---\nname: a\n', {}, '---\nname: a'],
])('a file %s', (_, text, data, body) => {
  expect(parseFrontMatter(text)).toEqual({ data, body });
});

test('bad YAML is an error', () => {
  expect(() => parseFrontMatter('---\nname: [a\n---\ntext')).toThrow();
});
