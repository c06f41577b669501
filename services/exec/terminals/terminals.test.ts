/*
 * Runs real shells on pseudo-terminals and checks what the terminal calls, the pushed events and
 * the kept buffers show of them. Output and exits arrive later than the call that causes them, so
 * they are awaited by polling. Every test gets a fresh home folder that is also the active
 * workspace; jobs record their process ids in `pids` there, which shows who is still alive. SHELL
 * decides what a terminal runs, so it must be set before the spawn.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type TerminalSpawnArgs, terminal } from '#bridge';
import { createConversation } from '#services/conversations';
import { setActiveWorkspace } from '#services/settings';
import { isAlive, put, recordedPids } from '#tests/commands';
import { useDatabase } from '#tests/database';
import { addTask } from '#tests/persistence';
import { tempFolder } from '#tests/temp';
import { killAllProcessGroups } from '../launch/process-group';
import { executeShellCommand } from '../one-shot';
import { registerTerminalHandlers } from './handlers';
import { readThreadTerminalTool } from './read-tool';
import { ptyGetBuffer, ptyKillAll, ptyListSessions, ptySnapshot, ptySpawn } from './sessions';
import { shellForKind } from './shell-for-kind';

const desktop = useDatabase();
const id = 'one';
let home: string;

beforeEach(() => {
  home = tempFolder();
  // Without this file zsh opens with a questionnaire.
  put(join(home, '.zshrc'), '');
  vi.stubEnv('HOME', home);
  vi.stubEnv('SHELL', '/bin/bash');
  setActiveWorkspace(home);
  registerTerminalHandlers();
});
// Uses SIGKILL, which also ends the scripts here that ignore a hang-up.
afterEach(ptyKillAll);

const spawn = (args: Partial<TerminalSpawnArgs> = {}) => desktop.call(terminal.spawn, { id, ...args });
const type = (data: string) => desktop.call(terminal.write, { id, data });
/**
 * Looks at the whole kept buffer, so text that came before the call counts too.
 */
const shows = (text: string, session = id) => expect.poll(() => ptyGetBuffer(session)).toContain(text);
const exits = () => desktop.received(terminal.onExit);
const livingJobs = () => recordedPids(join(home, 'pids')).filter(isAlive);
/** Terminals started from now on run this script in place of a shell. */
const useScript = (script: string) => vi.stubEnv('SHELL', put(join(tempFolder(), 'shell'), `#!/bin/sh\n${script}`));
/**
 * Ignored signals stay ignored across `exec`, and the process id stays the same, so the recorded
 * id is that of a `sleep` which neither SIGHUP nor SIGTERM ends.
 */
const STUBBORN_JOB = `sh -c 'trap "" HUP TERM; echo $$ >> pids; exec sleep 600'`;

describe.each(['bash', 'zsh'])('%s', (shell) => {
  beforeEach(async () => {
    // Runs after the outer `beforeEach` and so replaces its SHELL. A bare name also takes the way
    // through the PATH search.
    vi.stubEnv('SHELL', shell);
    await spawn();
  });

  test('has a size, survives Ctrl+C, runs a pager and reports its exit', async () => {
    // The echo of the typed line holds the variables unexpanded, so only the command's real output
    // can match. `stty size` gives rows before columns.
    await type('echo $TERM $FORCE_COLOR $(stty size)\r');
    await shows('xterm-256color 1 24 80');
    expect(await desktop.call(terminal.resize, { id, cols: 100, rows: 30 })).toBe(true);
    await type('stty size\r');
    await shows('30 100');

    await type(`sh -c 'echo $$ >> pids; exec sleep 600'\r`);
    await expect.poll(livingJobs).toHaveLength(1);
    // The terminal turns this byte into SIGINT for the foreground job, and the shell must live on
    // to take the next command.
    await type('\x03');
    await expect.poll(livingJobs).toEqual([]);

    // `exit 3` stands on the same line, so it runs only once the pager has been quit.
    await type(`seq -f 'row %g.' 500 > rows; LESS= less rows; exit 3\r`);
    // Of 30 rows the pager keeps the last for its prompt, so rows 1 to 29 show. The dot keeps `row
    // 30.` from matching `row 300.`.
    await shows('row 29.');
    expect(ptyGetBuffer(id)).not.toContain('row 30.');
    await type('G');
    await shows('row 500.');
    await type('q');
    await expect.poll(exits).toEqual([{ id, code: 3, signal: null }]);

    const chunks = desktop.received(terminal.onData);
    // Numbers run 1, 2, 3 without a gap. The exit note counts as a chunk too, because `finish`
    // sends it through `output`.
    expect(chunks.map(({ sequence }) => sequence)).toEqual(chunks.map((_, index) => index + 1));
    expect(chunks.at(-1)?.chunk).toBe('\r\n[shell exited (code 3)]\r\n');
    // The strict comparison also shows that `lastActivity` stays out of a snapshot.
    expect(await desktop.call(terminal.snapshot, { id })).toEqual({
      ...{ id, cwd: home, conversationId: null, shellKind: null, pid: expect.any(Number), running: false },
      buffer: chunks.map(({ chunk }) => chunk).join(''),
      sequence: chunks.length,
    });
  });

  test.each([
    ['a kill', () => desktop.call(terminal.kill, { id })],
    ['quitting', ptyKillAll],
  ])('%s ends a shell and jobs that ignore the hang-up', async (_, end) => {
    // Three processes ignore the hang-up: the shell itself, a background job and the foreground
    // job.
    await type(`trap '' HUP; echo $$ >> pids; ${STUBBORN_JOB} & ${STUBBORN_JOB}\r`);
    await expect.poll(livingJobs).toHaveLength(3);
    await end();
    // `running` turned false at once, so both calls are refused even while the processes are still
    // dying.
    expect(await desktop.ask(terminal.write, { id, data: 'x' })).toEqual({ success: false, data: false, error: '' });
    expect(await desktop.ask(terminal.kill, { id })).toEqual({ success: false, data: false, error: '' });
    await expect.poll(livingJobs).toEqual([]);
    // A kill starts with SIGHUP and quitting with SIGKILL, but the ending is the same, since this
    // shell ignores the first. A signal leaves no exit code, so the note below has none.
    await expect.poll(exits).toEqual([{ id, code: null, signal: 'SIGKILL' }]);
    expect(ptyGetBuffer(id)).toMatch(/\r\n\[shell exited\]\r\n$/);
  });
});

