// The forms in which the system and the models write messages.

import { cutText, isRecord, parseJson, WAKEUP_PREFIX } from '#bridge';
import { parseReasoning, type ReasoningSplit } from '../reasoning/parse-reasoning';

const SEED_RE = /^\s*<seed_context\b([^>]*)>(.*)<\/seed_context>\s*$/is;
const REMEMBER_MAX = 280;

/** The first message of a forked task. */
export interface SeedContext {
  source?: string;
  kind?: string;
  fromMessageId?: string;
  body: string;
}

export function parseSeedContext(content: string): SeedContext | null {
  const match = SEED_RE.exec(content);
  if (!match) return null;
  const [, attributes = '', body = ''] = match;
  const attr = (name: string) => new RegExp(`\\b${name}="([^"]*)"`, 'i').exec(attributes)?.[1];
  return { source: attr('source'), kind: attr('kind'), fromMessageId: attr('from_message_id'), body: body.trim() };
}

export function parseWakeupContent(content: string): { reason?: string; body: string } | null {
  if (!content.startsWith(WAKEUP_PREFIX)) return null;
  const [first = '', ...rest] = content.split('\n');
  return { reason: first.slice(WAKEUP_PREFIX.length).trim() || undefined, body: rest.join('\n').trimStart() };
}

/** Reasoning that came in a field of its own holds over a think block in the text. */
export function splitAnswer(content: string, reasoning?: string): ReasoningSplit {
  const split = reasoning ? { reasoning, body: content, isThinking: !content } : parseReasoning(content);
  return { ...split, body: finalAnswerIn(split.body) ?? split.body };
}

/** A model without native tool calls is told to wrap its answer in an object. */
function finalAnswerIn(body: string): string | undefined {
  const written = body.trimStart().startsWith('{') && parseJson(body);
  if (isRecord(written) && written.action === 'final' && typeof written.answer === 'string') return written.answer;
}

export function truncateForMemory(content: string): string {
  const text = content.trim();
  return text.length > REMEMBER_MAX ? `${cutText(text, REMEMBER_MAX).trimEnd()}…` : text;
}

const ATTACHMENT_START = /\n\n(?=\[(?:Attachment |PDF |Image: |Local image: |Indexed corpus: |Indexing ))/;
const ATTACHED_TEXT_HEAD = /^\[((?:Attachment|PDF) .+)\]\n/;

/** A prompt holds the whole text of its files. Those parts get a label, so that they can be folded away. */
export function splitAttachments(prompt: string): { label?: string; body: string }[] {
  return prompt.split(ATTACHMENT_START).map((part) => {
    const [head = '', label] = ATTACHED_TEXT_HEAD.exec(part) ?? [];
    return { label, body: part.slice(head.length) };
  });
}
