/*
 * Shortens stored values to one line for the reports: summarizeEvent picks the most telling part
 * of an event's payload and has preview flatten and cut it.
 */
import type { EventRecord } from '#bridge';
import { cutText } from '#services/base';

const PREVIEW_CHARS = 280;
const EVENT_DETAIL_CHARS = 180;
const TRUNCATION_MARK = '... (truncated)';
const TRUNCATION_MARK_ROOM = 14;

/** A text or a stored JSON value on one line. */
export function preview(value: unknown, length = PREVIEW_CHARS): string {
  if (value === undefined || value === null) return '';
  // White space is collapsed before the length is measured, so blanks that vanish anyway cannot
  // cause a cut.
  const line = (typeof value === 'string' ? value : JSON.stringify(value)).replace(/\s+/g, ' ').trim();
  return line.length <= length ? line : cutText(line, length - TRUNCATION_MARK_ROOM) + TRUNCATION_MARK;
}

export function summarizeEvent(event: EventRecord): string {
  const detail = preview(payloadPreview(event), EVENT_DETAIL_CHARS);
  return detail ? `${event.type}: ${detail}` : event.type;
}

function payloadPreview({ payload }: EventRecord): unknown {
  const { errorPreview, resultPreview, outputPreview, provider, model, apiModelId, toolId } = payload;
  const isText = (value: unknown) => typeof value === 'string';
  const modelName = [provider, model].some(isText) && [provider, model, apiModelId].filter(Boolean).join(' / ');
  // The first string wins, even an empty one, which leaves just the event type. Without any string
  // the whole payload is shown, so {} reads as '{}'.
  return [errorPreview, resultPreview, outputPreview, modelName, toolId].find(isText) ?? payload;
}
