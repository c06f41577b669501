/*
 * Checks that a process started through the starter gives the same output, ending and error as one
 * started by the test process itself, and leaves no descriptor open. Results that serve as the
 * measure must be taken before `useStarter`, because from then on the starter is the parent.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { errorMessage } from '#services/base';
import { useDesktop } from '#tests/desktop';
import { environmentWith } from './environment';
import { launch } from './launch';
import { runStarter } from './starter';

useDesktop();

async function run(cmd: string, args: string[], input?: string) {
  const output = { stdout: '', stderr: '' };
  const spec = { cmd, args, cwd: '/', env: environmentWith(), hasInput: input !== undefined };
  try {
    const child = await launch(spec, (stream, text) => (output[stream] += text));
    child.input?.end(input);
    const ending = await child.finished;
    return { ...output, ...ending };
  } catch (error) {
    // A failed start becomes a result too, so its message can be compared like any other.
    return { ...output, exitCode: null, signal: null, error: errorMessage(error) };
  }
}

/**
 * The listing opens a descriptor of its own, but does so each time, so two counts can still be
 * compared.
 */
const openDescriptors = () => readdirSync('/proc/self/fd').length;

/** Until then, this process starts the others. */
async function useStarter() {
  onTestFinished(runStarter());
  // The shell prints the number of its parent, which changes once the starter has reported that it
  // is ready.
  const parent = async () => Number((await run('sh', ['-c', 'echo $PPID'])).stdout);
  await expect.poll(parent).not.toBe(process.pid);
}

test('hundreds of processes that write and end while nobody listens lose nothing', async () => {
  const { stdout } = await run('seq', ['50000']);
  await useStarter();
  const before = openDescriptors();
  // Every tenth process, 30 of the 300, writes 50000 lines and the others a single one, so long
  // and short outputs arrive together.
  const results = Array.from({ length: 300 }, (_, n) => run('sh', ['-c', `echo é${n} >&2; seq ${n % 10 ? 1 : 50000}`]));
  // The back end stands still.
  execFileSync('sleep', ['1']);
  for (const [n, result] of (await Promise.all(results)).entries()) {
    expect(result).toEqual({ stdout: n % 10 ? '1\n' : stdout, stderr: `é${n}\n`, exitCode: 0, signal: null });
  }
  // Polled, since a socket may close a little after the process it served has ended.
  await expect.poll(openDescriptors).toBe(before);
});

// The last three cases fail at the start. The 200,000 characters exceed the 131,072 bytes that
// Linux commonly allows for one argument.
test.each([
  ['reads megabytes', 'cat', [], 'é'.repeat(2_000_000)],
  ['ends without reading', 'true', [], 'x'.repeat(2_000_000)],
  ['is ended by a signal', 'sh', ['-c', 'kill -9 $$']],
  ['does not exist', '/missing', []],
  ['is given a zero', 'echo', ['a\0b']],
  ['is given too much', 'echo', ['x'.repeat(200_000)]],
])('a process that %s ends as it does without a starter', async (_, cmd, args, input?: string) => {
  const expected = await run(cmd, args, input);
  await useStarter();
  const before = openDescriptors();
  expect(await run(cmd, args, input)).toEqual(expected);
  await expect.poll(openDescriptors).toBe(before);
});

test('what a dead starter has started ends whole, and the next process runs', async () => {
  await useStarter();
  const starter = Number((await run('sh', ['-c', 'echo $PPID'])).stdout);
  let inner = '';
  // `timeout` makes a process group of its own.
  const args = ['100', 'sh', '-c', 'echo $$; sleep 100'];
  const child = await launch({ cmd: 'timeout', args, cwd: '/', env: environmentWith() }, (_, text) => (inner += text));
  // The line holds the number of the inner shell, which must be known before the starter is
  // killed.
  await expect.poll(() => inner).toMatch(/\n$/);
  process.kill(starter, 'SIGKILL');
  // A dead starter reports no ending, so `startElsewhere` supplies this one after signalling the
  // session.
  expect(await child.finished).toEqual({ exitCode: null, signal: 'SIGKILL' });
  // The inner shell is in another group than `timeout`, so its end shows that the whole session
  // was reached.
  await expect.poll(() => existsSync(`/proc/${inner.trim()}`)).toBe(false);
  expect(await run('echo', ['next'])).toMatchObject({ stdout: 'next\n' });
});
