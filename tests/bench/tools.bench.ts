// The tool platform under load: a full catalogue, many MCP servers, rounds of parallel calls, a large patch,
// and output that is hard to redact.

import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTask } from 'node:timers/promises';
import type { ApiToolCall } from '#bridge';
import { installDesktop } from '#platform';
import { nativeTool, redactSecrets } from '#services/base';
import { createConversation } from '#services/conversations';
import { closeDb, getDb } from '#services/db';
import { executeApplyPatch, mcpTools, toolRegistry, upsertPolicy } from '#services/tools';
import { registerTools } from '../../app/tool-catalogue';
import { resolveToolCallWindows } from '../../services/turns/pipeline/windows';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';

/**
 * 101 native tools and 30 times 40 from servers make the 1,301 that the figures name.
 */
const [NATIVE_TOOLS, SERVERS, TOOLS_PER_SERVER, ROUNDS, CALLS_PER_ROUND] = [101, 30, 40, 50, 10];

const times = <T>(length: number, make: (index: number) => T) => Array.from({ length }, (_, index) => make(index));

function fillCatalogue(): void {
  const description = 'Looks something up in a service and answers what it found there. '.repeat(4);
  const properties = Object.fromEntries(
    times(6, (index) => [`field${index}`, { type: 'string', description: 'A field.' }]),
  );
  const inputSchema = { type: 'object', properties, required: ['field0'], additionalProperties: false };
  registerTools();
  // Fills up to 101, counting the program's own tools. At least one has to be added, because the
  // first rounds call `look_up_0`.
  for (let index = 0; toolRegistry.getDescriptors().length < NATIVE_TOOLS; index++) {
    const facts = { name: `look_up_${index}`, title: 'Look up', description, inputSchema, requiresApproval: false };
    // The handler gives its argument back after one pass of the event loop, so a result shows
    // which call it belongs to.
    const { descriptor, handler } = nativeTool<{ field0: string }>(
      { ...facts, risks: ['network', 'read'], parallelizable: true },
      ({ field0 }) => nextTask(field0),
    );
    toolRegistry.registerNative(descriptor, handler);
  }
  const tools = times(TOOLS_PER_SERVER, (index) => ({ name: `tool_${index}`, description, inputSchema }));
  // Every third server is a plugin's, whose tools need an alias.
  const servers = times(SERVERS, (index) => ({ serverId: `${index % 3 ? 'server' : 'plugin:server'}${index}`, tools }));
  mcpTools.fill({ getAllTools: () => servers, callTool: async (_server, _tool, { field0 }) => nextTask(field0) });
}

/**
 * Each kind gets a conversation of its own, so the rows counted at the end are those of its calls
 * alone.
 */
async function rounds(kind: string, toolName: string): Promise<void> {
  const conversationId = createConversation('model').id;
  const turn = { conversationId, model: 'model', signal: new AbortController().signal, correlationId: kind };
  const listMs: number[] = [];
  const { ms, longestPauseMs } = await measure(async () => {
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now();
      const offered = toolRegistry.getNormalizedToolsForProvider('deepseek');
      listMs.push(performance.now() - start);
      assert.equal(offered.length, NATIVE_TOOLS + SERVERS * TOOLS_PER_SERVER);
      // Here a turn waits for the model.
      await nextTask();
      // Each id is unique and is also the argument of its call, so the comparison below finds a
      // result that was lost, mixed up or out of order.
      const ids = times(CALLS_PER_ROUND, (index) => `${kind}-${round}-${index}`);
      const calls = ids.map(
        (id): ApiToolCall => ({ id, type: 'function', function: { name: toolName, arguments: `{"field0":"${id}"}` } }),
      );
      const resolutions = await resolveToolCallWindows(calls, turn);
      assert.deepEqual(
        resolutions,
        ids.map((id) => ({ callId: id, result: id })),
      );
    }
  });
  // `rows` has to end in a WHERE clause, because the condition on the conversation is added with
  // AND.
  const count = (rows: string) =>
    getDb().prepare(`SELECT count(*) FROM ${rows} AND conversation_id = ?`).pluck().get(conversationId);
  const calls = ROUNDS * CALLS_PER_ROUND;
  // Expects 500 finished calls and 1,500 events, three for each call, so the time measured
  // includes the complete record.
  assert.deepEqual(
    [count("tool_calls WHERE status = 'done'"), count("events WHERE type LIKE 'tool.call.%'")],
    [calls, 3 * calls],
  );

  listMs.sort((a, b) => a - b);
  // With 50 values there are two in the middle, and index 25 is the upper one.
  figure(`${kind}: a round's list of 1301 tools, median`, listMs[ROUNDS / 2]!, 'ms', 'aim: under 25');
  figure(`${kind}: a round's list of 1301 tools, slowest`, listMs.at(-1)!, 'ms');
  // Takes the building of the lists out of the total. If 1,000 ms contained 200 ms of lists, the
  // 500 calls would take 1.6 ms each.
  figure(`${kind}: one call, approved and recorded`, (ms - listMs.reduce((a, b) => a + b)) / calls, 'ms');
  figure(`${kind}: longest event-loop pause`, longestPauseMs, 'ms', 'aim: under 50');
}

/** Every hunk begins with five of the identical lines, and its place lies behind 49,000 of them. */
async function largePatch(): Promise<void> {
  const root = tempFolder();
  const SAME = '  return same;';
  const lines = times(100_000, (index) =>
    index < 49_000 || (index >= 50_000 && index % 250 < 5) ? SAME : `  const value = ${index};`,
  );
  writeFileSync(join(root, 'large.ts'), lines.join('\n') + '\n');
  const hunks = times(200, (index) => {
    const line = lines[50_005 + index * 250];
    return `@@\n${` ${SAME}\n`.repeat(5)}-${line}\n+${line} // changed\n`;
  });
  const patch = `*** Begin Patch\n*** Update File: large.ts\n${hunks.join('')}*** End Patch`;
  // The check is part of the work, so a patch that was refused ends the benchmark instead of
  // giving a quick figure.
  const { ms } = await measure(() => assert.match(executeApplyPatch({ patch }, root).result, /^Applied/));
  figure('200 hunks on 100,000 lines, half of them identical', ms, 'ms', 'aim: under 1000');
}

async function redaction(): Promise<void> {
  for (const piece of ['token.', 'token=', 'token="', 'token: bearer ']) {
    // Cuts each text to the same length, so the figures can be compared. `token.` fits in 5,000
    // times, which gives as many places where a match could begin.
    const text = piece.repeat(30_000).slice(0, 30_000);
    const { ms } = await measure(() => redactSecrets(text));
    figure(`redacting 30,000 characters of ${JSON.stringify(piece)} repeated`, ms, 'ms', 'aim: under 50');
  }
}

installDesktop(createFakeDesktop(tempFolder()));
fillCatalogue();
// The `look_up` tools carry the risk `network`, and this policy lets their calls run without
// anyone to approve them.
upsertPolicy({ scope: 'global', subjectKind: 'risk', subject: 'network', decision: 'allow' });
await rounds('parallel native calls', 'look_up_0');
// The last tool of the last server. As 29 is not divisible by 3, the server has the plain name and
// not that of a plugin.
await rounds('MCP calls', 'server29__tool_39');
await largePatch();
await redaction();
closeDb();
