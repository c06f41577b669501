/*
 * Runs a checked call and brings whatever comes back, be it a text, an answer with a status or an
 * exception, into one form with a result and a status. A native handler is preferred to an MCP
 * server, and a bare text is classified by its words. A plan that was updated successfully is also
 * pushed to the interface.
 */
import { type PlanSnapshot, plan, type ToolEndStatus } from '#bridge';
import { parseJson, type ToolAnswer } from '#services/base';
import { emitChatEvent } from '#services/conversations';
import { mcpTools, toolRegistry } from '#services/tools';
import type { CallingTurn, CheckedCall } from './call';

/**
 * Recognised by exact equality below, so a denial worded in another way would count as done.
 */
export const DENIED_BY_USER = 'Action denied by user.';

type Answer = Exclude<ToolAnswer, string>;

/** Runs the tool, and never rejects: a failure is a result like any other. */
export async function dispatch(call: CheckedCall, turn: CallingTurn): Promise<Answer> {
  const given = await invoke(call, turn).catch((error) => `Error: ${messageOf(error)}`);
  // A tool that gives a status knows better than its text: a command may well print "Error:" and succeed.
  const answer = typeof given === 'string' ? { result: given, status: classifyToolResult(given) } : given;
  // Waits for the status, so that the error text of a failed update is not taken for a plan.
  if (call.tool.id === 'update_plan' && answer.status === 'done') announcePlan(answer.result, turn);
  return answer;
}

async function invoke({ id: callId, tool, args }: CheckedCall, turn: CallingTurn): Promise<ToolAnswer> {
  if (toolRegistry.hasHandler(tool.id)) return toolRegistry.executeNative(tool.id, args, { ...turn, callId });
  if (!tool.mcp) return `Unknown tool: ${tool.name}`;
  const content = await mcpTools.get().callTool(tool.mcp.serverId, tool.mcp.toolName, args, turn.signal);
  // `JSON.stringify` gives undefined for undefined, and the empty text takes its place.
  return typeof content === 'string' ? content : (JSON.stringify(content) ?? '');
}

function messageOf(thrown: unknown): string {
  // An error with an empty message is known by its name, so `new RangeError()` becomes
  // "RangeError".
  return thrown instanceof Error ? thrown.message || thrown.name || 'unknown error' : String(thrown);
}

function classifyToolResult(text: string): ToolEndStatus {
  if (text === DENIED_BY_USER) return 'denied';
  // Just the beginning counts: "2 lines, Error: x" is done.
  return text.startsWith('Error:') || text.startsWith('Unknown tool:') ? 'error' : 'done';
}

function announcePlan(result: string, { conversationId }: CallingTurn): void {
  const snapshot = parseJson(result) as PlanSnapshot | undefined;
  // A result that is not JSON parses to undefined, and then nothing is sent.
  if (snapshot) emitChatEvent(plan.onUpdated, { conversationId, snapshot });
}
