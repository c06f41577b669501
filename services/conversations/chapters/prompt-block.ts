import { listChapters } from './chapters';

const CHAPTERS_IN_PROMPT = 24;

/** The task's latest chapters for the system prompt; empty when it has none. */
export function buildChaptersBlock(conversationId: string): string {
  const chapters = listChapters(conversationId).slice(-CHAPTERS_IN_PROMPT);
  if (chapters.length === 0) return '';
  const lines = chapters.map(({ title, summary, anchorMessageId }) => {
    const text = summary ? `${title}: ${summary}` : title;
    // No text may close the block early.
    return `- ${text.replace(/<\/chapters>/gi, '< /chapters>')} (anchor: ${anchorMessageId})`;
  });
  return ['<chapters>', ...lines, '</chapters>'].join('\n');
}
