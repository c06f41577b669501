export const THINK_OPEN = '<think>';
const THINK_CLOSE = '</think>';

export interface ReasoningSplit {
  reasoning?: string;
  body: string;
  /** The think block has not been closed yet. */
  isThinking: boolean;
}

/** Takes a think block off the start of a reply. One that stands anywhere else is text. */
export function parseReasoning(content = ''): ReasoningSplit {
  const text = content.trimStart();
  if (!text.startsWith(THINK_OPEN)) return { body: content, isThinking: false };
  const end = text.indexOf(THINK_CLOSE);
  if (end < 0) return { reasoning: text.slice(THINK_OPEN.length).trim(), body: '', isThinking: true };
  return {
    reasoning: text.slice(THINK_OPEN.length, end).trim(),
    body: text.slice(end + THINK_CLOSE.length).trimStart(),
    isThinking: false,
  };
}
