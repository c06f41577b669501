/*
 * Calls the workflow handlers as the window would, with real script files in the user's folder.
 * The handlers are registered before each test. The library reads its folders once, at the first
 * call that needs it, so files must be written before that call to be seen.
 */
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { workflows } from '#bridge';
import { useDatabase } from '#tests/database';
import { writeFiles } from '#tests/temp';
import { registerWorkflowsHandlers } from './handlers';

const desktop = useDatabase();
beforeEach(registerWorkflowsHandlers);

/**
 * The shortest script that parses, as long as the name is not empty.
 */
const named = (name: string) => `export const meta = { name: '${name}', description: 'd' }`;
const userFolder = () => join(desktop.userData, 'workflows', 'scripts');

test("the user's workflows lie over the built-in ones, and a broken file hides no other", async () => {
  // Only b.JS counts: a.js does not parse, c.txt has the wrong ending, and e.js lies in a
  // subfolder, which is not searched.
  const files = { 'a.js': 'broken', 'b.JS': named('weigh-decision'), 'c.txt': named('c'), 'd/e.js': named('e') };
  writeFiles(userFolder(), files);
  const { library } = await desktop.call(workflows.list);
  expect(library.map(({ name, origin }) => `${name} ${origin}`)).toEqual([
    'consolidate-memory builtin',
    'describe-memories builtin',
    'resolve-memory-conflicts builtin',
    'weigh-decision user',
  ]);
});

test('saving replaces the workflow of the same name, and no other file', async () => {
  writeFiles(userFolder(), { 'workflow.js': 'broken, but mine' });
  const files = [];
  // "fix-bugs" is another workflow with the same slug, so it gets number 2, while the second "Fix
  // bugs" goes back to its own file. "修正" has no Latin letter or digit and falls back to
  // "workflow", which the broken file already occupies. "CON" would be a device on Windows.
  for (const name of ['Fix bugs', 'fix-bugs', 'Fix bugs', '修正', 'CON']) {
    files.push(basename((await desktop.call(workflows.save, { script: named(name) })).filePath));
  }
  expect(files).toEqual(['fix-bugs.js', 'fix-bugs-2.js', 'fix-bugs.js', 'workflow-2.js', 'workflow-con.js']);
  expect(readFileSync(join(userFolder(), 'fix-bugs-2.js'), 'utf8')).toBe(named('fix-bugs'));
});

test('a script that does not parse has errored by the time its run id is answered', async () => {
  const { runId } = await desktop.call(workflows.runInline, { script: named('') });
  const error = 'meta.name must be a non-empty string';
  expect(desktop.received(workflows.onProgress)).toEqual([{ runId, kind: 'errored', error }]);
  // The failed run has also left the live work, so there is nothing to stop.
  await expect(desktop.call(workflows.stop, runId)).rejects.toThrow('not found or already finished');
});
