interface Reply {
  content: string;
  reasoning?: string;
}

const LEADING_THINK_BLOCK = /^\s*<think>(.*?)<\/think>\s*/s;

/** Some models put their reasoning before the reply, between think tags, instead of into a field of its own. */
function splitInlineReasoning(content: string, reasoning?: string): Reply {
  const block = reasoning ? null : LEADING_THINK_BLOCK.exec(content);
  return block ? { content: content.slice(block[0].length), reasoning: block[1]?.trim() } : { content, reasoning };
}

/** A reply without reasoning takes that of its draft. */
export function splitInlineReasoningWithDraft(content: string, reasoning?: string, draft?: string): Reply {
  const reply = splitInlineReasoning(content, reasoning);
  if (reply.reasoning || !draft) return reply;
  return { content: reply.content, reasoning: splitInlineReasoning(draft).reasoning };
}
