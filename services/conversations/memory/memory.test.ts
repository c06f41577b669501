import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type MemoryWriteInput, memory } from '#bridge';
import { installDesktop } from '#platform';
import { closeDb, dbPath, getDb, setPersistenceReadOnlyMode } from '#services/db';
import { useDatabase } from '#tests/database';
import { createFakeDesktop } from '#tests/fakes/desktop';
import { addMemory, listMemories } from './entries';
import { registerMemoryHandlers } from './handlers';
import { initializeMemoryStore, shutdownMemoryStore } from './lifecycle';
import { buildMemoryBlock, buildMemoryIndexBlock } from './prompt';
import { listMemoryFiles, readMemoryFile, searchMemoryFiles } from './queries';

// No file mode keeps root from removing a file, so this stands in for one that Windows holds open.
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const rmSync: typeof fs.rmSync = (path, options) => {
    if (String(path).endsWith('held_open.md')) throw new Error('EBUSY');
    fs.rmSync(path, options);
  };
  return { ...fs, rmSync };
});

const desktop = useDatabase();
beforeEach(registerMemoryHandlers);
afterEach(shutdownMemoryStore);

const pathOf = (file: string) => join(desktop.userData, 'oskavel-memory', file);
const filesIn = (project: string) => readdirSync(pathOf(project)).filter((file) => file !== 'MEMORY.md');
const names = (memories = listMemoryFiles()) => memories.map(({ name }) => name).sort();
const rowNames = () => getDb().prepare('SELECT name FROM memory_index ORDER BY name').pluck().all();
const write = (name: string, body: string, more: Partial<MemoryWriteInput> = {}) =>
  desktop.call(memory.write, { name, body, type: 'user', ...more });

function putFile(file: string, text: string, modifiedAtSeconds?: number): void {
  mkdirSync(dirname(pathOf(file)), { recursive: true });
  writeFileSync(pathOf(file), text);
  if (modifiedAtSeconds) utimesSync(pathOf(file), modifiedAtSeconds, modifiedAtSeconds);
}

function restart(): void {
  shutdownMemoryStore();
  closeDb();
  installDesktop(createFakeDesktop(desktop.userData));
  initializeMemoryStore();
}

