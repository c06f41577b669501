/*
 * Pins the wording, order and number of the errors that the validator reports. A table runs
 * different arguments against one shared schema, and a second test turns to schemas that are
 * malformed or contain themselves. Both compare whole lists, so an extra error fails a test as
 * surely as a lost one.
 */
import { expect, test } from 'vitest';
import type { Fields } from '#bridge';
import { validateToolArguments } from './validate';

/**
 * The minimum of 10 is there to be ignored: the first row passes a count of 3 and expects no
 * error.
 */
const SCHEMA = {
  type: 'object',
  properties: {
    name: { type: 'string' },
    count: { type: ['integer', 'null'], minimum: 10 },
    config: { type: 'object', properties: { mode: { type: 'string', enum: ['a', 'b'] } }, additionalProperties: false },
    items: { type: 'array', items: { type: 'object', required: ['id'], properties: { id: { type: 'number' } } } },
    never: false,
    anything: true,
  },
  required: ['name'],
  additionalProperties: false,
};

function errorsOf(args: unknown, schema: Fields = SCHEMA): string[] {
  const validation = validateToolArguments('t', args, schema);
  return validation.valid ? [] : validation.errors;
}

// What follows the arguments in a row are its errors, none for a valid call. Faults inside
// properties come before unexpected names, so "config.mode" precedes "z" although z is first in
// the value. The last row is JSON text because an object literal would take "__proto__" as its
// prototype, not as a key.
test.each<[unknown, ...string[]]>([
  ['{"name":"x","count":3,"anything":[1]}'],
  [{ name: 'x', count: null }],
  [' ', 'empty argument string but expected: name'],
  [undefined, 'no arguments provided but expected: name'],
  ['{"name"', 'failed to parse arguments as JSON'],
  ['[]', 'arguments must be an object or JSON string containing an object'],
  [{ count: 1.5 }, 'missing required property "name"', '"count" expected integer or null, got number'],
  [{ name: 'x', never: 1 }, '"never" is not allowed by the schema'],
  [{ name: 'x', config: { mode: 1 } }, '"config.mode" expected string, got number'],
  [
    { name: 'x', config: { z: 1, mode: 'c' } },
    '"config.mode" must be one of ["a", "b"]',
    '"config" unexpected property "z"',
  ],
  [
    { name: 'x', items: [{}, { id: [] }] },
    'missing required property "id" in "items[0]"',
    '"items[1].id" expected number, got array',
  ],
  ['{"name":"x","toString":1,"__proto__":{}}', 'unexpected property "toString"', 'unexpected property "__proto__"'],
])('%j', (args, ...errors) => {
  expect(errorsOf(args)).toEqual(errors.map((error) => `t: ${error}`));
});

test('no schema, however odd, makes the validator throw', () => {
  expect(validateToolArguments('t', '')).toEqual({ valid: true, parsed: {} });
  expect(errorsOf({}, { required: ['toString'] })).toEqual(['t: missing required property "toString"']);
  expect(errorsOf({ a: [1] }, { required: true, enum: 3, properties: { a: { items: [null] }, b: null } })).toEqual([]);

  const endless: Fields = {};
  endless.items = endless;
  // The root has depth 0 and "a" depth 1, so 64 indexes lead to depth 65, the first above the
  // limit. With 70 brackets there is still an array at that point.
  const deep = `{"a":${'['.repeat(70)}${']'.repeat(70)}}`;
  expect(errorsOf(deep, { properties: { a: endless } })).toEqual([
    `t: "a${'[0]'.repeat(64)}" exceeds supported nesting depth`,
  ]);
});
