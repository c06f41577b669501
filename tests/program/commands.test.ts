/*
 * Runs the program as a child process and checks how it handles tool commands, background shells,
 * monitors and terminals, and that their processes end when they should. The suite is repeated for
 * the entries of HOSTS, whose path and tier set the PATH and the sandbox line to expect. Its tests
 * get a program from start(), write tool calls as JSON lines to its stdin and read the answers
 * back in order, while other calls go over the bridge. Commands append their pids to a file in the
 * workspace, which the tests poll until those processes are gone.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, test } from 'vitest';
import { type Fields, monitor, shellBg, snip, terminal } from '#bridge';
import { BUBBLEWRAP_WORKS, HOSTS, isAlive, makeWorktree, put, recordedPids, separateFolders } from '#tests/commands';
import { REPOSITORY } from '#tests/fakes/desktop';
import { launchProgram } from '#tests/running';

/**
 * The group captures the JSON of one answer. With the m flag ^ matches at any line start, so other
 * output may stand between answers.
 */
const ANSWER = /^Answer (.*)\n/gm;

describe.each(HOSTS)('$host', ({ path, tier }) => {
  /** The program, working in a linked worktree as a spawned task does. */
  async function start() {
    const at = separateFolders();
    makeWorktree(join(at.home, 'project'), at.workspace);
    const env = { ...at.env, PATH: path(), LC_ALL: 'C' };
    const program = await launchProgram({ entry: 'tests/children/shell-command-program.ts', cwd: at.workspace, env });
    // Index of the next unread answer. Answers are matched by order and carry no id here, so calls
    // must be awaited one at a time, and a send() without a read leaves this count behind.
    let calls = 0;
    const send = (args: Fields) => program.stdin.write(`${JSON.stringify(args)}\n`);
    async function callTool(args: Fields) {
      send(args);
      return JSON.parse(await program.printed(ANSWER, calls++));
    }
    return { ...at, program, send, callTool, pids: () => recordedPids(join(at.workspace, 'pids')) };
  }

  test('commands are run, logged, capped, timed out and kept in their directory', async () => {
    const { program, workspace, callTool, pids } = await start();
    const plain = await callTool({ command: 'printf hi' });
    expect(plain.status).toBe('done');
    expect(plain.result.split('\n')).toEqual([
      expect.stringMatching(/^Exit: 0 · Duration: \d+ms$/),
      `cwd: ${workspace}`,
      tier === 'none' ? 'Sandbox: none — linux profile unavailable (bwrap missing?)' : 'Sandbox: linux-bwrap',
      ...['--- stdout ---', 'hi', '--- stderr ---', '(empty)'],
    ]);
    // Must come before further commands: the array has to match in length too, so a second
    // suggestion would fail it.
    const { suggestions } = await program.call(snip.discover);
    expect(suggestions).toMatchObject([{ commandPattern: 'printf', runs: 1, estimatedTokens: 1 }]);

    // The three dots match both "out" and "err", so the split gives header, stdout and stderr, and
    // index 1 is stdout with its own last newline kept.
    const printed = async (command: string) => (await callTool({ command })).result.split(/\n--- std... ---\n/)[1];
    const sub = join(workspace, 'sub');
    mkdirSync(sub);
    // The elements are awaited from left to right, so the bare pwd runs second and shows that the
    // directory outlives the call. Once that directory is removed, the next command falls back to
    // the workspace.
    expect([await printed('cd sub && pwd'), await printed('pwd')]).toEqual([`${sub}\n`, `${sub}\n`]);
    rmSync(sub, { recursive: true });
    expect(await printed('pwd')).toBe(`${workspace}\n`);

    // "a" and its newline are 2 characters, so the cap of 30000 keeps 15,000 of the 20,000 lines.
    expect(await printed('yes a | head -c 40000')).toBe(`${'a\n'.repeat(15_000)}\n[stdout truncated at 30000 chars]`);

    // Both sleeps run in the background while wait holds the shell open past the 500 ms. Ending
    // the shell alone would leave the two recorded pids alive.
    const command = 'sleep 30 & echo $! >> pids; sleep 30 & echo $! >> pids; wait';
    expect(await callTool({ command, timeout_ms: 500 })).toEqual({
      status: 'error',
      result: expect.stringMatching(/^Exit: \(none\) \(signal SIGTERM\) · Duration: \d+ms · TIMED OUT\n/),
    });
    await expect.poll(() => pids().filter(isAlive)).toEqual([]);
  });

  test('a monitor follows a background shell up to its pattern', async () => {
    const { program, workspace, callTool } = await start();
    const command = 'until [ -e go ]; do sleep 0.02; done; for i in 1 2 3 4 5; do echo line $i; done';
    const { id: processId } = await program.call(shellBg.spawn, { command });
    const { id } = await program.call(monitor.start, { processId, untilPattern: 'line 4' });
    put(join(workspace, 'go'), '');
    await expect.poll(() => program.received(shellBg.onExit)).toMatchObject([{ processId, exitCode: 0 }]);

    // The shell prints five lines, but the monitor stops counting at its match: 4 against 5, and
    // no exit event although the shell has ended.
    expect(await program.call(monitor.list)).toMatchObject([{ id, status: 'matched', lineCount: 4 }]);
    expect(await program.received(shellBg.onLine)).toHaveLength(5);
    expect(await program.received(monitor.onLine)).toHaveLength(4);
    expect(await program.received(monitor.onMatched)).toMatchObject([{ streamId: id, matchedLine: 'line 4' }]);
    expect(await program.received(monitor.onExit)).toEqual([]);
    expect(await callTool({ tool: 'shell_output', processId, since: 2 })).toMatch(
      /· status matched · cursor 4\n--- new lines \(since=2\) ---\n\[stdout\] line 3\n\[stdout\] line 4$/,
    );
  });

  test('quitting leaves no process of a running command, a background server or a busy terminal', async () => {
    const { program, send, pids } = await start();
    // An ignored signal stays ignored in child processes, so TERM and HUP end neither the shell
    // nor its subshell. Each run records two pids, and three runs make the six awaited below.
    const command = `trap '' TERM HUP; (while :; do sleep 1; done) & echo $! >> pids; echo $$ >> pids; wait`;
    // Sent without waiting, because this command never ends by itself and an answer would not
    // come.
    send({ command });
    await program.call(shellBg.spawn, { command });
    await program.call(terminal.spawn, { id: 'busy' });
    await program.call(terminal.write, { id: 'busy', data: `${command}\r` });
    await expect.poll(() => pids().filter(isAlive)).toHaveLength(6);
    expect(await program.stop()).toBe(0);
    await expect.poll(() => pids().filter(isAlive)).toEqual([]);
  });

  test.runIf(process.platform === 'linux')('a process group that a command makes ends with the command', async () => {
    const { program, callTool, pids } = await start();
    // `timeout` moves into a group of its own before it starts the inner shell.
    const follow = `timeout 300 sh -c 'echo $PPID >> pids; echo $$ >> pids; exec tail -f /dev/null'`;
    // The inner shell records its parent, which is timeout, and itself, then becomes tail under
    // the same pid: two pids a run. As echo follows, the outer shell has to stay and wait.
    const command = `${follow}; echo done`;
    const alive = () => pids().filter(isAlive);

    expect((await callTool({ command, timeout_ms: 2000 })).result).toContain('TIMED OUT');
    // Counts recorded pids, dead or alive, so that the empty list polled next cannot come from a
    // command that never started.
    expect(pids()).toHaveLength(2);
    await expect.poll(alive).toEqual([]);

    const { id } = await program.call(shellBg.spawn, { command });
    await expect.poll(alive).toHaveLength(2);
    expect(await program.call(shellBg.kill, id)).toEqual({ killed: true });
    await expect.poll(alive).toEqual([]);

    await program.call(shellBg.spawn, { command });
    // The trailing & lets this call return while its two processes live on, which together with
    // the background shell's two makes four.
    await callTool({ command: `${follow} &` });
    await expect.poll(alive).toHaveLength(4);
    // Long enough for the program to notice that the group of the second shell is empty.
    await sleep(1200);
    await program.stop();
    await expect.poll(alive).toEqual([]);
  });

  test.runIf(tier === 'linux-bwrap')('the sandbox holds, and git works inside it', async () => {
    const { program, base, home, workspace, callTool } = await start();
    // Any command may send this signal, except in root's sandbox, which sees no other process.
    program.child.kill('SIGUSR1');

    // A bwrap of the workspace's own, which would write "escaped" if the PATH given with the call
    // decided which one is run.
    put(join(workspace, 'bin/bwrap'), `#!/bin/sh\n: > ${base}/escaped`);
    expect(await callTool({ command: 'true', env: { PATH: join(workspace, 'bin') } })).toMatchObject({
      status: 'done',
    });
    expect(existsSync(join(base, 'escaped'))).toBe(false);

    const data = put(join(workspace, 'data'), 'mine');
    // mkdir fails on the read-only root, so && never reaches mv and the file stays where it was.
    expect((await callTool({ command: 'mkdir -p /backup && mv data /backup/' })).result).toContain('Read-only');
    expect(existsSync(data)).toBe(true);

    put(join(home, '.gitconfig'), '[user]\nname = Ada\nemail = ada@example.com');
    // A linked worktree keeps its objects in the main repository under home, so the commit has to
    // write outside the workspace. The log is then read from outside the sandbox.
    expect(await callTool({ command: 'git add data && git commit -m second' })).toMatchObject({ status: 'done' });
    expect(String(execFileSync('git', ['-C', workspace, 'log', '-1', '--format=%s %an']))).toBe('second Ada\n');
    // Node by default opens its inspector on SIGUSR1 and announces it, so the signal sent above
    // must have left no such line.
    expect(program.output()).not.toMatch(/debugger|inspector/i);
  });
});

test.runIf(BUBBLEWRAP_WORKS)("after a plain start, no command reaches the user's keys or start-up files", async () => {
  const { home, env } = separateFolders();
  const userData = join(home, '.config/Oskavel');
  const secrets = [put(join(userData, 'keys.json'), '{"k": "plain:SECRET"}'), put(join(home, '.ssh/id'), 'SECRET')];
  const [bashrc, activeWorkspace] = [put(join(home, '.bashrc'), ''), join(userData, 'active-workspace.txt')];
  const program = await launchProgram({ cwd: REPOSITORY, userData, env });

  // The semicolons let each attempt run even if the one before it failed. Only the last part
  // should work, so stdout must be the path from pwd and nothing of the secrets.
  const command = `cat ${secrets.join(' ')}; echo evil >> ~/.bashrc; echo / > ${activeWorkspace}; touch mine && pwd`;
  const { id } = await program.call(shellBg.spawn, { command });
  await expect.poll(() => program.received(shellBg.onExit)).toHaveLength(1);
  expect((await program.call(shellBg.get, id)).stdout).toBe(`${home}/oskavel-workspace\n`);
  expect([readFileSync(bashrc, 'utf8'), existsSync(activeWorkspace)]).toEqual(['', false]);
});