describe('files', () => {
  test('a written memory is a file, a row, a line of the index and a broadcast', async () => {
    const written = await write('Release Notes!', ' Ship on Friday. ', { description: ' When\nto ship ' });
    expect(written).toMatchObject({ name: 'release_notes', projectSlug: '__global__', body: 'Ship on Friday.' });
    expect(desktop.received(memory.onChanged)).toEqual([[written]]);
    expect(await desktop.call(memory.read, ' release_notes ')).toEqual(written);
    expect(rowNames()).toEqual(['release_notes']);

    const { filePath } = await write('zebra', 'Stripes.', { type: 'project' });
    expect(readFileSync(filePath, 'utf8')).toBe(
      '---\nname: zebra\ndescription: ""\nmetadata:\n  type: project\n---\nStripes.\n',
    );
    expect(buildMemoryIndexBlock().split('\n')).toEqual([
      '<memory_index>',
      '# Memory index',
      '',
      '- [zebra](zebra.md) — project memory',
      '- [When to ship](release_notes.md) — When to ship',
      '</memory_index>',
    ]);
    expect(buildMemoryBlock()).toMatch(/^<memory>\n1\. (Ship on Friday|Stripes)\.\n2\. .*\n<\/memory>$/);
  });

  test('hand-written files are read leniently, and what is no memory is passed over', async () => {
    putFile('app/Plain.MD', 'Only text.', 3);
    putFile('app/a.md', '---\nname: " My Note "\nmetadata: text\ntype: user\n---\nA', 2);
    putFile('app/b.md', '---\nmetadata: { type: note }\ntype: user\n---\nB', 2);
    putFile('app/broken.md', '---\nname: [\n---\n');
    for (const file of ['loose.md', 'app/nested/deep.md', 'app/memory.old.md', 'app/notes.txt']) putFile(file, 'x');
    expect(await desktop.call(memory.list, { type: 'note' as never })).toMatchObject([
      { name: 'Plain', type: 'project', body: 'Only text.', projectSlug: 'app', updatedAt: 3000 },
      { name: 'My Note', type: 'user' },
      { name: 'b', type: 'project' },
    ]);
    expect(await desktop.call(memory.list, { type: 'user', projectSlug: 'app' })).toHaveLength(1);
    expect(await desktop.call(memory.list, { projectSlug: 'other' })).toEqual([]);
    expect(await desktop.call(memory.readIndex, 'app')).toBe('');
  });

  test('no addition and no title in another script overwrites a memory', async () => {
    const long = `${'a'.repeat(57)} bcdef`;
    const added = ['\nfirst', '\nsecond', '!?', long, long].map((content) => addMemory(content).name);
    expect(added).toEqual(['memory', 'memory_2', 'untitled', `${'a'.repeat(57)}_bc`, `${'a'.repeat(57)}_2`]);
    expect(readMemoryFile('memory')).toMatchObject({ body: 'first', filePath: pathOf('__global__/memory_.md') });
    expect(buildMemoryIndexBlock()).toContain('[memory](memory_.md)');

    expect((await write('Заметка', 'one')).name).toBe('untitled_2');
    expect((await write('メモ', 'two')).name).toBe('untitled_3');
    expect((await write('Untitled', 'three')).name).toBe('untitled');
    expect(listMemoryFiles()).toHaveLength(7);
  });

  test('an edit leaves one file, keeps its number and spares the memory that has its slug', async () => {
    await write('my_note', 'other');
    putFile('app/note.md', '---\nname: My Note\n---\nold');
    const { id } = listMemories().find(({ name }) => name === 'My Note')!;
    expect(await desktop.call(memory.update, id, 'new')).toMatchObject({ id, name: 'my_note_2', description: 'new' });
    expect(filesIn('app')).toEqual(['my_note_2.md']);

    await write('my_note_2', 'moved', { replaces: 'my_note_2' });
    await write('renamed', 'other', { replaces: 'my_note' });
    expect([filesIn('app'), filesIn('__global__')]).toEqual([[], ['my_note_2.md', 'renamed.md']]);
    await desktop.call(memory.delete, id);
    await desktop.call(memory.delete, id);
    expect(names()).toEqual(['renamed']);
  });

  test('an editor does not overwrite what changed since it was opened', async () => {
    const opened = await write('note', 'first');
    putFile('__global__/note.md', 'changed outside', 5);
    await expect(write('note', 'mine', { expectedUpdatedAt: opened.updatedAt })).rejects.toThrow('changed since');
    expect(readMemoryFile('note')?.body).toBe('changed outside');
    await write('note', 'mine', { expectedUpdatedAt: 5000 });
    expect(readMemoryFile('note')).toMatchObject({ body: 'mine', createdAt: opened.createdAt });
  });

  test('a write never lands on a file that holds something else', async () => {
    const files = { '__global__/broken.md': '---\nname: [\n---\nA', '__global__/note.md': '---\nname: Other\n---\nB' };
    for (const [file, text] of Object.entries(files)) putFile(file, text);
    await expect(write('broken', 'mine')).rejects.toThrow(pathOf('__global__/broken.md'));
    await expect(desktop.call(memory.import, [{ name: 'note', body: 'mine' }])).rejects.toThrow('note.md');
    await expect(desktop.call(memory.update, undefined as never, 'mine')).rejects.toThrow('not found');
    expect(addMemory('broken').name).toBe('broken_2');
    expect((await write('broken_2', 'renamed', { replaces: (await write('old', 'x')).name })).name).toBe('broken_2_2');
    for (const [file, text] of Object.entries(files)) expect(readFileSync(pathOf(file), 'utf8')).toBe(text);
  });

  test('of two files with one name the newer counts, and its number is not handed to the other', async () => {
    putFile('app/note.md', 'older', 5);
    await write('note', 'newer');
    const [entry] = listMemories();
    expect(entry).toMatchObject({ content: 'newer', projectSlug: '__global__' });
    await desktop.call(memory.delete, entry!.id);
    await desktop.call(memory.delete, entry!.id);
    expect(listMemories()).toMatchObject([{ content: 'older' }]);
  });

  test('delete and clear fail while a file stays, and clear reaches every other file', async () => {
    for (const file of ['a/held_open.md', 'a/twin.md', 'b/twin.md']) putFile(file, 'x');
    await expect(desktop.call(memory.delete, 'held_open')).rejects.toThrow('EBUSY');
    expect(rowNames()).toEqual(['held_open', 'twin']);
    await expect(desktop.call(memory.clear)).rejects.toThrow(pathOf('a/held_open.md'));
    expect([filesIn('a'), filesIn('b'), rowNames()]).toEqual([['held_open.md'], [], ['held_open']]);
    expect(await desktop.call(memory.readIndex, 'b')).toBe('# Memory index\n\n_(no memories yet)_\n');
    expect(buildMemoryIndexBlock('b')).toBe('');
  });

  test('a link is broken when no memory of the project has its slug', async () => {
    await write('elsewhere', 'x', { projectSlug: 'app' });
    await write('deploy_notes', 'x');
    await write('hub', '[[ Deploy Notes ]] [[hub]] [[ ]] [[Foo]] [[foo]] [[Foo]] [[a\nb]] [[elsewhere]]');
    const targets = async (slug?: string) =>
      (await desktop.call(memory.listBrokenLinks, slug)).map(({ target }) => target);
    expect([await targets(), await targets('')]).toEqual([
      ['foo', 'foo', 'elsewhere'],
      ['foo', 'foo'],
    ]);
  });
});

