/*
 * Tests the plugin handlers, installers, loader and stored states together, through bridge calls
 * on real files. `useLoaders` supplies the desktop and the helpers that start the loaders and read
 * back what they hold. Tests lay out a data folder, call the bridge and then compare the lists,
 * the files on disk or the announced changes.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Fields, plugins } from '#bridge';
import { readJsonFile } from '#services/base';
import { writeFiles } from '#tests/temp';
import { folderWith, skillText, useLoaders } from '../fixtures/loaders';
import { readSlashFolder } from '../slash-commands/command-files';
import { getPluginsRoot, subscribeToPluginChanges } from './loader';

const { desktop, start, startWatching, ship, inData, skillIds, pluginStates } = useLoaders();
/**
 * Writes nothing but the id, so the name falls back to it and lists sorted by name come out in
 * order of id.
 */
const manifestsOf = (...ids: string[]) =>
  Object.fromEntries(ids.map((id) => [`plugins/${id}/plugin.json`, JSON.stringify({ id })]));

test('folders with a valid manifest are plugins, and the stored choice goes before the manifest', async () => {
  // Both JSON files with a leading byte order mark must still parse. The folder names differ from
  // the ids on purpose, to show that the manifest decides the id.
  start({
    'plugins.json': '\uFEFF{ "chosen": true, "off": "yes" }',
    'plugins/a/plugin.json': '\uFEFF{ "id": " constructor ", "name": "A", "author": " Ann ", "homepage": 3 }\r\n',
    'plugins/a/skills/one.MD': skillText('one'),
    'plugins/a/skills/two/SKILL.md': skillText('two'),
    'plugins/a/skills/assets/logo.svg': '',
    'plugins/a/slash-commands/lint.md': 'Lint',
    'plugins/a/connectors.json': '[{}, {}, {}]',
    'plugins/b/plugin.json': '{ "id": "chosen", "enabled": false }',
    'plugins/c/plugin.json': '{ "id": "off", "enabled": false }',
    'plugins/d/plugin.json': '{ "id": "Bad_Id" }',
    'plugins/e/plugin.json': '{ "id": "cut',
    'plugins/f/plugin.json': 'null',
  });
  // The stored true beats the false in the manifest of 'chosen'. The stored "yes" is no boolean
  // and is ignored, so 'off' follows its manifest. Folders d, e and f fail by pattern, by syntax
  // and by being null.
  expect(await pluginStates()).toEqual({ constructor: true, chosen: true, off: false });
  expect(await desktop.call(plugins.get, 'constructor')).toEqual({
    manifest: { id: 'constructor', name: 'A', description: '', version: '0.0.0', author: 'Ann' },
    enabled: true,
    rootPath: inData('plugins/a'),
    surfaceCounts: { skills: 2, slashCommands: 1, connectors: 3 },
  });
  expect(await skillIds()).toEqual(['constructor:one.MD', 'constructor:two']);
  await expect(desktop.call(plugins.enable, 'x')).rejects.toThrow('Plugin not found: x');
  // No plugin has the id 'b', but the folder of that name belongs to 'chosen', so the check in
  // `install` has to catch it.
  await expect(desktop.call(plugins.installFromManifest, { id: 'b' })).rejects.toThrow('holds the plugin "chosen"');
});

test('a damaged plugins.json enables nothing, and a choice that cannot be stored is not made', async () => {
  start(manifestsOf('a', 'b', 'c'));
  // The throwing subscriber must not keep the change from being pushed to the bridge.
  subscribeToPluginChanges(() => {
    throw new Error('A faulty subscriber');
  });
  await desktop.call(plugins.disable, 'a');
  await desktop.call(plugins.disable, 'a');
  // The second call finds the plugin already off and returns before it stores or announces
  // anything.
  expect(desktop.received(plugins.onChanged)).toHaveLength(1);

  // With the file cut off, the states are taken from the loaded plugins. That keeps a at false
  // through the rescan, and disabling b writes all four states back into a whole file.
  writeFiles(desktop.userData, { 'plugins.json': '{ "a": fal' });
  await desktop.call(plugins.installFromManifest, { id: 'd' });
  await desktop.call(plugins.disable, 'b');
  const states = { a: false, b: false, c: true, d: true };
  expect(readJsonFile(inData('plugins.json'))).toEqual(states);

  rmSync(inData('plugins.json'));
  // A folder in place of the file makes reading fail with EISDIR. Unlike a missing file, which
  // counts as empty, this error must reach the caller.
  mkdirSync(inData('plugins.json'));
  await expect(desktop.call(plugins.disable, 'c')).rejects.toThrow('EISDIR');
  await expect(desktop.call(plugins.remove, 'c')).rejects.toThrow('EISDIR');
  expect(await pluginStates()).toEqual(states);
  // Removal stores its choice before it deletes, so the failed write leaves the folder in place.
  expect(existsSync(inData('plugins/c'))).toBe(true);
});

