/*
 * Asks a fixed model for a short title, within a time limit, and cleans the reply; if nothing is
 * left, the start of the user's message serves instead.
 */
import { cutText } from '#services/base';
import { chatOnce } from '#services/providers';

const TITLE_MODEL = 'deepseek-v4-flash';
const TITLE_LIMIT_MS = 30_000;
const INSTRUCTION =
  'Generate a concise 3–5 word title for a conversation that begins with the user message below. Reply with ONLY the title — no quotes, no punctuation, no trailing period.';

export async function generateTitle(content: string): Promise<string> {
  const reply = await chatOnce(
    [
      { role: 'system', content: INSTRUCTION },
      { role: 'user', content },
    ],
    TITLE_MODEL,
    AbortSignal.timeout(TITLE_LIMIT_MS),
  );
  // Quotes go first, then end marks: "Fix login bug." in quotes becomes Fix login bug.
  const title = reply.content.replace(/^["'\s]+|["'\s]+$/g, '').replace(/[.!?]+$/, '');
  return cutText(title, 60) || cutText(content, 40);
}
