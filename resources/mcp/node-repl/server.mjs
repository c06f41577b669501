// An MCP server over stdio that runs JavaScript in a lasting Node.js session. The code runs in a child process,
// session.mjs, so that an endless loop or `process.exit` costs that session and never the server.
// It starts with every run of the program, so it speaks the few messages it needs itself and loads no package.

import { fork } from 'node:child_process';
import { createInterface } from 'node:readline';

const PROTOCOL_VERSION = '2025-06-18';
const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_TIMEOUT_MS = 3_600_000;
/**
 * Holds for the printed text and for the result separately, so one answer may be about twice as
 * long.
 */
const MAX_OUTPUT_CHARS = 100_000;
const STATE_LOST = 'The session was ended, and its variables are gone.';

const TOOLS = [
  {
    name: 'js',
    description:
      'Run JavaScript in a lasting Node.js session. Answers what the code printed and the value of its last expression. Variables and functions stay between calls, `let` and `const` may be declared again, and `await` works at the top level. Load modules with `require(name)` or `await importModule(name)`; `import` is not available. Use it to compute, to reshape data and to try an API. It runs outside the sandbox, and all tasks share the session.',
    inputSchema: {
      type: 'object',
      properties: {
        code: { type: 'string', description: 'The JavaScript to run.' },
        cwd: {
          type: 'string',
          description:
            'An absolute folder for relative paths and packages, such as the workspace. It holds for later calls too. At first it is a scratch folder.',
        },
        timeoutMs: {
          type: 'number',
          description: `Ends the session when the code takes longer. Defaults to ${DEFAULT_TIMEOUT_MS}.`,
        },
      },
      required: ['code'],
      additionalProperties: false,
    },
  },
  {
    name: 'js_reset',
    description: 'End the JavaScript session: its variables, timers and loaded modules. The next call starts afresh.',
    inputSchema: { type: 'object', properties: {}, additionalProperties: false },
  },
];

/** The child process, from the first call on. */
let session;
/** What was printed since the last answer, also by timers between calls. */
let output = '';
/** Ends the call that runs. */
let finish;
/** Calls run one after another. */
let queue = Promise.resolve();
/** By request id, for the calls that run or wait. */
const cancellations = new Map();

/**
 * Each listener compares `session` with its own child, so late output or the exit of a killed
 * process cannot touch its successor.
 */
function startSession() {
  const child = fork(new URL('./session.mjs', import.meta.url), [String(MAX_OUTPUT_CHARS)], {
    execArgv: ['--disable-warning=ExperimentalWarning'],
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  const print = (text) => {
    // The piece that crosses the limit is kept whole. With 99,990 characters held, 50 more make
    // 100,040, and that excess is what lets `cut` mark the text as shortened.
    if (session === child && output.length <= MAX_OUTPUT_CHARS) output += text;
  };
  const lose = (reason) => session === child && endSession(reason);
  // The session sends its own prints as messages. These pipes carry what goes around that, such as
  // the output of a process that inherited them.
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', print);
  child.on('message', (message) => {
    if (typeof message?.printed === 'string') print(message.printed);
    else if (session === child && message?.result) finish?.(message.result);
  });
  child.on('error', ({ message }) => lose(message));
  child.on('exit', (status, signal) => lose(`The process ended with ${signal ?? `status ${status}`}.`));
  return child;
}

/**
 * The exit that follows the kill is ignored, since `session` is already cleared. A running call
 * gets the reason as its error; between calls it is kept for the next answer.
 */
function endSession(reason) {
  session?.kill('SIGKILL');
  session = undefined;
  const text = `${reason} ${STATE_LOST}`;
  if (finish) finish({ text, isError: true });
  else output += `${text}\n`;
}

function evaluate({ code, cwd, timeoutMs }, signal) {
  if (typeof code !== 'string') return { text: '`code` must be a text.', isError: true };
  // Missing, zero and negative limits give the default, and 7,200,000 becomes 3,600,000.
  const limitMs = timeoutMs > 0 ? Math.min(timeoutMs, MAX_TIMEOUT_MS) : DEFAULT_TIMEOUT_MS;
  return new Promise((resolve) => {
    const timer = setTimeout(() => endSession(`No result within ${limitMs} ms.`), limitMs);
    signal.onabort = () => endSession('The call was cancelled.');
    // Clears itself before resolving, so a call is settled once and a later end of the session
    // does not count against it.
    finish = (result) => {
      clearTimeout(timer);
      finish = signal.onabort = undefined;
      resolve(result);
    };
    session ??= startSession();
    session.send({ code, cwd });
  });
}

async function runTool({ name, arguments: args = {} }, signal) {
  // Cancelled while it waited in the queue: the session is left alone.
  if (signal.aborted) return undefined;
  if (name === 'js_reset') {
    endSession('');
    // Drops the note that `endSession` has just added, along with older prints.
    output = '';
    return { content: [{ type: 'text', text: STATE_LOST }] };
  }
  const { text, isError } =
    name === 'js' ? await evaluate(args, signal) : { text: `Unknown tool: ${name}`, isError: true };
  // Prints come before the value: printing "hi" and ending with 3 answers "hi" and "3" on two
  // lines.
  const lines = [cut(output.trimEnd()), cut(text)].filter(Boolean);
  output = '';
  return { content: [{ type: 'text', text: lines.join('\n') || '(no output)' }], isError };
}

function cut(text) {
  // The cut may split a surrogate pair, and `toWellFormed` replaces the half that is left.
  return text.length > MAX_OUTPUT_CHARS ? `${text.slice(0, MAX_OUTPUT_CHARS).toWellFormed()}\n… (cut)` : text;
}

async function answer({ id, method, params = {} }) {
  if (method === 'initialize') {
    const serverInfo = { name: 'node-repl', version: '1.0.0' };
    return { result: { protocolVersion: PROTOCOL_VERSION, capabilities: { tools: {} }, serverInfo } };
  }
  if (method === 'ping') return { result: {} };
  if (method === 'tools/list') return { result: { tools: TOOLS } };
  if (method !== 'tools/call') return { error: { code: -32601, message: 'Method not found' } };

  const cancellation = new AbortController();
  // Registered before the call is queued, so that a waiting call can be cancelled too.
  cancellations.set(id, cancellation);
  queue = queue.then(() => runTool(params, cancellation.signal));
  const result = await queue;
  cancellations.delete(id);
  // A cancelled call gets no reply, even if it had finished with a result.
  return cancellation.signal.aborted ? undefined : { result };
}

// Lines are handled without waiting for earlier ones, so a ping or a cancellation gets through
// while a call runs. Messages without an id are notifications and get no reply.
createInterface(process.stdin)
  .on('line', async (line) => {
    const message = JSON.parse(line);
    if (message.method === 'notifications/cancelled') cancellations.get(message.params.requestId)?.abort();
    if (message.id === undefined || !message.method) return;
    const reply = await answer(message);
    if (reply) process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id: message.id, ...reply })}\n`);
  })
  .on('close', () => {
    // Code in an endless loop would never notice the lost connection, so the child is killed
    // outright.
    session?.kill('SIGKILL');
    process.exit();
  });
