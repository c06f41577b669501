/*
 * Compares commands that run in a sandbox made ahead with the same commands in one made for them,
 * and checks when a waiting sandbox must be passed over. Each test gets fresh folders and
 * variables, turns the starter on and has it turned off at its end. `runInReady` sends empty
 * commands until one reports `ready`, then sends the real one, which must report it too.
 */
import { readdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { BUBBLEWRAP_WORKS, put, separateFolders } from '#tests/commands';
import { useDesktop } from '#tests/desktop';
import { executeShellCommand } from '../one-shot';
import { runStarter } from './starter';

/** Tells whether the sandbox was made ahead, with a shell that reads. The quotes keep it from finding itself. */
const TELL_IF_READY = '[[ $(tr "\\0" " " < /proc/$PPID/cmdline) == *"read -"r* ]] && echo ready\n';

useDesktop();
let at: ReturnType<typeof separateFolders>;

beforeEach(() => {
  at = separateFolders();
  for (const [name, value] of Object.entries({ ...at.env, PATH: '/usr/bin:/bin' })) vi.stubEnv(name, value);
});

async function run(command: string) {
  // The duration differs from run to run and would spoil the comparison of whole results.
  const { durationMs, ...result } = await executeShellCommand({ command: TELL_IF_READY + command }, at.workspace);
  return result;
}

async function runInReady(command: string) {
  // Each empty command also has further sandboxes prepared when it ends, so the polling itself
  // brings about what it waits for.
  await expect.poll(async () => (await run('')).stdout).toContain('ready\n');
  const result = await run(command);
  expect(result.stdout).toContain('ready\n');
  return { ...result, stdout: result.stdout.replace('ready\n', '') };
}

describe.runIf(BUBBLEWRAP_WORKS)('under bubblewrap', () => {
  test.each([
    ['its variables', 'env -u OSKAVEL_CHILD -0 | sort -z | tr "\\0" "\\n"; echo $0 $# $-'],
    ['its text as it stands, and no input', "cat; cat <<'END'; printf '%s' é\\\\ \"\n\n\"\n\\t $HOME\nEND\necho a\\"],
    ['its end by a signal', 'echo out; echo no >&2; kill -9 $$'],
  ])('a command in a sandbox that was ready has %s', async (_, command) => {
    // A shell cannot assign to this name, so it shows whether the waiting shell hands on even what
    // it cannot use itself.
    vi.stubEnv('odd-name', 'a');
    vi.stubEnv('BASH_FUNC_greet%%', '() {  echo hello\n}');
    // Bash reads this file when it starts for a command. If the waiting shell did so too, the line
    // would appear twice.
    vi.stubEnv('BASH_ENV', put(join(at.workspace, 'profile'), 'echo from the profile'));
    // The starter is still off, so no sandbox can be ready and this result serves as the measure.
    const result = await run(command);
    onTestFinished(runStarter());
    expect(await runInReady(command)).toEqual(result);
  });

  test('a sandbox that shows a folder that was replaced meanwhile is not used', async () => {
    onTestFinished(runStarter());
    put(join(at.workspace, 'file'), 'old');
    expect(await runInReady('cat file')).toMatchObject({ stdout: 'old' });
    // The path stays but gets another inode, so the key no longer fits the waiting sandbox, which
    // would still print `old`.
    renameSync(at.workspace, join(at.base, 'moved'));
    put(join(at.workspace, 'file'), 'new');
    expect(await run('cat file')).toMatchObject({ stdout: 'new' });
  });

  test('a command with a null character is refused, and not run up to there', async () => {
    onTestFinished(runStarter());
    await runInReady('true');
    expect(await run('touch made\0-up')).toMatchObject({
      exitCode: null,
      error: expect.stringContaining('null bytes'),
    });
    // Had the waiting shell been given the text, it would have run `touch made`.
    expect(readdirSync(at.workspace)).toEqual([]);
  });

  test('a command ends with the process that has started it', async () => {
    onTestFinished(runStarter());
    await runInReady('true');
    // Not awaited, because `tail` never ends by itself; the file `started` tells when the command
    // is running.
    const stuck = runInReady('touch started; tail -f /dev/null');
    await expect.poll(() => readdirSync(at.workspace)).toContain('started');
    process.kill(starterPid(), 'SIGKILL');
    expect(await stuck).toMatchObject({ signal: 'SIGKILL' });
    expect(await runInReady('echo again')).toMatchObject({ stdout: 'again\n' });
  });
});

function starterPid(): number {
  // A process may vanish between the listing and the reading, which then counts as no match.
  const isStarter = (pid: string) => {
    try {
      const parent = Number(/^PPid:\s(\d+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]);
      return parent === process.pid && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('starter.worker');
    } catch {
      return false;
    }
  };
  return Number(readdirSync('/proc').find((pid) => /^\d+$/.test(pid) && isStarter(pid)));
}