test('a job left by a shell that exited runs on until quitting', async () => {
  await spawn();
  // The job sets its traps before it writes its id. Waiting for `pids` therefore keeps the shell
  // from leaving before the job is ready.
  await type(`${STUBBORN_JOB} & until [ -s pids ]; do sleep 0.02; done; exit\r`);
  await expect.poll(exits).toHaveLength(1);
  expect(livingJobs()).toHaveLength(1);
  // `ptyKillAll` could not reach this job: the finished session no longer has a `shell` to end.
  killAllProcessGroups();
  await expect.poll(livingJobs).toEqual([]);
});

test('no last output is lost or garbled, and 20 finished sessions are kept', async () => {
  await spawn({ id: 'running' });
  // A line takes 2 + 4 + 2 bytes on the terminal, as `\n` becomes `\r\n`. Each shell thus writes
  // 24,000 bytes and exits at once, which puts the last reads and the decoder to the test.
  useScript(`yes 'é😀' | head -n 3000`);
  const ids = Array.from({ length: 25 }, (_, index) => `short ${index}`);
  for (const id of ids) ptySpawn(id);
  await expect.poll(exits).toHaveLength(25);

  for (const id of ids) {
    const chunks = desktop.received(terminal.onData).filter((event) => event.id === id);
    const text = chunks.map(({ chunk }) => chunk).join('');
    expect(text).toBe(`${'é😀\r\n'.repeat(3000)}\r\n[shell exited (code 0)]\r\n`);
  }
  // The running session does not count towards the 20. The last shell to exit is the most recently
  // active, so it must be among those kept.
  expect(ids.filter(ptySnapshot)).toHaveLength(20);
  expect(ptySnapshot(exits().at(-1)!.id)).not.toBeNull();
  expect(ptyListSessions()).toEqual(['running']);
});

test('a long paste arrives whole and in order in a program that reads late', async () => {
  // Raw mode lifts the limit on the length of an input line, and without echo the paste does not
  // come back as output. `aé` is 3 bytes, so 100,000 of them and `end` make the 300,003 that
  // `head` waits for.
  useScript('stty raw -echo; echo ready; until [ -e go ]; do sleep 0.02; done; head -c 300003 > pasted');
  await spawn();
  await shows('ready');
  // The system takes only part of this while nobody reads. The rest waits in `unwritten`, and
  // `end` has to queue behind it.
  await type('aé'.repeat(100_000));
  await type('end');
  put(join(home, 'go'), '');
  await expect.poll(exits).toHaveLength(1);
  expect(readFileSync(join(home, 'pasted'), 'utf8')).toBe(`${'aé'.repeat(100_000)}end`);
});

test('a restart shows nothing more of the old shell', async () => {
  // Ignoring the hang-up lets the old shell go on printing after the kill, into the time of its
  // successor.
  useScript(`trap '' HUP; echo $$ >> pids; while :; do echo old; sleep 0.01; done`);
  await spawn();
  await shows('old');
  await expect(spawn()).rejects.toThrow('PTY session one already exists');

  await desktop.call(terminal.kill, { id });
  // The kill frees the id at once, so the new session can start while the old shell still prints.
  const before = desktop.received(terminal.onData).length;
  useScript('printf new; read line');
  await spawn();
  await expect.poll(livingJobs).toEqual([]);
  await shows('new');
  // The old shell's output and exit are dropped because the map now holds another session under
  // its id. The new one counts from 1 again.
  expect(desktop.received(terminal.onData).slice(before)).toEqual([{ id, chunk: 'new', sequence: 1 }]);
  expect(ptySnapshot(id)).toMatchObject({ buffer: 'new', running: true });
  expect(exits()).toEqual([]);
});

