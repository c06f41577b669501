/*
 * Checks how slash command files are read, kept in step with the folder and the plugins, and
 * filled in as prompts. The template is tested by itself; the other tests start the real loader on
 * a temporary folder and look at the handlers' answers or at the last list broadcast.
 */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { slash } from '#bridge';
import { resourcePath } from '#services/base';
import { useDesktop } from '#tests/desktop';
import { tempFolder, writeFiles } from '#tests/temp';
import * as plugins from '../plugins/loader';
import { registerSlashHandlers } from './handlers';
import { initializeSlashCommandLoader, shutdownSlashCommandLoader } from './loader';
import { interpolateSlashBody } from './template';

const desktop = useDesktop();
let folder: string;
beforeEach(() => {
  folder = join(desktop.userData, 'slash-commands');
  registerSlashHandlers();
  // Vitest runs the returned function after each test. Without the shutdown, the next start would
  // return early, because the loader still holds its stoppers.
  return () => {
    shutdownSlashCommandLoader();
    vi.restoreAllMocks();
  };
});

function startWithOnly(files: Record<string, string>): void {
  // An empty resource folder means that no shipped commands are copied in. It has to be set before
  // the loader starts, as the copying happens there.
  desktop.app.paths.resources = tempFolder();
  writeFiles(folder, files);
  initializeSlashCommandLoader();
}

const prompt = async (name: string, rest?: string) => (await desktop.call(slash.resolve, { name, rest })).prompt;
const announced = () =>
  desktop
    .received(slash.onChanged)
    .at(-1)
    ?.map(({ name }) => name);

// In the first row `{{arg7}}` has no word and becomes empty, while `{{unknown}}` stays as written.
// The next rows show that typed text is inserted literally: `$&` is no replacement pattern, and a
// typed `{{arg2}}` is not filled in turn.
test.each([
  ['{{ target }}|{{mode}}|{{arg3}}|{{arg7}}|{{unknown}}', '  api   fast extra ', 'api|fast|extra||{{unknown}}'],
  ['{{args}} {{constructor}}', '$& $1', '$& $1 {{constructor}}'],
  ['{{args}}', ' {{arg2}}  b ', '{{arg2}}  b'],
  ['{{args}}|{{target}}', '', '|'],
])('fills %s with "%s"', (body, rest, filled) => {
  expect(interpolateSlashBody({ body, args: ['target', 'mode'] }, rest)).toBe(filled);
});

test('files become commands, and bad ones are passed over', async () => {
  startWithOnly({
    'plain.md': 'Just text',
    'Deploy.MD': '\uFEFF---\r\nname: Ship It\r\nargs: [" to ", 3, ""]\r\nhidden: true\r\n---\r\nShip\r\nto {{to}}\r\n',
    'empty.md': '---\nname: empty\n---\n',
    'broken.md': '---\nname: [\n---\nText',
    '.md': 'Text',
    'notes.txt': 'Text',
    'folder.md/deep.md': 'Text',
  });
  // `Deploy.MD` is hidden and so appears only in the full list below. `.md` leaves an empty name,
  // and `folder.md` is a folder, which is not searched.
  expect(await desktop.call(slash.list)).toMatchObject([{ name: 'plain', body: 'Just text', source: 'user' }]);
  expect((await desktop.call(slash.listAll)).map(({ name }) => name)).toEqual(['plain', 'ship it']);
  // The declared arguments shrink to `to`, because the 3 and the empty text are dropped, so the
  // first word fills `{{to}}`.
  expect(await prompt('SHIP IT', 'test')).toBe('Ship\nto test');
  await expect(prompt('Empty')).rejects.toThrow('Unknown slash command: Empty');
  await expect(prompt(7 as never)).rejects.toThrow('name required');
});

test('the shipped commands all load; an edit survives a restart and a deleted one returns', async () => {
  initializeSlashCommandLoader();
  shutdownSlashCommandLoader();
  expect(await desktop.call(slash.list)).toEqual([]);
  writeFiles(folder, { 'review.md': '---\ndescription: Mine\n---\nMine: {{args}}' });
  rmSync(join(folder, 'explain.md'));
  initializeSlashCommandLoader();

  const commands = await desktop.call(slash.list);
  // Compared with the shipped folder itself, so the deleted `explain.md` must be back, and a
  // shipped file that does not load fails the test.
  expect(commands.map(({ name }) => `${name}.md`)).toEqual(readdirSync(resourcePath('slash-commands')).sort());
  expect(commands.filter(({ description, body }) => !description || !body.includes('{{args}}'))).toEqual([]);
  expect(await prompt('review', 'a')).toBe('Mine: a');
});

test('a command is added, renamed and removed with its file', async () => {
  const log = vi.spyOn(console, 'log');
  startWithOnly({});
  // The loader logs this line once the watcher is ready, and the writes below wait for it.
  await expect.poll(() => log.mock.calls.join()).toContain('watching');
  // Commands are keyed by name, so the second round must also drop `old`, which came from the same
  // file.
  for (const name of ['old', 'renamed']) {
    writeFiles(folder, { 'a.md': `---\nname: ${name}\n---\nText` });
    await expect.poll(announced).toEqual([name]);
  }
  rmSync(join(folder, 'a.md'));
  await expect.poll(announced).toEqual([]);
});

test("a plugin's commands come and go with it, behind the user's of the same name", async () => {
  const rootPath = tempFolder();
  writeFiles(rootPath, { 'slash-commands/lint.md': 'Theirs', 'slash-commands/fix.md': 'Fix' });
  const roots = vi.spyOn(plugins, 'enabledPluginRoots');
  roots.mockReturnValue([
    { pluginId: 'bare', rootPath: tempFolder() },
    { pluginId: 'acme', rootPath },
  ]);
  const subscribe = vi.spyOn(plugins, 'subscribeToPluginChanges');
  startWithOnly({ 'mine.md': '---\nname: acme:lint\n---\nMine' });
  // Both commands named `acme:lint` are listed, but resolving the name finds the user's.
  expect(announced()).toEqual(['acme:fix', 'acme:lint', 'acme:lint']);
  expect([await prompt('acme:fix'), await prompt('acme:lint')]).toEqual(['Fix', 'Mine']);

  roots.mockReturnValue([]);
  // Calls the function that the loader subscribed with, as a plugin change would.
  subscribe.mock.lastCall![0]();
  expect(announced()).toEqual(['acme:lint']);
});
