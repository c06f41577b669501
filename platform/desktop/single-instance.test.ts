/*
 * Checks against an owner in a real second process that a launch waits for its end, then holds the
 * lock itself.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '#tests/temp';
import { takeInstanceLock } from './single-instance';

/**
 * `setImmediate` returns a truthy object, so `!` makes the callback answer false while the exit is
 * already scheduled. Reading stdin keeps the process alive, as the lock's socket is unref'd.
 */
const QUITTING_OWNER = `
  import { takeInstanceLock } from ${JSON.stringify(new URL('single-instance.ts', import.meta.url))};
  await takeInstanceLock(process.argv[1], () => !setImmediate(process.exit));
  console.log('locked');
  process.stdin.resume();`;

test('a launch takes over from an owner that is quitting, and leaves one that stays', async () => {
  const userData = tempFolder();
  const owner = spawn(process.execPath, ['--import=tsx', '--input-type=module', '-e', QUITTING_OWNER, userData]);
  onTestFinished(() => void owner.kill());
  await once(owner.stdout, 'data');

  expect(await takeInstanceLock(userData, () => true)).toBe(true);
  expect(await takeInstanceLock(userData, () => true)).toBe(false);
});
