import { capText, type Fields } from '#bridge';
import { parseReasoning } from '#ui/transcript';

const CHARS_PER_TOKEN = 4;
const VALUE_CHARS = 48;

/** What the model is doing, and about how many tokens it has sent. */
export function streamProgress(content: string, streamedReasoning: string): { phase: string; amounts: string } {
  const { reasoning, body, isThinking } = streamedReasoning
    ? { reasoning: streamedReasoning, body: content, isThinking: false }
    : parseReasoning(content);
  const tokens = (text: string) => `~${Math.round(text.length / CHARS_PER_TOKEN)}`;
  const amounts = [reasoning && `${tokens(reasoning)} reasoning`, body && `${tokens(body)} reply`].filter(Boolean);
  return {
    phase: isThinking || (reasoning && !body) ? 'thinking…' : 'streaming…',
    amounts: amounts.join(' · ') || 'awaiting first token…',
  };
}

/** The first argument alone, as in "path: a". */
export function summarizeArgs(args: Fields): string {
  const [first] = Object.entries(args);
  if (!first) return '';
  const [key, value] = first;
  return `${key}: ${capText(typeof value === 'string' ? value : JSON.stringify(value), VALUE_CHARS)}`;
}
