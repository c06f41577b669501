// What a fake MCP server answers, on whichever transport. Run as a program, it serves the script in its argument
// over stdio. It is plain JavaScript without packages, so that dozens of them start quickly. `McpScript` of
// ../mcp.ts describes the script.

import { appendFileSync, writeSync } from 'node:fs';
import { createInterface } from 'node:readline';

/** Answers a function that takes a message of the client, with the way to send messages back. */
export function createMcpServer(script) {
  const { tools = ['work'], pageSize = 1000, resources, contents = {}, results = {}, fault } = script;
  const asked = new Map();

  /** A tool without a scripted result does what its arguments say. */
  async function callTool({ name, arguments: args, _meta }, send) {
    for (const notice of args.notify ?? []) send(notice);
    if (args.progress) send({ method: 'notifications/progress', params: { ..._meta, progress: 1 } });
    if (args.hang) await new Promise(() => {});
    if (args.elicit) {
      const id = `question-${asked.size}`;
      send({ id, method: 'elicitation/create', params: args.elicit });
      return text((await new Promise((resolve) => asked.set(id, resolve)))?.action);
    }
    if (args.bytes) return text('x'.repeat(args.bytes));
    return results[name] ?? args.result ?? text(JSON.stringify({ pid: process.pid, cwd: process.cwd() }));
  }

  const methods = {
    initialize: ({ protocolVersion }) => ({
      protocolVersion,
      capabilities: { tools: {}, ...(resources && { resources: { listChanged: true, subscribe: true } }) },
      serverInfo: { name: 'fake', version: '1' },
    }),
    'tools/list'({ cursor = 0 }) {
      const [start, end] = [Number(cursor), Number(cursor) + pageSize];
      const described = (tool) => (typeof tool === 'string' ? { name: tool, inputSchema: { type: 'object' } } : tool);
      return { tools: tools.slice(start, end).map(described), nextCursor: end < tools.length ? `${end}` : undefined };
    },
    'tools/call': callTool,
    // A cursor is the number of resources that is wanted.
    'resources/list': ({ cursor = resources }) => ({
      resources: Array.from({ length: Number(cursor) }, (_, index) => ({ uri: `note:${index}`, name: `${index}` })),
    }),
    'resources/templates/list': () => ({
      resourceTemplates: [{ uriTemplate: 'note:{n}', name: 'n' }],
      nextCursor: 'b',
    }),
    'resources/read': ({ uri }) => ({ contents: contents[uri] ?? [{ uri, text: 'read' }] }),
  };

  return async ({ id, method, params = {}, result }, reply) => {
    const send = (message) => reply({ jsonrpc: '2.0', ...message });
    if (!method) asked.get(id)(result);
    else if (id !== undefined && fault !== 'silent')
      send({ id, result: (await methods[method]?.(params, send)) ?? {} });
  };
}

const text = (text) => ({ content: [{ type: 'text', text }] });

if (process.argv[1] === import.meta.filename) {
  const script = JSON.parse(process.argv[2]);
  if (script.pidFile) appendFileSync(script.pidFile, `${process.pid}\n`);
  if (script.fault === 'crashing') {
    writeSync(2, 'cannot open the database, API_KEY=hunter2\n');
    process.exit(3);
  }
  // A silent server is also deaf to the ways of asking it to leave.
  if (script.fault === 'silent') {
    process.on('SIGTERM', () => {});
    setTimeout(() => {}, 600_000);
  }
  const receive = createMcpServer(script);
  createInterface(process.stdin).on('line', async (line) => {
    if (script.fault === 'chatty') {
      console.log('Working…');
      await new Promise((resolve) => process.stderr.write('log '.repeat(250_000), resolve));
    }
    await receive(JSON.parse(line), (message) => process.stdout.write(`${JSON.stringify(message)}\r\n`));
  });
}
