// Checks a call's arguments against the few JSON Schema keywords that a model can act on. Other keywords are ignored:
// the schemas of MCP servers come in every dialect, and the server has the last word anyway.

import { isDeepStrictEqual } from 'node:util';
import type { Fields } from '#bridge';
import { fieldsOf, isRecord, listOf, parseJson } from '#services/base';

const MAX_DEPTH = 64;

type ArgumentValidation = { valid: true; parsed: Fields } | { valid: false; errors: string[] };

/** `args` is an object, its JSON text, or nothing. Every error begins with the tool's name. */
export function validateToolArguments(toolName: string, args: unknown, schema: Fields = {}): ArgumentValidation {
  const invalid = (errors: string[]): ArgumentValidation => ({
    valid: false,
    errors: errors.map((error) => `${toolName}: ${error}`),
  });
  const isText = typeof args === 'string';
  if (args === undefined || (isText && args.trim() === '')) {
    const expected = requiredFields(schema).join(', ');
    if (!expected) return validateToolArguments(toolName, {}, schema);
    return invalid([`${isText ? 'empty argument string' : 'no arguments provided'} but expected: ${expected}`]);
  }
  const parsed = isText ? parseJson(args) : args;
  if (parsed === undefined) return invalid(['failed to parse arguments as JSON']);
  if (!isRecord(parsed)) return invalid(['arguments must be an object or JSON string containing an object']);
  const errors = [...valueErrors(parsed, schema, '', 0)];
  return errors.length === 0 ? { valid: true, parsed } : invalid(errors);
}

export function requiredFields(schema: Fields | undefined): string[] {
  return listOf(schema?.required).map(String);
}

function* valueErrors(value: unknown, schema: unknown, path: string, depth: number): Generator<string> {
  if (schema === false) yield `"${path || 'arguments'}" is not allowed by the schema`;
  if (!isRecord(schema)) return;
  if (depth > MAX_DEPTH) return yield `"${path}" exceeds supported nesting depth`;

  const types = schema.type ? [schema.type].flat() : [];
  if (types.length > 0 && !types.some((type) => matchesType(value, type))) {
    return yield `"${path || 'arguments'}" expected ${types.join(' or ')}, got ${kindOf(value)}`;
  }
  if (Array.isArray(schema.enum) && !schema.enum.some((option) => isDeepStrictEqual(option, value))) {
    yield `"${path}" must be one of [${schema.enum.map((option) => JSON.stringify(option)).join(', ')}]`;
  }
  if (isRecord(value)) yield* propertyErrors(value, schema, path, depth);
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) yield* valueErrors(item, schema.items, `${path}[${index}]`, depth + 1);
  }
}

/** Only own properties count on either side, or "toString" would pass for a property of every schema. */
function* propertyErrors(value: Fields, schema: Fields, path: string, depth: number): Generator<string> {
  for (const name of requiredFields(schema)) {
    if (!Object.hasOwn(value, name)) yield `missing required property "${name}"${path && ` in "${path}"`}`;
  }
  const properties = fieldsOf(schema.properties);
  for (const [name, property] of Object.entries(properties)) {
    if (Object.hasOwn(value, name))
      yield* valueErrors(value[name], property, path ? `${path}.${name}` : name, depth + 1);
  }
  if (schema.additionalProperties !== false) return;
  for (const name of Object.keys(value)) {
    if (!Object.hasOwn(properties, name)) yield `${path && `"${path}" `}unexpected property "${name}"`;
  }
}

function matchesType(value: unknown, type: unknown): boolean {
  if (type === 'number') return Number.isFinite(value);
  if (type === 'integer') return Number.isInteger(value);
  return kindOf(value) === type;
}

function kindOf(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}
