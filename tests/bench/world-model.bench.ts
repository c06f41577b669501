// The world model in a workspace of 200,000 files: what its gate costs a call, and what it keeps in memory.

import { linkSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTask } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { chat, conversation, permissions, settings } from '#bridge';
import { repairToolCall, validateArgs } from '#services/verification';
import { tempFolder } from '#tests/temp';
import { startView } from '../kit/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure, median, round } from './figures';
import { longestPauseMs } from './pauses';

const FOLDERS = 1000;
const FILES_PER_FOLDER = 200;
const CALLS = 1000;
/** Four wrong paths a turn, one fewer than makes the gate stand aside. */
const CALLS_PER_TURN = 40;

const workspaceRoot = tempFolder();
for (let folder = 0; folder < FOLDERS; folder++) {
  const path = (name: number) => join(workspaceRoot, 'src', `d${folder}`, `f${folder}-${name}.ts`);
  mkdirSync(join(workspaceRoot, 'src', `d${folder}`), { recursive: true });
  // Name 0 is a file of its own because the patches below edit it. Name 1 is the source of the
  // hard links, which give 198 more names per folder without more content on the disk.
  for (const name of [0, 1]) writeFileSync(path(name), 'const line = 1;\n'.repeat(200) + 'old\n');
  for (let name = 2; name < FILES_PER_FOLDER; name++) linkSync(path(1), path(name));
}

const isWrong = (n: number) => n % 10 === 9;
const calls = Array.from({ length: CALLS }, (_, n) => {
  // Call 9 names lib/f9-0.ts, which does not exist, while the file is at src/d9/f9-0.ts.
  const path = `${isWrong(n) ? 'lib' : `src/d${n}`}/f${n}-0.ts`;
  // The order flips after every ten, so that the wrong paths fall on patches and reads alike.
  return (n + Math.floor(n / 10)) % 2 === 0
    ? { call: 'apply_patch', args: { patch: `*** Begin Patch\n*** Update File: ${path}\n old\n+new\n*** End Patch` } }
    : { call: 'shell_command', args: { command: `cat ${path}` } };
});

/** What the pipeline does before a call. A conversation that is new has no index yet. */
function gate(n: number, conversationId: string): void {
  const { call, args } = calls[n]!;
  const task = { workspaceRoot, conversationId };
  // A call that passes costs the check alone, and one with a wrong path costs the repair as well.
  // Both results are dropped, since only the time and the memory matter here.
  if (!validateArgs(call, args, task).applicable) repairToolCall(call, args, task);
}

async function gateTimes(): Promise<void> {
  const times: number[] = [];
  for (let n = 0; n < CALLS; n++) {
    const start = performance.now();
    // A new id for each call, so the figure includes what a conversation's first call has to set
    // up.
    gate(n, `task ${n}`);
    times.push(performance.now() - start);
    // Yields between calls, so that work left for later runs outside the timed part.
    await nextTask();
  }
  const beside = `aim: under 20; with a wrong path ${round(median(times.filter((_, n) => isWrong(n))))} ms`;
  figure('the gate among 200,000 files, median', median(times), 'ms', beside);
}

async function memoryOfConversations(): Promise<void> {
  setFlagsFromString('--expose-gc');
  const heapMb = () => {
    // Collected before each reading, so the growth consists of objects that are still referenced.
    runInNewContext('gc')();
    return process.memoryUsage().heapUsed / 1e6;
  };
  const before = heapMb();
  for (let n = 0; n < 500; n++) {
    // The same wrong path each time, so that both check and repair run. Only the conversation
    // changes, and what is kept for each one adds up.
    gate(9, `conversation ${n}`);
    await nextTask();
  }
  figure('growth of the heap after 500 conversations on one workspace', heapMb() - before, 'MB', 'aim: under 50');
}

async function pauseInTurns(): Promise<void> {
  const provider = await startScriptedProvider();
  const program = await startView({ cwd: workspaceRoot });
  try {
    await program.call(settings.set, provider.settings);
    for (const tool of ['shell_command', 'apply_patch']) await program.call(permissions.setGlobalPolicy, tool, 'allow');
    const pauseMs = await longestPauseMs(program, async () => {
      // Makes 25 turns of 40 calls, each in a new conversation, so the wrong paths of one turn do
      // not add to the next.
      for (let done = 0; done < CALLS; done += CALLS_PER_TURN) {
        const { id: conversationId } = await program.call(conversation.create, provider.model);
        provider.script(...calls.slice(done, done + CALLS_PER_TURN), 'Done');
        await program.call(chat.send, { conversationId, model: provider.model, content: 'Go' });
        provider.requests.length = provider.chats.length = 0;
      }
    });
    // The limit equals the number of calls, so one verdict for each call would still fit.
    const refused = await program.inBackEnd(
      ({ eventLog }) => eventLog.listEvents({ type: 'world_model.verdict', limit: 1000 }).length,
    );
    figure('1,000 patches and reads in turns, longest pause', pauseMs, 'ms', `aim: under 300; ${refused} refused`);
  } finally {
    await program.stop();
    await provider.close();
  }
}

// Memory comes first, before the thousand conversations of gateTimes can raise its baseline. The
// turns come last because their patches change the files.
await memoryOfConversations();
await gateTimes();
await pauseInTurns();
