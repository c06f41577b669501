// The chat store in a real browser, with a bare view: 10,000 tasks, one of them with 20,000 messages (40 MB) and
// 20,000 tool calls, while four tasks stream 200 chunks a second each.

import { setTimeout as sleep } from 'node:timers/promises';
import { chat, settings } from '#bridge';
import { startView } from '#tests/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure } from './figures';

/**
 * These four stream in the background from the first measurement until they are cancelled near the
 * end, so the figures before that are taken under their load.
 */
const STREAMING = ['task-1', 'task-2', 'task-3', 'task-4'];
const LONG = 'task-5';
const ORDINARY = 'task-6';
const SWITCHES = 200;

const page = new URL('../../ui/state/chat/chat.test-page.tsx', import.meta.url);
const view = await startView<typeof import('../../ui/state/chat/chat.test-page')>({ page });
const provider = await startScriptedProvider();
await view.call(settings.set, provider.settings);

// The callback gets LONG as its argument `long` and splices it into the SQL. The rows are written
// before the view opens, so seeding is part of no figure.
await view.inBackEnd(({ db }, long) => {
  // Gives the head of a statement that counts from 1 to `last`, one row per number: upTo(3) yields
  // 1, 2 and 3. Each INSERT below needs its own, since such a table lives for one statement.
  const upTo = (last: number) => `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${last})`;
  // 200 zero bytes in hex are 200 pairs of "00", and each pair becomes the ten characters "some
  // word ", so a message has 2,000 characters. Times 20,000 messages, that is the 40 MB.
  const text = "replace(hex(zeroblob(200)), '00', 'some word ')";
  // `id` is an SQL expression, not a value, and goes in unquoted, so that it is worked out anew
  // for each row.
  const call = (id: string) =>
    `json_object('id', ${id}, 'type', 'function', 'function', json_object('name', 't', 'arguments', '{"a":1}'))`;
  // Messages with an even number are the assistant's and carry two calls: number 4 holds call-3
  // and call-4. So 10,000 of them refer to exactly the 20,000 rows of tool_calls. The short
  // messages go round task-6 to task-25, as 6 + i % 20 runs from 6 to 25, which gives each of
  // these tasks 100.
  db.getDb().exec(`
    ${upTo(10_000)} INSERT INTO conversations (id, title, model, created_at, updated_at)
      SELECT 'task-' || i, 'Task ' || i, 'scripted', i, i FROM n;
    ${upTo(20_000)} INSERT INTO messages (id, conversation_id, role, content, tool_calls, created_at)
      SELECT 'long-' || i, '${long}', iif(i % 2, 'user', 'assistant'), ${text},
        iif(i % 2, NULL, json_array(${call("'call-' || (i - 1)")}, ${call("'call-' || i")})), i FROM n;
    ${upTo(20_000)} INSERT INTO tool_calls (id, tool_id, name, conversation_id, args_json, status, result_preview, started_at)
      SELECT 'call-' || i, 't', 't', '${long}', '{"a":1}', 'done', 'A short result', i FROM n;
    ${upTo(2000)} INSERT INTO messages (id, conversation_id, role, content, created_at)
      SELECT 'short-' || i, 'task-' || (6 + i % 20), 'user', ${text}, i FROM n`);
}, LONG);

const devTools = await view.page.context().newCDPSession(view.page);

/**
 * Playwright has the browser copy every socket message to it, which adds a second to the long task's frame. It has no
 * switch for that, so this reaches into its own session.
 */
async function stopWatchingNetwork(): Promise<void> {
  // These names are internals of Playwright, so an update of it can break this function.
  const { delegate } = Reflect.get(view.page, '_connection').toImpl(view.page);
  await delegate._mainFrameSession._client.send('Network.disable');
}

