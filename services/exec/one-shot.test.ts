/*
 * Runs real shell commands through `executeShellCommand` and through the tool's handler, then
 * checks the result, the conversation's folder and the processes left behind. The first group is
 * repeated for each entry of `HOSTS`, which supplies the PATH and the sandbox tier to expect.
 * Commands append their process ids to `pids` in the test's own `root`, so a test can wait until a
 * process has started and later until it is gone.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { HOSTS, isAlive, recordedPids } from '#tests/commands';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { destroyAllBackgroundShells } from './background/shells';
import { executeShellCommand } from './one-shot';
import { shellCommandTool } from './shell-command-tool';
import type { ShellCommandArgs } from './shell-result';

useDatabase();
/**
 * The helpers below read this at each call, so a test that assigns a new folder moves its later
 * commands there.
 */
let root: string;

beforeEach(() => {
  root = tempFolder();
  vi.stubEnv('SHELL', '/bin/bash');
  // Vitest runs a function returned by `beforeEach` after the test, so processes of a failed test
  // do not live on into the next.
  return destroyAllBackgroundShells;
});

const run = (command: string, more?: Partial<ShellCommandArgs>, conversationId?: string) =>
  executeShellCommand({ command, ...more }, root, conversationId);
const callTool = (args: Partial<ShellCommandArgs>, signal?: AbortSignal) =>
  shellCommandTool.handler(args, { workspacePath: root, signal });
const pids = () => recordedPids(join(root, 'pids'));

describe.each(HOSTS)('$host', ({ path, tier }) => {
  beforeEach(() => void vi.stubEnv('PATH', path()));

  test('a command gets its variables and no input, and reports both streams', async () => {
    // With an open input `cat` would wait forever; here it ends at once and adds nothing to the
    // output.
    expect(await run('cat; printf "$WORD"; printf no >&2; exit 3', { env: { WORD: 'hi' } })).toMatchObject({
      cwd: root,
      exitCode: 3,
      signal: null,
      stdout: 'hi',
      stderr: 'no',
      timedOut: false,
      sandboxTier: tier,
    });
  });

  test('a conversation follows a successful cd, and falls back to the root when it cannot', async () => {
    const sub = join(root, 'sub');
    const pwd = async (more?: Partial<ShellCommandArgs>) => (await run('pwd', more, 'task')).stdout.trim();
    mkdirSync(join(sub, 'deeper'), { recursive: true });
    await run('cd sub && pwd', {}, 'task');
    // The first fails after its `cd`, and the others try to leave the root: from `sub`, `../..` is
    // the folder above it. None may move the conversation.
    for (const command of ['cd deeper && false', 'cd ../..', 'cd ~']) await run(command, {}, 'task');
    // An empty `cwd` counts as given, so it leads to the root and not to the remembered `sub`.
    expect([await pwd(), await pwd({ cwd: '' }), (await run('pwd')).cwd]).toEqual([sub, root, root]);

    rmSync(sub, { recursive: true });
    expect(await pwd()).toBe(root);

    mkdirSync(sub);
    await run('cd sub', {}, 'task');
    // The conversation still remembers a folder of the old root, which lies outside this one.
    root = tempFolder();
    expect(await pwd()).toBe(root);
  });

  test('Stop ends the whole group, also what ignores SIGTERM after the shell has gone', async () => {
    const stop = new AbortController();
    // The loop records `$BASHPID` because `$$` in a subshell is still the id of the outer shell.
    // The outer shell answers SIGTERM with exit code 0, which must not pass for success.
    const command = `(trap '' TERM; echo $BASHPID >> pids; while :; do sleep 1; done) & trap 'exit 0' TERM; echo $$ >> pids; wait`;
    const answer = callTool({ command }, stop.signal);
    // Each process writes its id after setting its trap, so two ids mean that both traps are in
    // place.
    await expect.poll(pids).toHaveLength(2);
    stop.abort();
    expect(await answer).toEqual({ status: 'error', result: expect.stringContaining('the command was stopped') });
    await expect.poll(() => pids().filter(isAlive)).toEqual([]);
  });

  test('the time limit ends a command that ignores SIGTERM', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const result = run(`trap '' TERM; echo $$ >> pids; while :; do sleep 1; done`, { timeout_ms: 900_000 });
    await expect.poll(pids).toHaveLength(1);
    // The requested 900,000 ms are cut to 600,000, so 601,000 are enough to reach the limit.
    vi.advanceTimersByTime(601_000);
    vi.useRealTimers();
    expect(await result).toMatchObject({ timedOut: true, exitCode: null });
    await expect.poll(() => pids().filter(isAlive)).toEqual([]);
  });

  test('no output is lost when many commands end together', async () => {
    // A length below 25,000 would mean that a result was given before its pipe was read to the
    // end.
    const results = await Promise.all(Array.from({ length: 48 }, () => run('yes a | head -c 25000')));
    expect(results.map(({ stdout }) => stdout.length)).toEqual(results.map(() => 25_000));
  });

  test('a server left behind does not hold up the result, may go on printing, and ends at quit', async () => {
    const result = await run('(while :; do echo tick; echo $BASHPID >> pids; sleep 0.05; done) & echo started');
    expect(result).toMatchObject({ exitCode: 0, timedOut: false, stdout: expect.stringContaining('started') });
    const ticks = pids().length;
    // The loop holds the output pipe of the finished command. If that were closed, `echo tick`
    // could end the loop with SIGPIPE and the count would stop growing.
    await expect.poll(() => pids().length).toBeGreaterThan(ticks + 2);
    destroyAllBackgroundShells();
    await expect.poll(() => pids().filter(isAlive)).toEqual([]);
  });

  test('a crash is an error for the model', async () => {
    // 139 is 128 + 11, the number of SIGSEGV, as a wrapping process reports it. A shell started
    // directly ends by the signal and has no exit code.
    const result = expect.stringMatching(/^Exit: (139|\(none\) \(signal SIGSEGV\))/);
    expect(await callTool({ command: 'ulimit -c 0; kill -SEGV $$' })).toEqual({ status: 'error', result });
  });
});