test.each([
  ['/no/shell', undefined, 'spawn /no/shell ENOENT'],
  ['/bin/bash', '/no/folder', '"/no/folder" is not a directory'],
])('%s in %s ends with a terminal error', async (shell, cwd, message) => {
  vi.stubEnv('SHELL', shell);
  // The call itself succeeds: a failed start becomes a session that is finished at once and never
  // had a process id.
  await spawn({ cwd });
  const buffer = `\r\n[terminal error: ${message}]\r\n\r\n[shell exited]\r\n`;
  expect(ptySnapshot(id)).toMatchObject({ buffer, pid: null, running: false });
  expect(exits()).toEqual([{ id, code: null, signal: null }]);
});

test("a task's terminal starts in the task's workspace, and bad requests are refused", async () => {
  const folder = tempFolder();
  const task = createConversation('m', { worktreePath: folder });
  // The task's folder wins over the given `cwd`. Outside Windows the kind changes nothing, but it
  // is reported back.
  const spawned = await spawn({ conversationId: task.id, cwd: '/', shellKind: 'wsl' });
  expect(spawned).toEqual({ cwd: folder, shell: '/bin/bash', shellKind: 'wsl' });

  await expect(spawn({ id: '' })).rejects.toThrow('id required');
  await expect(desktop.call(terminal.snapshot, undefined as never)).rejects.toThrow('id required');
  await expect(type(7 as never)).rejects.toThrow('id and data required');
  expect(await desktop.call(terminal.snapshot, { id: 'other' })).toBeNull();
  expect(await desktop.call(terminal.resize, { id: 'other', cols: 80, rows: 24 })).toBe(false);
  // This session is running, so it is the size above 32,767 that is refused.
  expect(await desktop.call(terminal.resize, { id, cols: 65_536, rows: 24 })).toBe(false);
});

test("a model reads the end of its own task's terminals only", async () => {
  const read = (conversationId?: string, terminal_id?: string) =>
    readThreadTerminalTool.handler({ terminal_id }, { conversationId });
  for (const task of ['task', 'other']) addTask(task, 0);
  // Waits without printing, which leaves the buffer empty.
  useScript('read line');
  await spawn({ id: 'quiet', conversationId: 'task' });
  await spawn({ id: 'foreign', conversationId: 'other' });
  useScript(`yes 😀 | head -n 125000 | tr -d '\\n'; printf .; read line`);
  await spawn({ conversationId: 'task' });
  await shows('.');

  expect(ptyGetBuffer(id)).toBe(`\ufffd${'😀'.repeat(99_999)}.`);
  expect(await read('task')).toBe(
    `terminal_id: one · buffered: 200000 bytes (returning last 50000)\n--- output ---\n\ufffd${'😀'.repeat(24_999)}.`,
  );
  expect(await read('task', 'quiet')).toBe('terminal_id: quiet · buffered: 0 bytes\n(empty)');
  expect(await read('task', 'foreign')).toBe(
    'read_thread_terminal: no terminal session with id "foreign". Active sessions: one, quiet',
  );
  // Without a conversation only sessions of no conversation count. There are none, so the given id
  // is not even looked up.
  expect(await read(undefined, id)).toBe('read_thread_terminal: no active terminal sessions.');
});

test("a model's command cannot type into the user's terminal", async () => {
  await spawn();
  // Goes through the descriptors the command's shell has inherited. If one led to a terminal's
  // master side, the text written there would be typed into the user's shell and create `typed`.
  const command = `for fd in /proc/$$/fd/*; do
    [[ $(readlink $fd) = */ptmx ]] && echo ': > typed' >&\${fd##*/}
  done; echo tried`;
  expect(await executeShellCommand({ command }, tempFolder())).toMatchObject({ stdout: 'tried\n' });
  // Typed after the attempt, so anything that had slipped in would run first and the file would
  // exist by the time of the exit.
  await type('exit\r');
  await expect.poll(exits).toHaveLength(1);
  expect(existsSync(join(home, 'typed'))).toBe(false);
});

// Passing the platform lets these run on any system. The plain names are expected where COMSPEC is
// unset and no listed Git Bash exists.
test.each([
  [null, 'powershell.exe', ['-NoLogo']],
  ['cmd', 'cmd.exe', []],
  ['git-bash', 'bash.exe', ['--login', '-i']],
  ['wsl', 'wsl.exe', []],
] as const)('on Windows the kind %s starts %s', (kind, cmd, args) => {
  expect(shellForKind(kind, 'win32')).toEqual({ cmd, args });
});
