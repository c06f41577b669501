// Models without native tool calls read the tools in their system message, and call one by writing a JSON object.

import type { ApiToolCall } from '#bridge';
import { cutText, isRecord, parseJson } from '#services/base';
import type { ApiMessage, ApiTool } from '#services/providers';
import { validateToolArguments } from '#services/tools';
import { FALLBACK_ID_PREFIX } from '../pipeline/call';

/**
 * This is also the first line of the instruction, and so serves as the sign that a system message
 * already has the contract. It must stay part of the appended text, or each further call would
 * append it again.
 */
const FALLBACK_CONTRACT_MARKER = 'Tool calling instructions:';
const DESCRIPTION_CHARS = 200;

const FALLBACK_TOOL_INSTRUCTION = `${FALLBACK_CONTRACT_MARKER}
You have no native function calling. To invoke a tool, write one JSON object of this form:
  {"action": "<tool_name>", "input": {<arguments>}}
When you are done and ready to answer, write:
  {"action": "final", "answer": "Your final answer here."}
Do not wrap the JSON in markdown fences or other text: it must stand alone on its own line.
A final answer that needs no tool may be plain prose.
The tools and their schemas are listed above.
`;

export interface RefusedCall {
  toolName: string;
  errors: string[];
}

/** Appends the tools and the calling convention to the system message, once. */
export function ensureFallbackContract([first]: ApiMessage[], tools: ApiTool[]): void {
  // The message is changed in place, so the caller's list carries the contract afterwards. Without
  // a leading system message that holds plain text, nothing is added.
  if (first?.role !== 'system' || typeof first.content !== 'string') return;
  if (!first.content.includes(FALLBACK_CONTRACT_MARKER)) first.content += `\n\n${renderFallbackToolBlock(tools)}`;
}

function renderFallbackToolBlock(tools: ApiTool[]): string {
  // Line breaks in a description become spaces, so each tool keeps to its two lines. Only the
  // description is cut; the schema goes in whole.
  const lines = tools.flatMap(({ function: { name, description = '', parameters = {} } }) => [
    `- ${name}: ${cutText(description.replace(/\s+/g, ' ').trim(), DESCRIPTION_CHARS)}`,
    `  input schema: ${JSON.stringify(parameters)}`,
  ]);
  return ['Available tools:', ...lines, '', FALLBACK_TOOL_INSTRUCTION].join('\n');
}

/** Null when the reply is an answer rather than a call. Only its first JSON object counts. */
export function parseFallbackToolCall(reply: string, tools: ApiTool[]): ApiToolCall | RefusedCall | null {
  const written = parseJson(extractBalancedJson(reply));
  if (!isRecord(written) || typeof written.action !== 'string') return null;
  // An object with an action but no `input` is taken for an answer, not for a faulty call.
  if (written.action === 'final' || !('input' in written)) return null;

  const name = written.action;
  const tool = tools.find((tool) => tool.function.name === name);
  if (!tool) return { toolName: name, errors: [`unknown tool "${name}"`] };
  const validation = validateToolArguments(name, written.input, tool.function.parameters);
  if (!validation.valid) return { toolName: name, errors: validation.errors };

  const id = `${FALLBACK_ID_PREFIX}${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`;
  // The arguments go back to JSON text, the form in which native calls carry them.
  return { id, type: 'function', function: { name, arguments: JSON.stringify(validation.parsed) } };
}

/**
 * Counts braces from the first one and ignores those inside strings: in `{"a":"}"}` the brace at
 * index 6 is skipped, and the one at 8 closes the object. Without an opening brace, or when the
 * object is cut off, the answer is undefined.
 */
function extractBalancedJson(text: string): string | undefined {
  const start = text.indexOf('{');
  let depth = 0;
  let isInString = false;
  for (let index = start; start >= 0 && index < text.length; index++) {
    const character = text[index];
    if (character === '"') isInString = !isInString;
    else if (isInString) index += character === '\\' ? 1 : 0;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return text.slice(start, index + 1);
  }
  return undefined;
}