test('characters survive the reads that split them, and the cap leaves no half of one', async () => {
  // The sign is the three bytes e2 82 ac, and the pause makes the first two arrive alone.
  const split = await run(String.raw`printf '\xe2\x82'; sleep 0.1; printf '\xac'`);
  expect(split.stdout).toBe('€');
  const cut = await run(`printf a; for i in {1..15000}; do printf 😀; done`);
  // One unit for `a` and two for each of 15,000 emoji make 30,001. The cut after 30,000 would
  // halve the last emoji, so one replacement character stands there.
  expect(cut).toMatchObject({ stdout: `a${'😀'.repeat(14_999)}\uFFFD`, stdoutTruncated: true, stderrTruncated: false });
});

test.each([
  [{ command: ' ' }, /command is required and must be a non-empty string$/],
  [{ command: 'sleep 45' }, /Long solo sleep \(45s\) rejected — use a polling loop/],
  [{ command: 'ls', cwd: '../x' }, /cwd "\.\.\/x" is outside the workspace root "\/.*"$/],
  [{ command: 'ls', cwd: 'missing' }, /"\/.*\/missing" is not a directory$/],
  [{ command: 'ls\0' }, /null bytes/],
])('%j is answered with one line', async (args, reason) => {
  const answer = await callTool(args);
  // The dot matches no line break, so a second line would fail the pattern.
  expect(answer).toEqual({ status: 'error', result: expect.stringMatching(/^Shell error: .*$/) });
  expect(answer).toMatchObject({ result: expect.stringMatching(reason) });
});

test('a turn that is stopped already starts nothing', async () => {
  expect(await callTool({ command: 'echo $$ > pids' }, AbortSignal.abort())).toMatchObject({ status: 'error' });
  expect(pids()).toEqual([]);
});

test('a bypass skips the sandbox and the sleep screen, and says so', async () => {
  // The limit of -1 is raised to 0, so the sleep is ended at once. That it timed out shows it was
  // started and not rejected.
  expect(await run('sleep 45', { dangerously_disable_sandbox: true, timeout_ms: -1 })).toMatchObject({
    timedOut: true,
    sandboxTier: 'bypassed',
    sandboxNote: 'sandbox bypass approved by user (dangerously_disable_sandbox)',
  });
});
