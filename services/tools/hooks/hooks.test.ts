/*
 * Exercises hooks from both ends: the bridge handlers that store them and try out scripts, and
 * `fireHooks`, which runs the stored ones for an event. Scripts are checked by what they throw and
 * log, including those that never finish or use up memory. Shell hooks are checked by their
 * effects, because firing only starts them. A fresh hook is needed in each firing test, as only
 * stored hooks are run.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type HookContext, type HookEvent, hooks } from '#bridge';
import { getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { fireHooks } from './fire';
import { registerHooksHandlers } from './handlers';
import { createHook, updateHook } from './store';

const desktop = useDatabase();
beforeEach(registerHooksHandlers);

/**
 * The generous default time-out lets a script that overflows the stack or the memory fail for that
 * reason and not for lack of time.
 */
const tryOut = (code: string, context?: HookContext, timeoutMs = 60_000) =>
  desktop.call(hooks.test, { code, event: 'postToolUse', context, timeoutMs });
const messagesOf = ({ logs }: { logs: { kind: string; message: string }[] }) =>
  logs.map(({ kind, message }) => `${kind}: ${message}`);

test('hooks are created, changed, listed and deleted', async () => {
  const { ask, call } = desktop;
  // A negative time-out is not accepted, so the hook gets the default of 5000.
  const guard = await call(hooks.create, { event: 'preToolUse', label: 'guard', command: 'return', timeoutMs: -1 });
  const bell = await call(hooks.create, { event: 'agentStop', label: 'bell', command: 'true', language: 'shell' });
  expect(guard).toMatchObject({ enabled: true, language: 'js', timeoutMs: 5000 });
  expect(await ask(hooks.create, { ...guard, label: '' })).toMatchObject({ error: 'event, label, command required' });

  await call(hooks.update, guard.id, { enabled: false, timeoutMs: 70 });
  // The zero is ignored and the earlier 70 stays, while the label in the same patch is changed.
  await call(hooks.update, guard.id, { label: 'gate', timeoutMs: 0 });
  const gate = { ...guard, label: 'gate', enabled: false, timeoutMs: 70 };
  // The list puts the newest hook first, whereas firing goes from the oldest to the newest.
  expect(await call(hooks.list)).toEqual([bell, gate]);

  await call(hooks.delete, bell.id);
  expect(await call(hooks.list)).toEqual([gate]);
});

test('a script sees its context, cut to size, and logs any value', async () => {
  const context = { toolName: 't', args: { n: 1 }, result: 'x'.repeat(10_000), promptBody: 'y'.repeat(5000) };
  // Undefined is logged as empty text, and an object that JSON cannot express falls back to its
  // string form. The script ends in a line comment, so code that wraps it must begin a new line
  // before adding anything.
  const code = `log(event, toolName, args, result.length, promptBody.length, cwd === '', typeof conversationId);
    const cycle = {}; cycle.cycle = cycle;
    console.warn(undefined, cycle, '\\0😀');
    console.error(1);
    return; // and nothing more`;
  expect(messagesOf(await tryOut(code, context))).toEqual([
    'log: postToolUse t {"n":1} 8192 4096 true undefined',
    'log:  [object Object] \0😀',
    'error: 1',
  ]);
});

// A thrown value becomes text, with a fixed message when it has no string form. The last row runs
// after those that exhaust the memory and shows that a later script still works.
test.each([
  ['throw "no push"', /^no push$/],
  ['throw new Error("no push")', /^no push$/],
  ['throw undefined', /^undefined$/],
  ['throw Object.create(null)', /^Script failed$/],
  ['if (', /unexpected token/],
  ['undeclared = 1', /not defined/],
  ['log.constructor("return process")()', /process.* not defined/],
  ['require("node:fs")', /require.* not defined/],
  ['const dive = () => dive() + 1; dive()', /stack overflow/],
  ['const all = []; for (;;) all.push(new ArrayBuffer(1e7))', /out of memory/],
  ['globalThis.all = Array.from({ length: 24 }, () => new ArrayBuffer(1e7)); for (;;) all = { all }', /out of memory/],
  ['throw null', /^null$/],
])('%s fails', async (code, message) => {
  expect(await tryOut(code)).toEqual({ thrown: expect.stringMatching(message), logs: [] });
});