test('the shipped plugins load whole; a removed one stays away until it is installed again', async () => {
  ship();
  start();
  const shipped = await desktop.call(plugins.list);
  // The counts shown for a plugin are made apart from the loaders, so they are compared with what
  // the loaders really find.
  for (const { manifest, rootPath, surfaceCounts } of shipped) {
    expect((await skillIds()).filter((id) => id.startsWith(`${manifest.id}:`))).toHaveLength(surfaceCounts.skills);
    expect(readSlashFolder(join(rootPath, 'slash-commands'))).toHaveLength(surfaceCounts.slashCommands);
  }

  await desktop.call(plugins.remove, 'maintenance');
  // Removal left a stored false and no folder. Together these keep the new start from copying the
  // shipped plugin back.
  start();
  expect(await pluginStates()).toEqual({ 'pull-requests': true });
  expect(await desktop.call(plugins.listBundledAvailable)).toMatchObject([{ id: 'maintenance' }]);
  await expect(desktop.call(plugins.installBundled, '../skills')).rejects.toThrow('No bundled plugin with id');
  await desktop.call(plugins.installBundled, 'maintenance');
  // Installing it again drops the stored false, so the plugin returns switched on and equal to the
  // first list.
  expect(await desktop.call(plugins.list)).toEqual(shipped);
  await expect(desktop.call(plugins.installBundled, 'maintenance')).rejects.toThrow('is already installed');
});

test('a pasted plugin is written with its files, none of which can replace its manifest', async () => {
  start();
  // Covers a leading slash, a backslash and an attempt to supply a second manifest with another
  // id.
  const files = { '/skills/a.md': skillText('a'), 'skills\\b.md': skillText('b'), 'plugin.json': '{ "id": "other" }' };
  expect(await desktop.call(plugins.installFromManifest, { id: 'p', author: '' }, files)).toEqual({ id: 'p' });
  const written = readJsonFile(inData('plugins/p/plugin.json'));
  // The empty author is left out, and the version is the default for pasted manifests, not the
  // '0.0.0' used when a manifest is read.
  expect(written).toEqual({ id: 'p', name: 'p', description: '', version: '0.1.0' });
  expect(await skillIds()).toEqual(['p:a', 'p:b']);
});

// In the three cases refused by the file check, a valid 'a.md' comes first, which would remain if
// files were written while they are checked. The last case passes the checks and fails during
// writing, so it tests the clean-up of the new folder.
test.each<[Fields, Fields, string]>([
  [{ id: '../p' }, {}, 'Manifest id must be kebab-case (a-z, 0-9, -)'],
  [{ id: 'p', name: 5 }, {}, 'Manifest name must be text'],
  [{ id: 'p' }, { 'a.md': '', 'skills/../../x.md': '' }, 'Refusing to write parent-escape path: skills/../../x.md'],
  [{ id: 'p' }, { 'a.md': '', '/': '' }, 'Path escapes plugin dir: /'],
  [{ id: 'p' }, { 'a.md': '', 'b.md': {} }, 'File content must be text: b.md'],
  [{ id: 'p' }, { a: '', 'a/b': '' }, 'EEXIST'],
])('the refused plugin %j with %j leaves nothing behind', async (manifest, files, error) => {
  start();
  await expect(desktop.call(plugins.installFromManifest, manifest, files as never)).rejects.toThrow(error);
  expect(readdirSync(getPluginsRoot())).toEqual([]);
});

test('a folder is installed as an editable copy, without what its links reach outside or in circles', async () => {
  start();
  const source = folderWith({ 'plugin.json': '{ "id": "p" }', 'a/x.txt': '', 'b/y.txt': '' });
  // Read and execute without write permission, to see whether the copy becomes editable.
  writeFiles(source, { 'run.sh': '' }, 0o555);
  // a/b and b/a lead into each other, a/up leads to the source itself, secret leads outside and
  // broken leads nowhere.
  const links = { 'a/b': '../b', 'b/a': '../a', 'a/up': '..', secret: folderWith({ key: '' }), broken: 'nowhere' };
  for (const [link, target] of Object.entries(links)) symlinkSync(target, join(source, link));

  // The spaces around the path must be trimmed before it is used.
  expect(await desktop.call(plugins.installFromDirectory, ` ${source} `)).toEqual({ id: 'p' });
  const copied = readdirSync(inData('plugins/p'), { recursive: true }).sort().join(' ');
  // Links inside the source are copied as real folders, but one that leads back to a folder on its
  // own path is left out: a/b holds y.txt and no further a.
  expect(copied).toBe('a a/b a/b/y.txt a/x.txt b b/a b/a/x.txt b/y.txt plugin.json run.sh');
  // The owner gains write permission and keeps the right to execute.
  expect(statSync(inData('plugins/p/run.sh')).mode & 0o700).toBe(0o700);
  await expect(desktop.call(plugins.installFromDirectory, source)).rejects.toThrow('Plugin "p" already installed');
  await expect(desktop.call(plugins.installFromDirectory, join(source, 'a'))).rejects.toThrow('Missing or invalid');
});

test('plugins that are put into the folder by hand come and go', async () => {
  await startWatching(manifestsOf('a'));
  // Gives the ids in the latest announcement, or undefined as long as there has been none.
  const announced = () =>
    desktop
      .received(plugins.onChanged)
      .at(-1)
      ?.map(({ manifest }) => manifest.id);
  // Renamed into place, so that the watcher finds it whole.
  renameSync(folderWith({ 'plugin.json': '{ "id": "b" }' }), inData('plugins/b'));
  // Polled, because the announcement waits until the files are stable and the events have been
  // gathered.
  await expect.poll(announced).toEqual(['a', 'b']);
  rmSync(inData('plugins/a'), { recursive: true });
  await expect.poll(announced).toEqual(['b']);
});
