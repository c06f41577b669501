/*
 * Runs real shell commands in the background and checks what the requests, the pushed events and
 * the model's tools tell about them and their monitors. Each test gets its own temporary folder as
 * the active workspace, and commands and tests meet through files in it: `go` releases a waiting
 * command, and `pids` collects process ids. As processes end in their own time, the tests poll for
 * the exit event or the final state before they compare.
 */
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type BackgroundShellArgs, type Fields, monitor, shellBg, unexposed } from '#bridge';
import type { NativeTool } from '#services/base';
import { setActiveWorkspace } from '#services/settings';
import { HOSTS, isAlive, put, recordedPids } from '#tests/commands';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { registerMonitorHandlers } from './handlers';
import { lineSplitter } from './lines';
import { destroyAllMonitors } from './monitors';
import { destroyAllBackgroundShells } from './shells';
import { shellListTool, shellMonitorTool, shellOutputTool, shellStopTool } from './tools';

const desktop = useDatabase();
let root: string;

beforeEach(() => {
  root = tempFolder();
  vi.stubEnv('SHELL', '/bin/bash');
  setActiveWorkspace(root);
  registerMonitorHandlers();
  // Vitest runs a function returned from beforeEach after the test, so shells and monitors that a
  // failed test left behind are ended too.
  return () => {
    destroyAllBackgroundShells();
    destroyAllMonitors();
  };
});

const spawn = (command: string, more?: Partial<BackgroundShellArgs>) =>
  desktop.call(shellBg.spawn, { command, ...more });
const use = async (tool: NativeTool, args: Fields = {}) => String(await tool.handler(args, {}));
/**
 * Undefined until the exit has been pushed, which is what the polls wait for.
 */
const exitOf = (id: string) => desktop.received(shellBg.onExit).find(({ processId }) => processId === id);
const pids = () => recordedPids(join(root, 'pids'));

/** Runs a command to its end with a monitor that is there before its first line. */
async function watch(command: string, untilPattern?: string, more?: Partial<BackgroundShellArgs>) {
  // The command is held back until `go` exists. Without that, a quick command could print lines
  // before the monitor starts, and the counts below would vary from run to run.
  const { id: processId } = await spawn(`until [ -e go ]; do sleep 0.02; done; ${command}`, more);
  const { id: streamId } = await desktop.call(monitor.start, { processId, untilPattern });
  put(join(root, 'go'), '');
  await expect.poll(() => exitOf(processId)).toBeDefined();
  return { processId, streamId, ...(await desktop.call(monitor.read, streamId)) };
}

describe.each(HOSTS)('$host', ({ path }) => {
  // The commands are found through the PATH of the host, so the same tests run once for each entry
  // of `HOSTS`.
  beforeEach(() => void vi.stubEnv('PATH', path()));

  test('a pattern in an unfinished last line matches before the exit is told', async () => {
    // printf ends without a newline, so its text becomes a line only when the output closes. The
    // 15 in `bytesWritten` is 3 for "one" and 12 for "BUILD FAILED"; line ends are not counted.
    const { processId, handle } = await watch('echo one; printf "BUILD FAILED"; exit 2', 'ERROR|FAIL');
    expect(handle).toMatchObject({ status: 'matched', matchedLine: 'BUILD FAILED', lineCount: 2, bytesWritten: 15 });
    const channels = desktop.pushed.filter(({ payload }) => (payload as Fields)?.processId === processId);
    // The order matters: a line reaches the window before the monitor reports it, the match
    // follows its own line, and the exit comes last.
    expect(channels.map(({ channel }) => channel).join(' ')).toBe(
      'shell:bg:line monitor:line shell:bg:line monitor:line monitor:matched shell:bg:exit',
    );
    // Exit code 2 makes the shell "failed", while its monitor stays "matched".
    expect(await desktop.call(shellBg.get, processId)).toMatchObject({ status: 'failed', exitCode: 2, cwd: root });
  });

  test.each(['shell_stop', 'destroy'])('%s ends the server and not only its shell', async (way) => {
    // The loop runs as a child of the shell and `wait` keeps the shell alive. Ending the shell
    // alone would leave the loop running, which the check of the recorded pid would show.
    const { id: processId } = await spawn('(while :; do sleep 1; done) & echo $! >> pids; wait');
    // Stopping earlier could hit the shell before the loop has started and left its pid.
    await expect.poll(pids).toHaveLength(1);
    if (way === 'destroy') await desktop.call(shellBg.destroy, processId);
    else
      expect(await use(shellStopTool, { processId })).toBe(
        JSON.stringify({ stopped: true, processId, signal: 'SIGTERM' }),
      );

    await expect.poll(() => exitOf(processId)?.signal).toBe(way === 'destroy' ? 'SIGKILL' : 'SIGTERM');
    await expect.poll(() => pids().filter(isAlive)).toEqual([]);
    // A destroyed shell leaves the list, whereas a stopped one stays there as "exited".
    expect(await desktop.call(shellBg.list)).toMatchObject(way === 'destroy' ? [] : [{ status: 'exited' }]);
  });
});

