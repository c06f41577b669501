// Answers that must be JSON of a given shape. Only the outermost level of the schema is tested.

import type { Fields } from '#bridge';
import { errorMessage, fieldsOf, isRecord, listOf } from '#services/base';
import { SubagentSchemaError } from './errors';

export function buildSchemaInstruction(schema: Fields): string {
  return [
    'Your response MUST be a single JSON object conforming to the schema below.',
    'Do not wrap it in markdown, do not add any prose, do not call any tool by another name.',
    'When forced tool calls are available, call the "structured_output" tool with the JSON object as its sole argument.',
    'Otherwise, emit ONLY the JSON object as your entire response.',
    '<schema>',
    JSON.stringify(schema, null, 2),
    '</schema>',
  ].join('\n');
}

/**
 * Quotes the exact violation, so that the model can correct it within the same conversation.
 */
export function buildSchemaRetryPrompt(error: unknown): string {
  return `Your previous response failed schema validation: ${errorMessage(error)}. Try again. Reply with ONLY the JSON object conforming to the schema, no prose, no markdown fences.`;
}

/** The value that the reply holds. Throws a `SubagentSchemaError`. */
export function parseStructuredAnswer(reply: string, schema: Fields): unknown {
  let value: unknown;
  try {
    value = JSON.parse(extractJsonPayload(reply));
  } catch (error) {
    // Here `raw` is the reply as it came, while for a misfit it is the parsed value written out
    // again, without prose or fences.
    throw new SubagentSchemaError(`failed to parse JSON: ${errorMessage(error)}`, reply, schema);
  }
  const violation = findViolation(value, schema);
  if (violation) throw new SubagentSchemaError(violation, JSON.stringify(value), schema);
  return value;
}

/** The stretch from the first "{" to the last "}". */
export function outermostBraces(text: string): string | undefined {
  // In `So {"n": 1.5}.` the braces stand at 3 and 12, which yields `{"n": 1.5}`. A closing brace
  // that comes before the first opening one yields nothing.
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')];
  return start >= 0 && end > start ? text.slice(start, end + 1) : undefined;
}

function extractJsonPayload(reply: string): string {
  const text = reply.trim();
  // Text that starts as JSON is taken whole, so a code fence inside one of its strings is not
  // mistaken for the payload.
  if (/^[{[]/.test(text)) return text;
  // `||` lets an empty fence fall through to the braces, and then to the text itself, whose parse
  // error is reported.
  return /```(?:json)?(.*?)```/is.exec(text)?.[1]?.trim() || outermostBraces(text) || text;
}

function findViolation(value: unknown, schema: Fields): string | undefined {
  if (schema.type === 'array' && !Array.isArray(value)) return `schema expects an array, got ${kindOf(value)}`;
  // For other types, parsing was the only test.
  if (schema.type !== 'object') return undefined;
  if (!isRecord(value)) return `schema expects an object, got ${kindOf(value)}`;

  // A key that holds null counts as present; its type is tested below.
  const missing = listOf(schema.required).find((name) => !Object.hasOwn(value, String(name)));
  if (missing !== undefined) return `schema requires key "${missing}" — not present`;
  for (const [name, property] of Object.entries(fieldsOf(schema.properties))) {
    // Optional keys may be absent, and properties without a single named type accept any value.
    if (!Object.hasOwn(value, name) || !isRecord(property) || typeof property.type !== 'string') continue;
    const kind = kindOf(value[name]);
    // JSON has no integers of its own: 2.0 parses to 2 and fits, 1.5 does not. Both fit "number".
    const fits = property.type === 'integer' ? Number.isInteger(value[name]) : property.type === kind;
    if (!fits) return `property "${name}" should be ${property.type}, got ${kind}`;
  }
  return undefined;
}

function kindOf(value: unknown): string {
  if (Array.isArray(value)) return 'array';
  return value === null ? 'null' : typeof value;
}
