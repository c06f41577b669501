/*
 * Imports one memory more than the index shows, deletes one, and checks over a restart that the
 * page, the prompt blocks and the database table agree. The test process builds the blocks itself
 * from the shared folder.
 */
import { expect, test } from 'vitest';
import { memory } from '#bridge';
import { buildMemoryBlock, buildMemoryIndexBlock } from '#services/conversations';
import { getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { launchProgram } from '#tests/running';

/** Reads the user-data folder when the program has ended. */
const folder = useDatabase();

/**
 * Waits until the program reports that it watches the memories, so that no request comes before
 * that.
 */
async function launch() {
  const program = await launchProgram({ userData: folder.userData });
  await program.printed(/\[memory-store\] watching/g);
  return program;
}

test('of 201 memories the index shows 200, and one deleted after an odd search stays deleted', async () => {
  const first = await launch();
  // With 'deploy' this makes 201, one above the 200 lines of the index, hence '(+ 1 more)'.
  const others = Array.from({ length: 200 }, (_, i) => ({ name: `fact ${i}`, body: `Fact number ${i}.` }));
  await first.call(memory.import, [{ name: 'deploy', body: 'Read the deploy-notes first.' }, ...others]);
  const index = await first.call(memory.readIndex);
  expect(index.match(/^- \[/gm)).toHaveLength(200);
  expect(index).toMatch(/\n\n_\(\+ 1 more\)_\n$/);
  expect(buildMemoryIndexBlock()).toBe(`<memory_index>\n${index}</memory_index>`);

  expect(await first.call(memory.search, 'deploy-notes')).toMatchObject([{ name: 'deploy' }]);
  await first.call(memory.delete, 'deploy');
  expect((await first.received(memory.onChanged)).at(-1)).toHaveLength(200);
  expect(await first.stop()).toBe(0);

  const second = await launch();
  const names = (await second.call(memory.list, {})).map(({ name }) => name);
  expect(names).toHaveLength(200);
  expect(names).not.toContain('deploy');
  await second.stop();
  // `pluck` gives bare names instead of rows. Both sides sort as text, so 'fact 10' stands before
  // 'fact 2' in each.
  expect(getDb().prepare('SELECT name FROM memory_index ORDER BY name').pluck().all()).toEqual(names.sort());
  expect(buildMemoryBlock()).toContain('\n200. Fact number');
  expect(buildMemoryBlock() + buildMemoryIndexBlock()).not.toContain('deploy');
});
