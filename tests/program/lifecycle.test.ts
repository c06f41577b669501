/*
 * Starts and quits the program on a prepared user data folder, and checks what it sweeps, saves
 * and leaves behind. The tests write to the same database directly, before the start or after the
 * exit, and read the program's output to learn how far it has come. Signals must follow the work
 * they are meant to interrupt, so each test waits for a printed line, a received event or a living
 * process before it goes on.
 */
import { existsSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chat, conversation, hooks, shellBg, terminal, tools } from '#bridge';
import { createConversation, getMessages } from '#services/conversations';
import { closeDb, getDb } from '#services/db';
import { registerHooksHandlers } from '#services/tools';
import { isAlive, put, recordedPids, separateFolders } from '#tests/commands';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { launchBackEnd, launchProgram } from '#tests/running';

const desktop = useDatabase();
const provider = useProvider();

const daysAgo = (days: number) => Date.now() - days * 86_400_000;
const column = (sql: string) => getDb().prepare(sql).pluck().all();
/**
 * SQLite removes this file when the last connection closes in order, so its absence shows that the
 * database was closed and not just dropped.
 */
const hasWal = () => existsSync(join(desktop.userData, 'oskavel.db-wal'));

test('even when no page comes, the start hooks run and what has aged is swept', async () => {
  const aged = daysAgo(91);
  getDb().exec(`
    INSERT INTO events (id, type, created_at, actor_kind, payload_json)
      VALUES ('a', 'chat.error', ${aged}, 'system', '{}'), ('b', 'chat.error', ${aged}, 'system', '{}');
    INSERT INTO tool_calls (id, tool_id, name, args_json, status, started_at) VALUES ('c', 't', 't', '{}', 'done', ${aged})`);
  const spilled = (name: string) => put(join(desktop.userData, 'tool-results', name), 'x'.repeat(2048));
  spilled('new.txt');
  // The second time is the one of modification. Setting it 8 days back makes this file old, while
  // new.txt keeps the present.
  utimesSync(spilled('old.txt'), new Date(), new Date(daysAgo(8)));
  // The handlers must be registered first, since the next line calls one of them in this process.
  registerHooksHandlers();
  await desktop.call(hooks.create, { event: 'sessionStart', label: 'greet', command: 'log("hello")' });

  const { printed, output } = await launchBackEnd({ userData: desktop.userData });
  await printed(/\[hook sessionStart:greet\] hello/g);
  await printed(/KiB remaining/g);
  expect(output()).toContain('[retention] pruned 3 aged audit rows (events: 2, tool_calls: 1)\n');
  // The file that stays has 2048 bytes, which are the 2 KiB remaining.
  expect(output()).toContain('[spill-gc] swept tool-results: 1 aged out, 0 trimmed for size, 2 KiB remaining\n');
});

test('a quit in the midst of work keeps what was said, and leaves no process and no write-ahead log', async () => {
  const [streaming, asking] = [createConversation(provider.model).id, createConversation(provider.model).id];
  // The test's own connection would otherwise stay open beside the program's and keep the
  // write-ahead log from being removed at the quit.
  closeDb();
  const { env, workspace } = separateFolders();
  const pids = () => recordedPids(join(workspace, 'pids'));
  const options = { userData: desktop.userData, cwd: workspace, env };
  const program = await launchProgram(options);
  const send = (conversationId: string, content: string) =>
    void program.ask(chat.send, { conversationId, model: provider.model, content }).catch(() => {});

  provider.when('Tell me', ['Half an answer', { stall: true }]);
  provider.when('Run it', { call: 'shell_command', args: { command: 'touch ran' } });
  send(streaming, 'Tell me');
  send(asking, 'Run it');
  // Records the process in the background and the shell itself, then waits so that the shell lives
  // on. Started once in the background and once in the terminal, this gives the four processes
  // expected below.
  const server = 'tail -f /dev/null & echo $! >> pids; echo $$ >> pids; wait';
  await program.call(shellBg.spawn, { command: server });
  await program.call(terminal.spawn, { id: 'shell' });
  await program.call(terminal.write, { id: 'shell', data: `${server}\r` });
  await expect.poll(() => pids().filter(isAlive)).toHaveLength(4);
  // By now one turn has streamed a part of its answer and the other waits for approval, so the
  // quit meets both states.
  await expect.poll(() => program.received(chat.onChunk)).toHaveLength(1);
  await expect.poll(() => program.received(tools.onApprovalRequired)).toHaveLength(1);

  expect(await program.stop()).toBe(0);
  expect(program.output()).not.toMatch(/exceeded|shutdown failed|unhandled|uncaught/);
  await expect.poll(() => pids().filter(isAlive)).toEqual([]);
  // The log must be looked for before the next line, which opens the database again from the test.
  // The missing file "ran" shows that the quit did not let the unapproved command through.
  expect([hasWal(), existsSync(join(workspace, 'ran'))]).toEqual([false, false]);
  expect(column('SELECT status FROM conversation_turns')).toEqual(['cancelled', 'cancelled']);
  expect(getMessages(streaming).at(-1)?.content).toContain('Half an answer');
  // One request for each turn. The quit must not send the model the result of a cancelled call.
  expect(provider.chats).toHaveLength(2);
});

const launchWithStubbornTurn = async () => {
  const backEnd = await launchBackEnd({ userData: desktop.userData, entry: 'tests/program/entries/stubborn-turn.ts' });
  await backEnd.printed(/The turn runs/g);
  // Not awaited, because the turn holds up the exit. The caller gets the program while it is still
  // draining, and a further stop is then the second signal.
  void backEnd.stop();
  await backEnd.printed(/The turn goes on/g);
  return backEnd;
};

test('a turn that ignores its abort is waited for, through a second signal, and then cut off', async () => {
  const { stop, output } = await launchWithStubbornTurn();
  // A second signal must not cut the wait short. The drain runs to its limit of 3000 ms, which the
  // output below confirms, and the exit still counts as orderly.
  expect(await stop()).toBe(0);
  expect(output()).toContain(
    '[main] Shutdown drain exceeded 3000 ms; unfinished operations will be interrupted by exit',
  );
  expect(hasWal()).toBe(false);
});

test('a launch during the quit takes over', async () => {
  const quitting = await launchWithStubbornTurn();
  // Starts while the first program still holds the folder, so the launch can succeed only by
  // waiting for it or taking its place.
  const next = await launchProgram({ userData: desktop.userData });
  expect(await quitting.exited).toBe(0);
  expect(await next.call(conversation.list)).toHaveLength(1);
  // The turn was cut off by the exit without reaching an end of its own, so it is the next start
  // that closes it as recovered.
  await expect.poll(() => column('SELECT status FROM conversation_turns')).toEqual(['recovered']);
});
