// Workflows and the task graph in the real program, and how long they hold up the back end.

import { setTimeout as sleep } from 'node:timers/promises';
import { chat, conversation, settings, tasks, workflows } from '#bridge';
import { startView } from '../kit/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure, median, round } from './figures';
import { longestPauseMs } from './pauses';

const PAUSE_AIM = 'aim: 50';

const provider = await startScriptedProvider();
const program = await startView();

/**
 * The `meta` export has to head the script, so the bodies below hold nothing but the steps.
 */
const scriptOf = (body: string) => `export const meta = { name: 'bench', description: 'd' };\n${body}`;

async function thousandSteps(): Promise<void> {
  // With 16 at once, 1,000 steps take 63 rounds of 10 ms, about 630 ms. What the figure shows
  // beyond that is the cost of the program itself.
  provider.when('A step', [{ wait: 10 }, 'Done']);
  const script = scriptOf("await Promise.all(Array.from({ length: 1000 }, () => agent('A step')))");
  // The callback runs in the back end, so the script is handed to it as an argument and not
  // captured.
  const run = (script: string) =>
    program.inBackEnd(({ agents }, script) => agents.startWorkflow({ script, concurrencyCap: 16 }).promise, script);
  // The first completion loads the provider's client.
  await run(scriptOf("await agent('A step')"));
  const pause = await longestPauseMs(program, async () => {
    figure('workflow of 1,000 steps, 16 at once, 10 ms each', (await run(script)).durationMs, 'ms', 'aim: 3000');
  });
  figure('longest pause during that workflow', pause, 'ms', PAUSE_AIM);
}

async function endlessLoop(): Promise<void> {
  const pause = await longestPauseMs(program, async () => {
    // The call returns a run id while the script is still going. After its one step the script
    // spins for ever, so it is left to do so for a second and then has to be stopped from outside.
    const { runId } = await program.call(workflows.runInline, { script: scriptOf("await agent('A step'); for (;;);") });
    await sleep(1000);
    await program.call(workflows.stop, runId);
  });
  figure("longest pause beside a script's endless loop", pause, 'ms', PAUSE_AIM);
}

function fillGraph() {
  return program.inBackEnd(({ db }) => {
    const upTo = (count: number) =>
      `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})`;
    // A `WITH` clause serves one statement, so each insert brings its own number series. The tasks
    // go in first because the other rows name them. `n % 2000 + 1` deals the rows out in turn:
    // turn 1 goes to task2 and turn 2000 to task1, which gives ten turns and two or three runs to
    // a task.
    db.getDb().exec(`
      ${upTo(2000)} INSERT INTO conversations (id, title, model, created_at, updated_at)
        SELECT 'task' || n, 'Task', 'scripted', n, n FROM numbers;
      ${upTo(20_000)} INSERT INTO conversation_turns
        (id, conversation_id, kind, status, started_at, completed_at, created_at, updated_at)
        SELECT 'turn' || n, 'task' || (n % 2000 + 1), 'regular', 'completed', n, n, n, n FROM numbers;
      ${upTo(5000)} INSERT INTO agent_runs (id, parent_conv_id, agent_type, label, status, started_at)
        SELECT 'run' || n, 'task' || (n % 2000 + 1), 'general', 'Run', 'done', n FROM numbers`);
  });
}

/** Three tasks each wait for eight, among them the one whose turn then starts. */
async function startOfWatchedTurn(): Promise<{ ms: number; pause: number }> {
  const send = (conversationId: string) =>
    program.call(chat.send, { conversationId, model: provider.model, content: 'Hello' });
  const targets = [1, 2, 3, 4, 5, 6, 7, 8].map((n) => ({ taskId: `task${n}` }));
  // One reply for each of the three waiting conversations, queued before they start.
  provider.script(...Array(3).fill({ call: 'wait_tasks', args: { targets } }));
  const waits = [1, 2, 3].map(async () => send((await program.call(conversation.create, provider.model)).id));
  // Time for the three waits to take their replies and settle. If the watched turn started sooner,
  // it could be given a `wait_tasks` reply itself.
  await sleep(500);

  let ms = 0;
  const pause = await longestPauseMs(program, () => {
    const start = performance.now();
    // A scripted function is called when the provider is asked for its reply, so `ms` covers the
    // way from `chat.send` to that request and not the answer.
    provider.script(() => {
      ms = performance.now() - start;
      return 'Done';
    });
    // The waits are awaited as well, so that none of their turns reaches into the next repetition.
    return Promise.all([send('task1'), ...waits]);
  });
  return { ms, pause };
}

async function largeGraph(): Promise<void> {
  await fillGraph();
  // Answers a waiting task once its tool result reports the change. Matching on the message keeps
  // these answers out of the queue, where they could take the reply that stops the clock.
  provider.when(({ messages }) => messages.at(-1)?.content?.toString().includes('"reason":"changed"') ?? false, 'Done');
  const starts = [];
  for (let run = 0; run < 9; run++) starts.push(await startOfWatchedTurn());
  const name = "message to the provider's socket beside 2,000 tasks, 20,000 turns, 5,000 runs and three waits";
  // The median of nine is the fifth value, so a slow first start does not move it; that one is
  // printed beside it. For pauses the worst of the nine counts.
  figure(name, median(starts.map(({ ms }) => ms)), 'ms', `aim: 20; the first time ${round(starts[0]!.ms)}`);
  figure('longest pause during those turns', Math.max(...starts.map(({ pause }) => pause)), 'ms', PAUSE_AIM);

  const start = performance.now();
  await program.call(tasks.graph, { includeKinds: ['conversation'], limit: 200 });
  figure('a page of 200 of those tasks', performance.now() - start, 'ms');
}

try {
  await program.call(settings.set, { ...provider.settings, toolSurface: 'full' });
  await program.open();
  await thousandSteps();
  await endlessLoop();
  await largeGraph();
} finally {
  await program.stop();
  await provider.close();
}
