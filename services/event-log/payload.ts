import type { Fields, RedactionLevel } from '#bridge';
import { cutText, errorMessage, isRecord, parseJson, SECRET_NAME } from '#services/base';

/** Both caps count UTF-16 code units. */
const PAYLOAD_BYTE_CAP = 16_384;
const FIELD_PREVIEW_CHAR_CAP = 2048;
const TRUNCATION_MARK = '… (truncated)';
const TRUNCATION_MARK_ROOM = 16;

/** Searched anywhere in a member's name: "token" also hits `refresh_token`, and a count such as `summaryTokens`. */
const SECRET_MEMBER = new RegExp(`${SECRET_NAME.source}|(openai|anthropic)[_-]?key`, 'i');

/** The text to store, and the declared level, or "redacted" when anything was taken out. */
export function serializePayload(
  payload: unknown,
  declared: RedactionLevel = 'metadata',
): { json: string; redaction: RedactionLevel } {
  const { json, complete } = redactedJson(payload ?? {});
  if (json.length <= PAYLOAD_BYTE_CAP) return { json, redaction: complete ? declared : 'redacted' };
  const notice = { truncated: true, originalBytes: json.length, cap: PAYLOAD_BYTE_CAP };
  return { json: JSON.stringify(notice), redaction: 'redacted' };
}

export function parsePayload(json: string): Fields {
  const value = parseJson(json);
  if (value === undefined) return { _parseError: true };
  return isRecord(value) ? value : { value };
}

/** A short form of any value, for a payload. A text is only cut; anything else is redacted first. */
export function boundedJsonPreview(value: unknown, cap = FIELD_PREVIEW_CHAR_CAP): string | undefined {
  if (value === undefined) return undefined;
  const text = typeof value === 'string' ? value : redactedJson(value).json;
  return text.length <= cap ? text : cutText(text, Math.max(0, cap - TRUNCATION_MARK_ROOM)) + TRUNCATION_MARK;
}

function redactedJson(value: unknown): { json: string; complete: boolean } {
  try {
    const { copy, replaced } = redactPayload(value);
    return { json: JSON.stringify(copy) ?? 'null', complete: !replaced };
  } catch (error) {
    return { json: JSON.stringify({ _serializationError: errorMessage(error) }), complete: false };
  }
}

/** Only the names of members are tested, never texts. An object met twice counts as a cycle. */
function redactPayload(payload: unknown): { copy: unknown; replaced: boolean } {
  const seen = new Set<object>();
  let replaced = false;

  function replaceWith(placeholder: string): string {
    replaced = true;
    return placeholder;
  }

  function walk(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (seen.has(value)) return replaceWith('[cycle]');
    seen.add(value);
    if (Array.isArray(value)) return value.map(walk);
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [
        name,
        SECRET_MEMBER.test(name) ? replaceWith('[redacted]') : walk(member),
      ]),
    );
  }

  const copy = walk(payload);
  return { copy, replaced };
}