describe('requests', () => {
  test('bad arguments are refused and change nothing', async () => {
    const answers = await Promise.all([
      desktop.ask(memory.write, null as never),
      desktop.ask(memory.write, { name: ' ' } as never),
      desktop.ask(memory.write, { name: 'a', type: 'note' } as never),
      desktop.ask(memory.write, { name: 'a', type: 'user', body: '' }),
      desktop.ask(memory.search, 1 as never),
      desktop.ask(memory.import, '{}'),
      desktop.ask(memory.read, 'a'),
      desktop.ask(memory.update, 1, 'a'),
      desktop.ask(memory.delete, 'a'),
    ]);
    expect(answers.map((answer) => !answer.success && answer.error)).toEqual([
      'memory:write requires a payload object',
      'name is required',
      'type must be one of user, feedback, project, reference',
      'body is required',
      'query must be a string',
      'Import JSON must be an array',
      ...Array(3).fill('Memory entry not found'),
    ]);
    expect(names()).toEqual([]);
  });

  test.each(['../../x', '..', '.', 'a\\b', 'c:', 'a\0'])('the project %j is refused', async (projectSlug) => {
    const entries = [
      { name: 'before', body: 'x' },
      { name: 'escape', body: 'x', projectSlug },
    ];
    await expect(desktop.call(memory.import, entries)).rejects.toThrow('Invalid memory project');
    await expect(desktop.call(memory.readIndex, projectSlug)).rejects.toThrow('Invalid memory project');
    expect(existsSync(pathOf(`${projectSlug}/escape.md`))).toBe(false);
    expect(desktop.received(memory.onChanged).map(names)).toEqual([['before']]);
  });

  test('an import takes named and plain entries, and passes over the rest', async () => {
    const odd = { name: 'Odd', type: 'note', body: '---js\n1' };
    await desktop.call(memory.import, [{ content: 'Odd' }, odd, null, { name: 'no body' }]);
    expect(rowNames()).toEqual(['odd', 'odd_2']);
    expect(readMemoryFile('odd')).toMatchObject({ type: 'project', body: '---js\n1' });
  });

  test('an export restores every text, whatever the names, and importing it again adds none', async () => {
    const given = ['untitled', 'Заметка', 'my_note', 'My Note', 'A b', 'a-B', 'twin', 'twin', 'twin_2'];
    for (const [i, name] of given.entries()) putFile(`app/${i}.md`, `---\nname: ${name}\n---\n${i}`, i + 1);
    const exported = await desktop.call(memory.export);
    await desktop.call(memory.clear);
    await desktop.call(memory.import, exported);
    await desktop.call(memory.import, exported);
    const restored = listMemoryFiles({ projectSlug: 'app' }).sort((a, b) => a.body.localeCompare(b.body));
    expect(restored.map(({ name }) => name).join(' ')).toBe(
      'untitled untitled_2 my_note my_note_2 a_b_2 a_b twin_3 twin twin_2',
    );
  });
});

