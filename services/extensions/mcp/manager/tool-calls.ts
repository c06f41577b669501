/*
 * Runs a tool of a connected server and turns the answer into text for the model. A call passes
 * through tracing, then through the time-out, to the client; its result is read only after that. A
 * result that reports an error is thrown, so callers meet failures of the tool and of the
 * connection in the same way.
 */
import { randomUUID } from 'node:crypto';
import type { Fields } from '#bridge';
import { asString, cutText, errorMessage, fieldsOf, isRecord } from '#services/base';
import { trace } from '#services/db';
import { boundedJsonPreview } from '#services/event-log';
import { readMcpCallTimeoutMs, requireConnected, withinCallTimeout } from './requests';

const TRACED_CHARS = 200;

/**
 * A class of its own, so that the trace can tell a time-out from other failures.
 */
class MCPTimeoutError extends Error {
  override name = 'MCPTimeoutError';
  constructor(
    readonly serverId: string,
    readonly toolName: string,
    readonly timeoutMs: number,
  ) {
    super(
      `MCP tool '${serverId}__${toolName}' did not respond within ${Math.round(timeoutMs / 1000)}s — the server is likely stalled or the operation is too slow.`,
    );
  }
}

/** Answers the result's text, or its content as it came when that is not a list. */
export async function callTool(
  serverId: string,
  toolName: string,
  args: Fields,
  signal?: AbortSignal,
): Promise<unknown> {
  signal?.throwIfAborted();
  const { server, client } = requireConnected(serverId);
  const result = await traced(serverId, toolName, args, () =>
    withinCallTimeout(
      server,
      signal,
      (timeoutMs) => new MCPTimeoutError(serverId, toolName, timeoutMs),
      (options) => client.ask('tools/call', { name: toolName, arguments: args }, options),
    ),
  );
  // Read outside the trace: a tool that reports an error is traced as complete, with `isError`
  // set, and throws only here.
  return readResult(result);
}

function readResult({ content, structuredContent, isError }: Fields): unknown {
  content ??= [];
  if (!Array.isArray(content)) {
    if (!isError) return content;
    // An empty string would make an error without a message, hence the fallback.
    throw new Error((typeof content === 'string' ? content : JSON.stringify(content)) || 'Tool call failed');
  }
  const parts = content.filter(isRecord);
  const texts = parts.flatMap((part) => textOf(part) ?? []);
  // Structured content is used only when no part has text, so the model does not get the same data
  // twice.
  if (texts.length === 0 && structuredContent) texts.push(JSON.stringify(structuredContent));
  if (isError) throw new Error(texts.join('\n') || 'Tool call failed');
  // Each part without text leaves a short note, such as `[image image/png not shown]`, so the
  // model knows that something was there.
  const notes = parts.filter((part) => textOf(part) === undefined).map(noteFor);
  return [...texts, ...notes].join('\n');
}

function textOf(part: Fields): string | undefined {
  // An embedded resource carries its text one level deeper than a plain text part.
  const { text } = isRecord(part.resource) ? part.resource : part;
  return typeof text === 'string' ? text : undefined;
}

/** With the URI of a resource, so that the model can read it. */
function noteFor(part: Fields): string {
  const { mimeType, uri } = isRecord(part.resource) ? part.resource : part;
  return `[${[part.type, mimeType, uri, 'not shown'].filter(asString).join(' ')}]`;
}

async function traced(serverId: string, toolName: string, args: Fields, send: () => Promise<Fields>): Promise<Fields> {
  // The short id ties the entry of a call to its completion or error, since calls may overlap.
  const call = { traceId: randomUUID().slice(0, 8), serverId, toolName };
  const startedAt = Date.now();
  trace('mcp.callTool.enter', {
    ...call,
    timeoutMs: readMcpCallTimeoutMs(),
    argsKeys: Object.keys(args),
    argsPreview: cutText(boundedJsonPreview(args) ?? '', TRACED_CHARS),
  });
  try {
    const result = await send();
    trace('mcp.callTool.complete', { ...call, durationMs: Date.now() - startedAt, isError: Boolean(result.isError) });
    return result;
  } catch (error) {
    const { name, code } = fieldsOf(error);
    // Records the failure and passes the same error on, so tracing does not change what the caller
    // sees. Codes are kept for protocol errors only.
    trace('mcp.callTool.error', {
      ...call,
      durationMs: Date.now() - startedAt,
      isTimeout: error instanceof MCPTimeoutError,
      errName: name,
      errCode: name === 'McpError' ? code : undefined,
      errMessage: cutText(errorMessage(error), TRACED_CHARS),
    });
    throw error;
  }
}
