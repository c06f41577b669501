/*
 * Drives a real shell through the program's terminal calls. What the shell prints reaches the page
 * as chunks, which the test joins and polls; a snapshot gives the output so far after a reload.
 */
import { expect, test } from 'vitest';
import { app, terminal } from '#bridge';
import { separateFolders } from '#tests/commands';
import { launchProgram } from '#tests/running';

test('a terminal is typed into, outlives a reload of the page, and may die under a write', async () => {
  const { env, workspace } = separateFolders();
  const program = await launchProgram({ cwd: workspace, env });
  const id = 'home';
  const type = (data: string) => program.ask(terminal.write, { id, data });
  const shown = async () => (await program.received(terminal.onData)).map(({ chunk }) => chunk).join('');

  expect(await program.call(terminal.spawn, { id })).toEqual({ cwd: workspace, shell: '/bin/bash', shellKind: null });
  await program.call(terminal.resize, { id, cols: 120, rows: 40 });
  // stty prints rows before columns, so 120 columns and 40 rows read "40 120".
  await type('stty size\r');
  await expect.poll(shown).toContain('40 120');

  await program.page.reload();
  const snapshot = await program.call(terminal.snapshot, { id });
  expect(snapshot).toMatchObject({ running: true, buffer: expect.stringContaining('40 120') });
  // The typed text is echoed too, but only the shell's own output can hold 42.
  await type('echo $((6 * 7))é\r');
  await expect.poll(shown).toContain('42é');

  process.kill(snapshot!.pid!, 'SIGKILL');
  // These 90,000 characters meet a shell that was just killed, and the failing write must not
  // bring the program down.
  await type('too late\r'.repeat(10_000));
  await expect.poll(() => program.received(terminal.onExit)).toEqual([{ id, code: null, signal: 'SIGKILL' }]);
  expect(await type('x')).toEqual({ success: false, data: false, error: '' });
  expect(await program.received(app.onError)).toEqual([]);
  expect(await program.stop()).toBe(0);
  expect(program.output()).not.toMatch(/unhandled|uncaught/i);
});
