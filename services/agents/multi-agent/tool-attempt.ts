// A role has no tools, but some models write out a call all the same. A reply that only quotes one is a good answer.

import { isRecord, parseJson } from '#services/base';

/** Four blanks before it would make the line a code block. */
const CALL_MARKUP = /^ {0,3}<(tool_call|tool_use|function_calls>|invoke[ >])/i;
const CALL_KEYS = ['tool_calls', 'function_call', 'function'];
const FENCE = /^\s*(`{3,}(?!.*`)|~{3,})/;

export function detectSubAgentToolUseAttempt(reply: string): boolean {
  const whole = parseJson(withoutFence(reply.trim()));
  if (isRecord(whole)) return CALL_KEYS.some((key) => Object.hasOwn(whole, key));
  return linesOutsideCode(reply).some((line) => CALL_MARKUP.test(line));
}

function withoutFence(text: string): string {
  return /^(```|~~~)\w*(.*)\1$/s.exec(text)?.[2] ?? text;
}

function linesOutsideCode(text: string): string[] {
  const lines: string[] = [];
  let openFence: string | undefined;
  for (const line of text.split('\n')) {
    const fence = FENCE.exec(line)?.[1];
    if (!openFence) {
      if (fence) openFence = fence;
      else lines.push(line);
    } else if (fence?.startsWith(openFence) && line.trim() === fence) openFence = undefined;
  }
  return lines;
}