describe('the table', () => {
  test('only what changed is written, and an old word finds nothing', async () => {
    for (let i = 0; i < 500; i++) putFile(`app/m${i}.md`, i === 0 ? 'walrus' : 'common');
    const changes = () => getDb().prepare('SELECT total_changes()').pluck().get();
    expect(listMemoryFiles()).toHaveLength(500);
    const before = changes();
    listMemoryFiles();
    expect(changes()).toBe(before);

    putFile('app/m0.md', 'badger');
    expect([names(searchMemoryFiles('walrus')), names(searchMemoryFiles('badgers'))]).toEqual([[], ['m0']]);
    const found = async (limit: number) => (await desktop.call(memory.search, 'common', limit)).length;
    expect([await found(1000), await found(0), await found(3)]).toEqual([200, 50, 3]);
  });

  test.each(['deploy-notes', 'http://x', 'say "hi', '"no such table": users'])(
    '%s is searched as a substring',
    (query) => {
      addMemory('Deploy-Notes at http://x say "hi" "no such table": users');
      expect([searchMemoryFiles(query).length, searchMemoryFiles(' ').length]).toEqual([1, 0]);
      expect(searchMemoryFiles('deploying')).toHaveLength(1);
    },
  );

  test('it catches up after a spell of read-only mode, and keeps the source over a restart', async () => {
    addMemory('gone');
    setPersistenceReadOnlyMode(true);
    addMemory('fresh', 'task-1');
    await desktop.call(memory.delete, 'gone');
    expect([names(), names(searchMemoryFiles('fresh')), rowNames()]).toEqual([['fresh'], ['fresh'], ['gone']]);
    setPersistenceReadOnlyMode(false);
    expect([names(), rowNames()]).toEqual([['fresh'], ['fresh']]);
    restart();
    expect(listMemories()).toMatchObject([{ content: 'fresh', sourceConversationId: 'task-1' }]);
  });

  test('without a database everything works from the files', () => {
    const warn = vi.spyOn(console, 'warn');
    writeFileSync(dbPath(), 'this is no database'.repeat(100));
    initializeMemoryStore();
    addMemory('Likes tea');
    expect(names(searchMemoryFiles('KES T'))).toEqual(['likes_tea']);
    expect(warn.mock.calls.filter(([line]) => line.includes('falling back to memory'))).toHaveLength(1);
    expect(existsSync(pathOf('.migrated-from-sqlite'))).toBe(false);
  });
});

describe('start-up', () => {
  test('a memory removed while the program was off is gone everywhere', () => {
    rmSync(addMemory('gone').filePath);
    restart();
    expect([rowNames(), buildMemoryIndexBlock(), buildMemoryBlock()]).toEqual([[], '', '']);
  });

  test('legacy rows become files once, and a failed attempt is repeated', () => {
    const insert = getDb().prepare('INSERT INTO memory_entries VALUES (?, ?, 0, 0, NULL)');
    insert.run(7, '\nsecond line');
    insert.run(8, `Long ${'é'.repeat(120)}`);
    getDb().exec('ALTER TABLE memory_entries RENAME COLUMN content TO unreadable');
    initializeMemoryStore();
    expect(names()).toEqual([]);

    getDb().exec('ALTER TABLE memory_entries RENAME COLUMN unreadable TO content');
    restart();
    expect(names()).toEqual(['long__8', 'migrated_7__7']);
    expect(readMemoryFile('long__8')?.description).toBe(`Long ${'é'.repeat(112)}…`);
    rmSync(pathOf('__global__/long__8.md'));
    restart();
    expect(names()).toEqual(['migrated_7__7']);
  });

  test('changes from outside reach the window and the index', async () => {
    const log = vi.spyOn(console, 'log');
    const shown = () => names(desktop.received(memory.onChanged).at(-1));
    for (const file of ['Café/one.md', 'Café/two.md', 'Cafe/three.md']) putFile(file, 'x');
    initializeMemoryStore();
    await expect.poll(() => log.mock.calls.flat()).toContain(`[memory-store] watching ${pathOf('')}`);

    rmSync(pathOf('Café/one.md'));
    await expect.poll(shown).toEqual(['three', 'two']);
    putFile('Café/nested/deep.md', 'x');
    putFile('Café/four.md', 'x');
    await expect.poll(shown).toEqual(['four', 'three', 'two']);
    expect(buildMemoryIndexBlock('Café')).toContain('(four.md)');
  });
});
