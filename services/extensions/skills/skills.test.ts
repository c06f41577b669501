/*
 * Runs the skill loader, its request handlers and the `skill_open` tool together on real files.
 * Most tests write a tree of files, start the loaders and then act through `desktop.call`, as the
 * interface would, or through the folder itself. Results are read from the answers, from the
 * loader's memory, from the disk and from the lists broadcast on `skills.onChanged`. A repeated
 * `start` within a test stands for a restart, so what is found after it must have come from the
 * disk.
 */
import { lstatSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { plugins, type SkillInput, skills } from '#bridge';
import { readSetting } from '#services/settings';
import { writeFiles } from '#tests/temp';
import { folderWith, skillText, useLoaders } from '../fixtures/loaders';
import { getSkill, reloadUserSkill } from './loader';
import { skillOpenTool } from './open-tool';
import { readSkillText } from './skill-files';

const { desktop, start, startWatching, ship, inData, skillIds } = useLoaders();
const input = (name: string, more?: Partial<SkillInput>) => ({ name, description: '', content: 'Text', ...more });
const ACME = { 'plugins/acme/plugin.json': '{ "id": "acme" }', 'plugins/acme/skills/fix/skill.md': skillText('Fix') };

test('markdown files with a name become skills, at any depth', async () => {
  start({
    'skills/team/review/SKILL.md':
      '\uFEFF---\r\nname: " A "\r\nallowed-tools: [" read ", 3]\r\nmodel: m\r\ndisable-model-invocation: true\r\n---\r\nOne\r\ntwo\r\n',
    'skills/team/review/reference.md': '# Notes',
    'skills/flat.md': '---\nname: B\nallowedTools: read\nallowed-tools: [grep]\nauto-invoke: true\n---\n',
    'skills/broken.md': '---\nname: [\n---\nText',
    'skills/number.md': skillText('7'),
    'skills/notes.txt': skillText('Notes'),
  });
  const common = { description: '', enabled: false };
  // `review` is named after its folder, since its file is a skill.md in another letter case. Its
  // tools lose the 3, which is no text, and `disable-model-invocation: true` turns into
  // `autoInvoke: false`. In `flat` the key `allowedTools` hides `allowed-tools` although its plain
  // text yields no tools, so the record has none.
  expect(await desktop.call(skills.list)).toEqual([
    {
      ...common,
      id: 'review',
      name: 'A',
      content: 'One\ntwo',
      filePath: inData('skills/team/review/SKILL.md'),
      allowedTools: ['read'],
      model: 'm',
      autoInvoke: false,
      supportingFiles: ['reference.md'],
    },
    { ...common, id: 'flat', name: 'B', content: '', filePath: inData('skills/flat.md'), autoInvoke: true },
  ]);
});

test("the coding mode's skills are shipped; an edit survives a restart and a deleted one returns", async () => {
  ship();
  start();
  await desktop.call(skills.update, 'plan', input('plan', { content: 'Mine' }));
  await desktop.call(skills.delete, 'verify');
  // Copies the shipped skills again, but only those the folder lacks: `verify` returns, while the
  // edited `plan` is left alone.
  start();
  expect(await skillIds()).toEqual(expect.arrayContaining(readSetting('agenticCodingSkills')));
  expect(getSkill('plan')?.content).toBe('Mine');
});

test('a new skill gets a free id, and has the same one after a restart', async () => {
  // Its id is `deep` although no `deep.md` lies directly in the skills folder. Only the look into
  // the loaded skills can therefore give the later "Deep" the id `deep-2`.
  start({ 'skills/team/deep.md': skillText('Deep') });
  const create = (name: string, more?: Partial<SkillInput>) => desktop.call(skills.create, input(name, more));
  const inFolder = await create('Code Review!', { directoryMode: true, scaffoldReference: true, autoInvoke: false });
  expect(inFolder).toMatchObject({ id: 'code-review', supportingFiles: ['reference.md'], autoInvoke: false });
  const ids = [];
  // One after the other, because each id depends on the files already written: `code-review` is
  // taken by the folder above, then `code-review-2` by the first file. The Japanese name leaves an
  // empty slug and falls back to `skill`.
  for (const name of ['Code Review!', 'code review', '日本語', 'Deep']) ids.push((await create(name)).id);
  expect(ids).toEqual(['code-review-2', 'code-review-3', 'skill', 'deep-2']);
  await expect(create(' ')).rejects.toThrow('Skill name is required');
  await expect(create('Empty', { content: undefined })).rejects.toThrow('Skill content is required');

  start();
  // An exact comparison, so it also shows that the two refused requests left no file behind.
  expect((await skillIds()).sort()).toEqual([...ids, 'code-review', 'deep'].sort());
});

test('saving keeps the id, the link and the keys that the form does not know, and shows at once', async () => {
  const front = 'name: Old\nlicense: MIT\nmodel: m\nallowed-tools: [read]\ndisable-model-invocation: true';
  const file = join(folderWith({ 'mine.md': `---\n${front}\n---\nOld` }), 'mine.md');
  // The first start provides the skills folder that the link is put into; the second loads the
  // link.
  start(ACME);
  symlinkSync(file, inData('skills/linked.md'));
  start();
  // The content opens with a front matter fence on purpose: it must come back as body text and not
  // be read as fields.
  await desktop.call(skills.update, 'linked', input('New: "one"', { content: '---\nNew', allowedTools: [] }));
  expect(getSkill('linked')).toMatchObject({ name: 'New: "one"', content: '---\nNew' });
  // The input clears the model and the tools. Had `allowed-tools` or `disable-model-invocation`
  // stayed in the file, the next read would bring the old values back. Only `license`, which the
  // input does not know, is kept.
  expect(readSkillText(file).data).toEqual({ name: 'New: "one"', license: 'MIT', description: '' });
  expect(lstatSync(inData('skills/linked.md')).isSymbolicLink()).toBe(true);
  await expect(desktop.call(skills.update, 'linked', input(''))).rejects.toThrow('Skill name is required');
  // The refused save must not have touched the file, since the input is checked before anything is
  // written.
  expect(readFileSync(file, 'utf8')).toContain('New');

  await desktop.call(skills.update, 'acme:fix', input('Fix', { content: 'Edited' }));
  expect(getSkill('acme:fix')).toMatchObject({ content: 'Edited', pluginId: 'acme' });
  await desktop.call(skills.delete, 'acme:fix');
  expect(await skillIds()).toEqual(['linked']);
  await expect(desktop.call(skills.delete, 'acme:fix')).rejects.toThrow('Skill not found: acme:fix');
});

test('the list follows the folder, and only the loss of its own file removes a skill', async () => {
  // Two files of the same name: the one in the root is a skill with the id `reference`, the one in
  // `a` has no name and is none.
  await startWatching({ 'skills/reference.md': skillText('Reference'), 'skills/a/reference.md': 'Notes' });
  const announced = () =>
    desktop
      .received(skills.onChanged)
      .at(-1)
      ?.map(({ name }) => name);
  rmSync(inData('skills/a/reference.md'));
  // Called directly, without waiting for the watcher. Records are matched by full path, so the
  // skill `reference` must outlast the loss of its namesake.
  reloadUserSkill(inData('skills/a/reference.md'));
  // Both rounds write the same file, so the second replaces the record under the id `a` and does
  // not add a third skill.
  for (const name of ['New', 'Edited']) {
    writeFiles(inData('skills'), { 'a/skill.md': skillText(name) });
    await expect.poll(announced).toEqual([name, 'Reference']);
  }
  // Removes the folder as a whole, yet the loader has to hear of `a/skill.md` itself, because the
  // folder's path matches no record.
  rmSync(inData('skills/a'), { recursive: true });
  await expect.poll(announced).toEqual(['Reference']);
});

test("skill_open takes the user's skill before a plugin's, and says why it opens none", async () => {
  start({ ...ACME, 'skills/mine.md': skillText('Fix', 'Mine'), 'skills/empty.md': skillText('Empty', '') });
  const open = (name: string) => skillOpenTool.handler({ name }, {});
  const failure = (error: string) => ({ result: JSON.stringify({ error }), status: 'error' });
  // Both skills are called "Fix" and compare as equal, so the sort leaves the user's in front. The
  // plugin's is still reached by its id in the next line.
  expect(await open(' Fix ')).toBe('{"name":"Fix","content":"Mine"}');
  expect(await open('acme:fix')).toBe('{"name":"Fix","content":"Text"}');
  expect(await open('')).toEqual(failure('skill_open requires a "name".'));
  // Matches by id, as the name is "Empty" and names are compared with their letter case.
  expect(await open('empty')).toEqual(failure('Skill "empty" has no loadable body.'));
  await desktop.call(plugins.disable, 'acme');
  expect(await open('acme:fix')).toEqual(failure('No active skill named "acme:fix".'));
});