/** Selects the task and stays on it for a while after all of it has loaded. */
function visit(id: string, stayMs = 0) {
  // The callback runs in the page and sees nothing of this module, hence the ids and times passed
  // as its last argument.
  return view.inPage(
    async ({ chat, useChatStore }, { id, stayMs }) => {
      const start = performance.now();
      // A messagesMs of 0 means that the messages have not been seen to load yet.
      let [messagesMs, longestFrameMs, lastFrame] = [0, 0, start];
      // Each frame measures the gap since the one before it, so work that blocks the page shows up
      // as a long gap. `frame` is renewed every time, because cancelling needs the id of the
      // latest request.
      let frame = requestAnimationFrame(function watch() {
        longestFrameMs = Math.max(longestFrameMs, performance.now() - lastFrame);
        lastFrame = performance.now();
        frame = requestAnimationFrame(watch);
      });
      // Subscribed before the selection, so that a quick load is not missed. Later changes of the
      // store leave the first time as it is.
      const off = useChatStore.subscribe(({ messagesLoading }) => {
        if (!messagesLoading && messagesMs === 0) messagesMs = performance.now() - start;
      });
      await chat().selectConversation(id);
      const allMs = performance.now() - start;
      // The watch on frames goes on during the stay, so the longest frame covers what is drawn
      // after loading too, such as incoming chunks.
      await new Promise((resolve) => setTimeout(resolve, stayMs));
      off();
      cancelAnimationFrame(frame);
      return { messagesMs, allMs, longestFrameMs, error: chat().messagesError ?? chat().toolHistoryError };
    },
    { id, stayMs },
  );
}

async function report(name: string, id: string, stayMs: number): Promise<void> {
  const { messagesMs, allMs, longestFrameMs, error } = await visit(id, stayMs);
  // A load that failed early would otherwise pass for a fast one.
  if (error) throw new Error(error);
  figure(`${name}: selection to messages`, messagesMs, 'ms', 'aim 500');
  figure(`${name}: selection to tool history`, allMs, 'ms');
  figure(`${name}: longest frame`, longestFrameMs, 'ms', 'aim 50');
}

async function heapMb(): Promise<number> {
  // Garbage goes first, so that the figure counts what the page still holds on to and not what
  // waits to be collected.
  await devTools.send('HeapProfiler.collectGarbage');
  return (await devTools.send('Runtime.getHeapUsage')).usedSize / 1e6;
}

try {
  await view.open();
  await view.page.getByRole('textbox').waitFor();
  await stopWatchingNetwork();
  // 120,000 chunks at 5 ms each last ten minutes, which keeps the streams going through all the
  // visits below.
  provider.otherwise({ steps: Array(200 * 600).fill('word '), paceMs: 5 });
  // Not awaited here: these turns end when they are cancelled below.
  const turns = STREAMING.map((conversationId) =>
    view.ask(chat.send, { conversationId, model: 'scripted', content: 'Go' }),
  );
  while (provider.chats.length < STREAMING.length) await sleep(50);

  await report('a streaming task', STREAMING[0]!, 5000);
  await report('a task of 100 messages', ORDINARY, 500);
  await report('the long task', LONG, 500);

  // Every 25th switch opens the long task, and each count ends on an ordinary one.
  for (let done = 0; done <= SWITCHES; done++) {
    // The ordinary visits go round the 20 tasks with 100 messages each. The long task comes at 12,
    // 37, 62 and so on, never at a multiple of 50, where memory is read.
    await visit(done % 25 === 12 ? LONG : `task-${6 + (done % 20)}`);
    if (done % 50 === 0)
      figure(`memory of the page after ${done} switches`, await heapMb(), 'MB', 'aim: no steady growth');
  }

  // The streams must be over before bytes are counted, or their chunks would add to the figure.
  for (const id of STREAMING) await view.call(chat.cancel, id);
  await Promise.all(turns);
  // The message below is sent without a task id, so the long task has to be selected. Its loading
  // also has to be done before counting starts.
  await visit(LONG);
  provider.otherwise('Done.');
  let bytesRead = 0;
  devTools.on('Network.webSocketFrameReceived', ({ response }) => {
    bytesRead += Buffer.byteLength(response.payloadData);
  });
  // The listener is in place before events are switched on. This session is separate from the one
  // in which stopWatchingNetwork disabled them.
  await devTools.send('Network.enable');
  await view.inPage(({ chat }) => chat().sendMessage('Go'));
  // Whatever arrives within these three seconds counts towards the turn.
  await sleep(3000);
  figure('read per finished turn of the long task', bytesRead / 1e3, 'KB');
} finally {
  await view.stop();
  await provider.close();
}