// A line end split between two reads still counts as one, a lone carriage return stays in its
// line, and an empty line is kept. The last case holds 160,001 units without a line end, of which
// the last 100,000 remain. That cut falls inside an emoji, so U+FFFD stands for the half that is
// left, followed by 49,999 whole emoji and the "!".
test.each([
  [
    ['a\r', '\nb\rc\n', '\n'],
    ['a', 'b\rc', ''],
  ],
  [
    ['a', 'b\nc'],
    ['ab', 'c'],
  ],
  [['😀'.repeat(40_000), '😀'.repeat(40_000), '!'], [`\uFFFD${'😀'.repeat(49_999)}!`]],
])('lines are found however the reads split them (%#)', (chunks, expected) => {
  const lines: string[] = [];
  const splitter = lineSplitter((found) => lines.push(...found));
  for (const chunk of chunks) splitter.push(chunk);
  // Hands over a last line that has no line end, such as "c" in the second case.
  splitter.flush();
  expect(lines).toEqual(expected);
});

test('a monitor keeps the last 2000 lines, and the shell the first 30000 characters', async () => {
  // Each number is padded to 20 digits, so with the line end 2500 lines make 2500 × 21 = 52,500
  // bytes. The monitor drops the first 500 lines and its oldest is number 501.
  const { processId, streamId, handle, lines, cursor } = await watch('seq -f %020g 2500');
  expect([handle.status, handle.lineCount, lines.length, lines[0]?.seq, cursor]).toEqual([
    'exited',
    2500,
    2000,
    501,
    2500,
  ]);
  expect(desktop.received(monitor.onExit)).toMatchObject([{ streamId, processId, exitCode: 0, signal: null }]);
  // The cursor is the number of the last line seen, so asking from 2500 gives nothing and leaves
  // it where it was.
  expect(await desktop.call(monitor.read, streamId, 2500)).toMatchObject({ lines: [], cursor: 2500 });
  expect(await use(shellOutputTool, { processId, since: 2500 })).toMatch(
    /status exited · cursor 2500\n--- new lines \(since=2500\) ---\n\(no new lines\)$/,
  );
  expect(await use(shellOutputTool, { processId })).toMatch(
    /Status: exited \(exit 0\)\n.*\nBytes captured: 52500\n--- stdout ---\n[\d\n]{30000}\n\[stdout truncated at 30000 chars\]\n--- stderr ---\n\(empty\)$/,
  );
});

test('of a flood the window hears only a part, while a monitor misses no line', async () => {
  const { handle } = await watch('yes | head -n 500000; echo ready; echo late', 'ready');
  // 500,000 lines of "y" and "ready" make 500,001. "late" is not counted, because a monitor takes
  // no more lines once it has matched.
  expect(handle).toMatchObject({ status: 'matched', matchedLine: 'ready', lineCount: 500_001 });
  expect(desktop.received(monitor.onMatched)).toHaveLength(1);
  expect(desktop.received(shellBg.onLine).length).toBeLessThan(250_000);
  expect(desktop.received(monitor.onLine).length).toBeLessThan(250_000);
});

test('without line events a monitor sees only the exit', async () => {
  // The command does print a line "a", but with `emitLines` off no line reaches the monitor, so
  // the pattern never gets to match.
  const { handle } = await watch('printf "a\\nb"', 'a', { emitLines: false });
  expect(handle).toMatchObject({ status: 'exited', lineCount: 0 });
});

