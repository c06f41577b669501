// Turns in the real program, with its page open: how soon they start and stop, and how long they hold up the back end.

import { homedir } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { chat, conversation, type InputItem, permissions, settings, turn } from '#bridge';
import { startView } from '../kit/view/start';
import { hold, type Reply, startScriptedProvider } from '../provider/server';
import { figure, median, round } from './figures';
import { longestPauseMs } from './pauses';

const ROUNDS = 50;
const CHUNKS_PER_SECOND = 500;
const ECHO = { call: 'shell_command', args: { command: 'echo hi' } };

const provider = await startScriptedProvider();
// The sandbox shows a command the toolchains of the user's home, which takes its time.
const program = await startView({ env: { HOME: homedir() } });

/**
 * Only the id is passed on. Most measurements start with a task of their own, so that earlier
 * history does not add to their requests.
 */
const newTask = async () => (await program.call(conversation.create, provider.model)).id;
const image = (characters: number): InputItem => ({
  type: 'image',
  imageUrl: `data:image/png;base64,${'A'.repeat(characters)}`,
});

function send(conversationId: string, input?: InputItem[]) {
  return program.call(chat.send, { conversationId, model: provider.model, content: 'Go on', input });
}

/** Every turn gets 50 rounds of these words, all but the last with a call. Answers when the requests arrive. */
function scriptRounds(words: string[] = []): number[] {
  const arrivals: number[] = [];
  const reply: Reply = ({ messages }) => {
    arrivals.push(performance.now());
    // Kept, the requests would fill this process.
    provider.requests.length = provider.chats.length = 0;
    // The position in the turn is read from the request itself: the first has 0 tool results, the
    // fiftieth has 49 and gets the last answer. With no counter outside, turns that run at once
    // can share the reply, but each needs a new task, as older results would count too.
    const isLast = messages.filter(({ role }) => role === 'tool').length === ROUNDS - 1;
    return { steps: [...words, isLast ? 'Done' : ECHO], paceMs: 1000 / CHUNKS_PER_SECOND };
  };
  provider.otherwise(reply);
  return arrivals;
}

function medianRoundMs(arrivals: number[]): number {
  // The index n belongs to the shortened array, so arrivals[n] is the request before `at`.
  // Arrivals at 0, 20 and 45 give gaps of 20 and 25. The gaps mean something only when a single
  // turn was running.
  return median(arrivals.slice(1).map((at, n) => at - arrivals[n]!));
}

/** The messages have 2,000 characters each, and all but the newest 200 are folded. */
async function timeToFirstRequest(count: number, aim: string): Promise<void> {
  const task = await newTask();
  await program.inBackEnd(
    ({ db }, { task, count }) =>
      db.transaction((sqlite) => {
        const add = sqlite.prepare(
          'INSERT INTO messages (id, conversation_id, role, content, created_at, compressed_into) VALUES (?, ?, ?, ?, ?, ?)',
        );
        for (let n = 0; n < count; n++) {
          // With 20,000 messages, the first 19,800 point to the task's first row as their summary,
          // that row included. With 200, the bound is 0 and nothing is folded.
          const summary = n < count - 200 ? `${task}-0` : null;
          add.run(`${task}-${n}`, task, n % 2 ? 'assistant' : 'user', 'word '.repeat(400), n, summary);
        }
      }),
    { task, count },
  );
  const times: number[] = [];
  for (let run = 0; run < 9; run++) {
    const start = performance.now();
    // The clock stops when the request arrives, not when the turn ends. The turn is still awaited
    // below, so that runs do not overlap.
    provider.script(() => {
      times.push(performance.now() - start);
      return 'Done';
    });
    await send(task);
  }
  const name = `message to the provider's socket, task of ${count.toLocaleString('en')} messages`;
  figure(name, median(times), 'ms', `aim: ${aim}; the first time ${round(times[0]!)}`);
}

