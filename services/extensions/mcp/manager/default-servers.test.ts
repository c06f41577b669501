/*
 * Drives the bundled REPL server through the manager, from its registration by the first list call
 * to a reset. The calls share one session and run in order: later ones read variables of earlier
 * ones, or show that the REPL still answers after a failure.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Fields, mcp } from '#bridge';
import { REPOSITORY } from '#tests/fakes/desktop';
import { tempFolder, writeFiles } from '#tests/temp';
import { useManager } from '../fixtures/manager';
import { mcpManager } from './manager';

const { desktop } = useManager();
/**
 * Turns a rejection into text, so results and failures can be compared in the same way.
 */
const run = (code: string, more?: Fields) =>
  mcpManager.callTool('node-repl', 'js', { code, ...more }).catch(({ message }) => `failed: ${message}`);

test('the REPL keeps its variables between calls, and outlives whatever the code does', async () => {
  // The server script is looked up under the resources folder, and without it nothing would be
  // registered.
  desktop.app.paths.resources = join(REPOSITORY, 'resources');
  expect(await desktop.call(mcp.list)).toMatchObject([{ id: 'node-repl', name: 'Node REPL' }]);
  await mcpManager.connect('node-repl');
  const cwd = tempFolder();
  writeFiles(cwd, { 'a.cjs': 'module.exports = 1', 'b.mjs': 'export default 2' });

  // Console output comes first, then the value of the last expression: 20 + 1 gives 21.
  expect(await run('const n = await Promise.resolve(20); console.error("hi"); n + 1')).toBe('hi\n21');
  expect(await run('const m = n; m')).toBe('20');
  // Declares n a second time, which plain JavaScript refuses for a const in one scope.
  expect(await run('const n = 2n; new Map([[n, null]])')).toBe('Map(1) { 2n => null }');
  // Both relative paths resolve against the cwd passed with the call.
  expect(await run('[require("./a.cjs"), (await importModule("./b.mjs")).default]', { cwd })).toBe('[ 1, 2 ]');
  expect(await run('await import("node:fs")')).toContain('importModule');
  expect(await run('nothing')).toMatch(/^failed: ReferenceError: nothing is not defined/);
  expect(await run('for (let i = 0; i < 1e5; i++) console.log("line")')).toMatch(/\n… \(cut\)$/);
  // The loop never yields, so the limit has to work from outside the running code.
  expect(await run('for (;;);', { timeoutMs: 50 })).toMatch(/^failed: No result within 50 ms/);
  expect(await run('process.exit(4)')).toMatch(/^failed: The process ended with status 4/);

  await run('var kept = 1');
  await mcpManager.callTool('node-repl', 'js_reset', {});
  // The quotes belong to the result, since a string is printed as a literal.
  expect(await run('typeof kept')).toBe("'undefined'");
});