test('a pattern that runs too long is dropped, once, and the monitor goes on', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Each of the two lines of 90,000 digits makes the nested `.*` groups backtrack at length. The
  // pattern is given up there, so "error fatal", which it would match, only counts as the third
  // line.
  const { handle } = await watch('printf "%090000d\\n" 1 2; echo error fatal', '(.*)(.*)error(.*)fatal');
  expect(handle).toMatchObject({ status: 'exited', lineCount: 3, untilPattern: null });
  expect(warn).toHaveBeenCalledOnce();
});

test('a refused start is a failed shell, and a start that cannot run becomes one', async () => {
  // The refusal does not reject the call: the answer is a shell record that never had a process,
  // with the reason in `stderr`.
  const refused = await spawn('ls', { cwd: '..' });
  const stderr = `cwd ".." is outside the workspace root "${root}"`;
  expect(refused).toMatchObject({ status: 'failed', pid: null, exitCode: null, cwd: '..', stderr });
  expect(JSON.parse(await use(shellStopTool, { processId: refused.id }))).toMatchObject({
    stopped: false,
    error: 'shell is already failed; nothing to stop',
  });

  vi.stubEnv('SHELL', '/no/shell');
  // Node reports a program that cannot be started only after spawn has returned, so the record
  // first says "running" without a pid and turns to "failed" later.
  const { id, status, pid } = await spawn('ls', { dangerously_disable_sandbox: true });
  expect([status, pid]).toEqual(['running', null]);
  await expect
    .poll(() => desktop.call(shellBg.get, id))
    .toMatchObject({ status: 'failed', stderr: '\nspawn /no/shell ENOENT' });
  expect(await desktop.call(shellBg.kill, id)).toEqual({ killed: false });
});

test('a monitor started by the model is listed, stops once, and outlives its shell', async () => {
  expect(await use(shellListTool)).toBe('shell_list: no background shells or monitors active.');
  const { id: processId } = await spawn('');
  expect(await use(shellMonitorTool, { processId })).toMatch(
    /^Monitor: .+\nProcess: .+\nStatus: active\nUntil: \(none\)\nLines buffered: 0\nBytes captured: 0\nMatched line: \(none\)\nStarted: .+Z\nFinished: \(still active\)$/,
  );
  // The tool answers in text for the model, so the id is taken from the list, where this monitor
  // is the only one.
  const { id } = (await desktop.call(monitor.list))[0]!;
  await desktop.call(shellBg.destroy, processId);
  // Stopping twice and stopping an unknown id are both answered with null, yet only the first stop
  // pushes an event.
  for (const streamId of [id, id, 'unknown']) expect(await desktop.call(monitor.stop, streamId)).toBeNull();

  expect(desktop.received(unexposed.onMonitorStopped)).toEqual([{ streamId: id, processId }]);
  expect(JSON.parse(await use(shellListTool))).toEqual({
    shells: [],
    monitors: [{ id, processId, status: 'stopped', lineCount: 0, untilPattern: null }],
  });
  // Stopping keeps the monitor and its lines; only destroying it makes the id unknown.
  await desktop.call(monitor.destroy, id);
  await expect(desktop.call(monitor.read, id)).rejects.toThrow(`monitor:read — unknown streamId ${id}`);
});

test('mistakes are answered in words', async () => {
  // A real shell is needed for the first case, so that the pattern "(" is the only mistake in it.
  const { id: processId } = await spawn('');
  // Tools return their errors as text, and shell_stop as JSON, so that the model can read them;
  // the last two are requests, which answer with `success: false`.
  expect([
    await use(shellMonitorTool, { processId, untilPattern: '(' }),
    await use(shellMonitorTool, { processId: ' ' }),
    await use(shellOutputTool, { processId: 'x' }),
    await use(shellStopTool),
    await desktop.ask(shellBg.get, 'x'),
    await desktop.ask(monitor.start),
  ]).toEqual([
    'shell_monitor: monitor:start — invalid untilPattern regex: (',
    'shell_monitor: "processId" is required and must be a non-empty string.',
    'shell_output: no background shell with processId "x". Call shell_list to see active ids.',
    String.raw`{"stopped":false,"processId":null,"error":"\"processId\" is required and must be a non-empty string"}`,
    { success: false, error: 'unknown processId' },
    { success: false, error: 'monitor:start — processId is required' },
  ]);
});
