/*
 * Runs real scripts through `runScript` and checks what crosses between script and host: values,
 * promises, errors and the stop signal. `run` wraps a body in an async function, so its `return`
 * becomes the script's result.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';

import { useDesktop } from '#tests/desktop';
import { runScript, type Script } from './run-script';

useDesktop();

const run = (body: string, rest: Partial<Script> = {}) =>
  runScript({
    name: 'test',
    setup: '(host, input) => Object.assign(globalThis, { host, input })',
    source: `(async () => { ${body} })()`,
    functions: {},
    timeoutMs: 60_000,
    ...rest,
  });

test('a script calls the host, at once or awaiting, and catches its failures', async () => {
  const functions: Script['functions'] = {
    double: (n) => Number(n) * 2,
    after: (ms, value) => sleep(Number(ms)).then(() => value),
    refuse: () => Promise.reject(new RangeError('too many')),
  };
  // The first answer comes about 29 ms after the second, so each must find its own promise.
  const body = `const both = await Promise.all([host('after', 30, { slow: true }), host('after', 1, 'quick')]);
    return [host('double', input.n), both, await host('refuse').catch(String)];`;

  expect(await run(body, { functions, input: { n: 21 } })).toEqual([
    42,
    [{ slow: true }, 'quick'],
    'RangeError: too many',
  ]);
  await expect(run('await host("refuse")', { functions })).rejects.toMatchObject({ name: 'RangeError' });
  // Every plain object inherits `constructor`, so only own properties may count as host functions.
  await expect(run('host("constructor")')).rejects.toThrow('constructor is not a host function');
});

test('a busy script holds up no other, and ends when it is stopped', async () => {
  const stop = new AbortController();
  let isBusy = false;
  const functions = { step: async () => {}, busy: () => (isBusy = true) };
  const busy = run('await host("step"); host("busy"); for (;;);', { functions, signal: stop.signal });
  // Stopping must wait until the script is about to enter its endless loop, or the test would not
  // show that a busy thread can be ended.
  await expect.poll(() => isBusy).toBe(true);

  expect(await run('return 1')).toBe(1);
  // This script is still waiting when the other is stopped, and must finish with its own answer.
  const waiting = run('return await host("wait")', { functions: { wait: () => sleep(100).then(() => 2) } });
  stop.abort(new Error('stopped'));

  await expect(busy).rejects.toThrow('stopped');
  expect(await waiting).toBe(2);
});