async function roundsWithCommands(): Promise<void> {
  const arrivals = scriptRounds();
  const task = await newTask();
  await send(task);
  const { content } = (await program.call(conversation.getMessages, task)).find(({ role }) => role === 'tool')!;
  figure('median round with an `echo`', medianRoundMs(arrivals), 'ms', `aim: 25; ${/Sandbox: \S+/.exec(content)}`);
}

async function roundsUnderLoad(): Promise<void> {
  scriptRounds(Array.from({ length: 100 }, (_, n) => `${n} `));
  // Each turn has a task of its own. At 500 chunks a second each, the four together bring up to
  // 2,000 a second.
  const pause = await longestPauseMs(program, () => Promise.all([1, 2, 3, 4].map(async () => send(await newTask()))));
  figure(
    `four turns of ${ROUNDS} rounds at ${CHUNKS_PER_SECOND} chunks a second, longest pause`,
    pause,
    'ms',
    'aim: 50',
  );
}

async function roundsWithImages(): Promise<void> {
  const arrivals = scriptRounds();
  const images = Array.from({ length: 20 }, () => image(500_000));
  const task = await newTask();
  const asked = hold();
  // Answers the first request only, and the standing reply takes the rest. It marks where taking
  // in the images ends and the rounds begin. The arrivals therefore start with the second request.
  provider.script(() => {
    asked.release();
    return ECHO;
  });
  let sent: Promise<unknown>;
  const intake = await longestPauseMs(program, () => {
    sent = send(task, images);
    return asked.wait;
  });
  figure('taking in a message with 10 MB of images, longest pause', intake, 'ms');
  // Waits for the turn that the first measurement started. Nothing is sent again.
  const pause = await longestPauseMs(program, () => sent);
  const beside = `aim: 50; median round ${round(medianRoundMs(arrivals))} ms`;
  figure(`${ROUNDS} rounds with 10 MB of images, longest pause`, pause, 'ms', beside);
}

async function timeToStop(name: string, reply: Reply): Promise<void> {
  const task = await newTask();
  provider.script(reply);
  // A stopped turn may reject its request. The handler is attached at once, because a rejection
  // during the sleep would otherwise go unhandled and end the process.
  const sent = send(task).catch(() => {});
  await sleep(500);
  const start = performance.now();
  // A turn that is already over would give a short time that says nothing about stopping, so the
  // run fails instead.
  if (!(await program.call(chat.cancel, task))) throw new Error('The turn had ended before Stop');
  await sent;
  figure(`Stop during ${name} to the message's answer`, performance.now() - start, 'ms', 'aim: under 1000');
}

/** The interface asks for it after every steer and every turn. */
async function turnStateOfLongTask(): Promise<void> {
  const conversationId = await newTask();
  for (let n = 0; n < 200; n++) {
    await program.call(turn.queue, { conversationId, deliveryMode: 'queue', input: [image(700_000)] });
  }
  // Marks the rows as delivered directly in the table, without a turn that would send 140 MB of
  // images to the provider.
  await program.inBackEnd(({ db }) => void db.getDb().exec("UPDATE turn_followups SET status = 'delivered'"));
  const start = performance.now();
  const state = await program.call(turn.getState, conversationId);
  const ms = performance.now() - start;
  figure(
    'turn state with 200 delivered images of 700 KB',
    ms,
    'ms',
    `${round(JSON.stringify(state).length / 1000)} KB`,
  );
}

try {
  await program.call(settings.set, provider.settings);
  await program.call(permissions.setGlobalPolicy, 'shell_command', 'allow');
  await program.open();
  await timeToFirstRequest(200, 'under 50');
  await timeToFirstRequest(20_000, 'under 300');
  await roundsWithCommands();
  await roundsUnderLoad();
  await roundsWithImages();
  // The answer begins and then stalls, so the turn is still open when it is cancelled.
  await timeToStop('an answer', ['Half', { stall: true }]);
  // The shell ignores TERM and `tail` inherits that, so a polite signal alone does not end this
  // command.
  await timeToStop('a command', { ...ECHO, args: { command: "trap '' TERM; tail -f /dev/null" } });
  await turnStateOfLongTask();
} finally {
  await program.stop();
  await provider.close();
}