// The rows keep the engine busy in plain code, in one microtask, in an endless chain of microtasks
// and inside a regular expression. None of them returns by itself in time.
test.each([
  'for (;;);',
  'Promise.resolve().then(() => { for (;;); })',
  'const again = () => Promise.resolve().then(again); again()',
  '/(a+)+$/.test("a".repeat(80) + "b")',
])('%s ends by the time-out', async (code) => {
  expect((await tryOut(code, {}, 200)).thrown).toBe('Script timed out after 200 ms');
});

test('the log of a script is bounded', async () => {
  // A thousand entries are kept, and one more closes the log.
  expect((await tryOut('for (let i = 0; i < 3000; i++) log(i)')).logs).toHaveLength(1001);
  const { logs } = await tryOut('for (let i = 0; i < 5; i++) log("x".repeat(6e5))');
  // The messages share a budget of a million characters: the first takes 600,000, the second is
  // cut to the remaining 400,000, and a closing entry follows.
  expect(logs.map(({ message }) => message.length)).toEqual([600_000, 400_000, expect.any(Number)]);
});

test.each<[HookEvent, string | undefined]>([
  ['preToolUse', 'first'],
  ['postToolUse', undefined],
])('every %s hook runs, and the reason for a block is %s', async (event, blockReason) => {
  const printed = vi.spyOn(console, 'log');
  // Had this disabled hook run, its "off" would head the messages below.
  updateHook(createHook({ event, label: 'off', command: 'throw "off"' }).id, { enabled: false });
  // The first script changes its arguments and sets a global. The second still logs 1 and
  // undefined, so neither change carries over from one hook to the next.
  createHook({ event, label: 'a', command: 'args.n = 2; globalThis.left = 1; throw "first"' });
  createHook({ event, label: 'b', command: 'log(args.n, typeof left); throw "second"' });

  const fired = await fireHooks(event, { args: { n: 1 } });

  expect(fired).toMatchObject({ blocked: blockReason !== undefined, blockReason });
  expect(messagesOf(fired)).toEqual(['error: first', 'log: 1 undefined', 'error: second']);
  expect(printed).toHaveBeenCalledWith(`[hook ${event}:b] 1 undefined`);
});

test('a firing that is stopped does not let the call through', async () => {
  // This time-out exceeds the 2 ** 31 - 1 ms that a Node timer can hold, beyond which a timer
  // fires almost at once. The reason must name the abort, so the script has to last until the
  // signal at 500 ms.
  createHook({ event: 'preToolUse', label: 'slow', command: 'for (;;);', timeoutMs: 2 ** 40 });
  const fired = await fireHooks('preToolUse', {}, AbortSignal.timeout(500));
  expect(fired).toMatchObject({ blocked: true, blockReason: expect.stringContaining('aborted') });
});

test('hooks that cannot be read count as none', async () => {
  getDb().exec('DROP TABLE hooks');
  expect(await fireHooks('preToolUse')).toEqual({ blocked: false, logs: [] });
});

test.skipIf(process.platform === 'win32')('a shell hook gets its variables and never blocks', async () => {
  const warn = vi.spyOn(console, 'warn');
  const cwd = tempFolder();
  // The exit code 3 is only reported as a warning. Even for "preToolUse" it does not block the
  // call.
  createHook({ event: 'preToolUse', label: 'sh', command: 'env > seen; exit 3', language: 'shell' });

  expect(await fireHooks('preToolUse', { cwd, toolName: '$(x)' })).toEqual({ blocked: false, logs: [] });

  // The exit comes after `fireHooks` has returned, so the warning is polled for. Once it is there,
  // the shell has finished writing `seen`.
  await expect.poll(() => warn.mock.calls).toContainEqual(['[hook preToolUse:sh] exited 3']);
  // The names are compared without their prefix, and sorted because `env` promises no order.
  // `$(x)` arrives unchanged, as the shell does not expand the values of its variables.
  expect(
    readFileSync(join(cwd, 'seen'), 'utf8')
      .match(/(?<=^OSKAVEL_HOOK_).*/gm)
      ?.sort(),
  ).toEqual([`CWD=${cwd}`, 'EVENT=preToolUse', expect.stringMatching(/^TIMESTAMP=\d+$/), 'TOOL_NAME=$(x)']);
});
