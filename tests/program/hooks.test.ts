/*
 * Tries hook scripts in the built program to check their time limit, their log and what they can
 * reach.
 */
import { expect, it } from 'vitest';
import { hooks } from '#bridge';
import { launchProgram } from '#tests/running';

it('runs a script hook in the built program, shut in and under its time-out', async () => {
  const program = await launchProgram();
  const tryOut = (code: string, timeoutMs?: number) =>
    program.call(hooks.test, { code, event: 'preToolUse', timeoutMs });

  // The loop starts in a promise callback, after the script's own code has returned, so the limit
  // must cover that as well.
  expect(await tryOut('Promise.resolve().then(() => { for (;;); })', 100)).toEqual({
    thrown: 'Script timed out after 100 ms',
    logs: [],
  });
  // The constructor of a function builds code from text, a common way out to the globals of the
  // host.
  expect(await tryOut('log("a", 1); log.constructor("return process")()')).toMatchObject({
    thrown: expect.stringContaining('not defined'),
    logs: [{ message: 'a 1' }],
  });
});
