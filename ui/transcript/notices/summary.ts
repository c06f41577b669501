// The system message that stands for the older messages which were folded away to save context.

import type { Message } from '#bridge';

const TAG_OPEN = '<conversation_summary>';
const TAG_CLOSE = '</conversation_summary>';

export function isCompressedSummaryMessage({ role, content }: Message): boolean {
  return role === 'system' && content.includes(TAG_OPEN);
}

/** The whole content when its tags are not in order. */
export function extractSummary(content: string): string {
  const [start, end] = [content.indexOf(TAG_OPEN), content.indexOf(TAG_CLOSE)];
  return start >= 0 && end > start ? content.slice(start + TAG_OPEN.length, end).trim() : content;
}

export function countCompressedMessages(content: string): number {
  return Number(/Compressed\s+(\d+)\s+earlier messages/i.exec(content)?.[1] ?? 0);
}
