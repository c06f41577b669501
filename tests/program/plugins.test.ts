// Plugins, imported bundles, skills and commands in the real program, with a model that reads a skill.

import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ccImport, chat, conversation, mcp, plugins, settings, skills, slash, tools } from '#bridge';
import { isAlive } from '#tests/commands';
import { revealDialogs } from '#tests/dialogs';
import { localServer } from '#tests/mcp';
import { keylessUserData } from '#tests/program';
import { startScriptedProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';
import { tempFolder, writeFiles } from '#tests/temp';

test('a plugin brings a skill, a command and a connector that waits for approval, and takes them away', async () => {
  // The connector's server writes its process id to this file when it starts, so the file's
  // absence shows that it has not run.
  const [userData, pidFile] = [keylessUserData(), join(tempFolder(), 'pid')];
  writeFiles(join(userData, 'plugins/acme'), {
    'plugin.json': '{ "id": "acme" }',
    'skills/commit.md': '---\nname: Commit\ndescription: How we commit\n---\nKeep subjects short.',
    'slash-commands/lint.md': '---\nargs: [target, mode]\n---\n{{ target }}|{{mode}}|{{arg3}}|{{arg7}}|{{unknown}}',
    'connectors.json': JSON.stringify([localServer('db', { pidFile })]),
  });
  const [program, provider] = await Promise.all([launchProgram({ userData }), startScriptedProvider({ strict: true })]);
  onTestFinished(() => provider.close());
  await revealDialogs(program.page);
  // Gathers ids from four lists in a fixed order: skills, commands, connectors with their status,
  // then tools. Comparing the whole array thus also shows what has not appeared yet.
  async function brought(): Promise<string[]> {
    const all = [
      ...(await program.call(skills.list)).map(({ id }) => id),
      ...(await program.call(slash.list)).map(({ name }) => name),
      ...(await program.call(mcp.list)).map(({ id, status }) => `${id} ${status}`),
      ...(await program.call(tools.list)).map(({ id }) => id),
    ];
    return all.filter((name) => name.startsWith('acme'));
  }

  // The connector is listed but not connected, and therefore no tool of it is in the list.
  await expect.poll(brought).toEqual(['acme:commit', 'acme:lint', 'acme:db disconnected']);
  // The text is split at runs of blanks: 'api' and 'fast' fill the two named arguments and 'extra'
  // is the third by number. The seventh is missing and becomes empty, while a name that was never
  // declared stays as it is written.
  const { prompt } = await program.call(slash.resolve, { name: 'acme:lint', rest: '  api   fast extra ' });
  expect(prompt).toBe('api|fast|extra||{{unknown}}');

  await program.call(settings.set, { ...provider.settings, toolSurface: 'lazy', agenticCodingMode: true });
  const conversationId = (await program.call(conversation.create, provider.model)).id;
  const open = (name: string) => ({ call: 'skill_open', args: { name } });
  // The skill is opened by its name and then by its full id, and both must give the same content.
  provider.script(open('Commit'), open('acme:commit'), 'Done');
  // The id 'gone' belongs to no skill; it must not keep the turn from going through.
  const message = { conversationId, model: provider.model, content: 'Go', activeSkillIds: ['acme:commit', 'gone'] };
  await program.call(chat.send, message);
  const { messages } = provider.chats.at(-1)!;
  const system = String(messages[0]!.content);
  expect(system).toContain('<skill name="Commit" status="available">\nHow we commit\nCall skill_open("Commit")');
  // The plugin's skill stands before the three that the program adds itself. The lookbehind leaves
  // just the names in the matches.
  expect(system.match(/(?<=<skill name=")\w+/g)).toEqual(['Commit', 'plan', 'context', 'verify']);
  const opened = '{"name":"Commit","content":"Keep subjects short."}';
  expect(messages.filter(({ role }) => role === 'tool').map(({ content }) => content)).toEqual([opened, opened]);

  // Listing the connector and running a whole turn have not started its process.
  expect(existsSync(pidFile)).toBe(false);
  const approve = program.page.getByRole('button', { name: 'Run this command' });
  // The reconnect does not settle until the dialog is answered, so the click has to run beside it.
  // Awaiting the call first would wait for ever.
  await Promise.all([program.call(mcp.reconnect, 'acme:db'), approve.click()]);
  await expect.poll(brought).toEqual(['acme:commit', 'acme:lint', 'acme:db connected', 'acme:db__work']);
  // Read before the plugin is disabled, to check afterwards that its process has ended and not
  // just left the lists.
  const pid = Number(readFileSync(pidFile, 'utf8'));
  await program.call(plugins.disable, 'acme');
  await expect.poll(brought).toEqual([]);
  await expect.poll(() => isAlive(pid)).toBe(false);
}, 240_000);

test('a bundle is imported once, and an overwrite that fails half-way leaves the first copy working', async () => {
  const [userData, sourcePath] = [keylessUserData(), tempFolder()];
  // The name 'Code Tools!' becomes the plugin id 'code-tools', and the manifest switches skill b
  // off.
  writeFiles(sourcePath, {
    '.claude-plugin/plugin.json': '{ "name": "Code Tools!" }',
    'manifest.json': '{ "skills": [{ "name": "b", "enabled": false }] }',
    'skills/a/SKILL.md': '---\nname: a\n---\nFirst',
    'skills/b/SKILL.md': '---\nname: b\n---\nFirst',
  });
  const program = await launchProgram({ userData });
  // Reads the installed files anew at each call, so it tells which copy is on disk and not just
  // which skills are registered.
  const imported = async () =>
    (await program.call(skills.list))
      .filter(({ pluginId }) => pluginId === 'code-tools')
      .map(({ filePath, id, autoInvoke }) => [id, autoInvoke, readFileSync(filePath, 'utf8').includes('First')]);
  // Skill b is imported all the same, with `autoInvoke` false; a has no entry in the manifest, so
  // the field is undefined.
  const firstCopy = [
    ['code-tools:a', undefined, true],
    ['code-tools:b', false, true],
  ];

  expect(await program.call(ccImport.install, { sourcePath })).toMatchObject({ skillsImported: ['a', 'b'] });
  expect(await imported()).toEqual(firstCopy);
  // Without `overwrite` a second import changes nothing and says why it was skipped.
  expect(await program.ask(ccImport.install, { sourcePath })).toEqual({
    success: false,
    error: 'Plugin "code-tools" already installed',
    bundleSkippedReason: 'already-installed',
  });

  // Skill a now differs and b cannot be copied, so an overwrite done in place could leave the new
  // a beside a missing b.
  writeFiles(sourcePath, { 'skills/a/SKILL.md': '---\nname: a\n---\nSecond' });
  nestToLongestPath(join(sourcePath, 'skills/b'));
  const failed = await program.ask(ccImport.install, { sourcePath, overwrite: true });
  expect(failed).toEqual({ success: false, error: expect.stringContaining('Failed copying skills tree: ') });
  expect(await imported()).toEqual(firstCopy);
  // The failed attempt also clears its staging folder away.
  expect(readdirSync(userData).filter((name) => name.includes('staging'))).toEqual([]);
});

/** Such a tree cannot be copied to a place with a longer path, not even by root. */
function nestToLongestPath(folder: string, nameLength = 200): void {
  // Folders with 200-letter names are nested until one no longer fits. Then 10-letter names go on
  // from the same folder. As each takes 11 characters with its separator, fewer than that are left
  // in the end.
  const deeper = join(folder, 'd'.repeat(nameLength));
  try {
    mkdirSync(deeper);
  } catch {
    // The second failure comes with the short names, and the condition then ends the recursion.
    if (nameLength > 10) nestToLongestPath(folder, 10);
    return;
  }
  nestToLongestPath(deeper, nameLength);
}
