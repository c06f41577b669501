/*
 * Checks how bundles are found and imported as plugins, and how a plugin's skill is ejected into
 * the user's own skills. The tests lay out real files in temporary folders, call the app through
 * `desktop`, and compare both its answers and the folders it leaves behind. The last one calls
 * `replaceFolder` directly, to make a replacement fail halfway.
 */
import { readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ccImport, plugins, skills } from '#bridge';
import { type Files, tempFolder, writeFiles } from '#tests/temp';
import { folderWith, skillText, useLoaders } from '../fixtures/loaders';
import { replaceFolder } from '../folders';
import { getSkill } from '../skills/loader';
import { BUNDLE_DESCRIPTION_FILE } from './discover';

const { desktop, start, inData, skillIds } = useLoaders();
const bundleAt = (folder: string, name: string) => ({
  [join(folder, BUNDLE_DESCRIPTION_FILE)]: JSON.stringify({ name }),
});
const bundleWith = (name: string, files: Files) => folderWith({ ...bundleAt('', name), ...files });
const install = (sourcePath: string, overwrite?: boolean) => desktop.call(ccImport.install, { sourcePath, overwrite });

test('bundles are found two levels down, once each, and not inside one another', async () => {
  // Empty folders keep bundles from the machine's own home out of the answer.
  for (const variable of ['HOME', 'APPDATA']) vi.stubEnv(variable, tempFolder());
  onTestFinished(() => void vi.unstubAllEnvs());
  const root = folderWith({
    ...bundleAt('z', 'A'),
    ...bundleAt('z/inner', 'Hidden'),
    ...bundleAt('y/two', 'B'),
    ...bundleAt('x/two/three', 'Too deep'),
    ...bundleAt('w', ' '),
    'z/manifest.json': JSON.stringify({ skills: [null, { name: 'Docs', enabled: false }] }),
    'z/skills/docs/SKILL.md': skillText('Docs'),
    'z/skills/docs/scripts/run.py': '',
    'z/skills/plain/skill.md': 'Text',
    'z/skills/assets/logo.svg': '',
  });
  // `y/two` is reached from two roots but listed once. `z/inner` lies inside a bundle,
  // `x/two/three` is a level too deep and `w` has a blank name, so none of them appears. A missing
  // or empty root is no error.
  const found = await desktop.call(ccImport.discover, { extraRoots: [root, join(root, 'y'), join(root, 'gone'), ''] });
  expect(found).toMatchObject([{ pluginName: 'A', version: '0.0.0' }, { sourcePath: join(root, 'y/two') }]);
  // The manifest turns `Docs` off by its name, and its null entry does no harm. `assets` has no
  // skill file and is left out.
  expect(found[0]?.skills).toEqual([
    { slug: 'docs', name: 'Docs', description: '', enabled: false, supportingFileCount: 1 },
    { slug: 'plain', name: 'plain', description: '', enabled: true, supportingFileCount: 0 },
  ]);
});

test('what an import calls imported is listed, and stays away once deleted', async () => {
  start();
  // Nothing in `!!` can serve as an id, so the plugin becomes `cc-plugin`.
  const source = bundleWith('!!', {
    'skills/docs/SKILL.md': skillText('Docs'),
    'skills/nameless/SKILL.md': 'Text',
    'skills/broken/SKILL.md': '---\nname: [\n---\nText',
    'shared.txt': 'Shared',
  });
  // Three links, three outcomes: a file within the bundle is copied, the link back to the bundle
  // itself is left out, and a skill that leads outside is skipped.
  symlinkSync(join(source, 'shared.txt'), join(source, 'skills/docs/shared.txt'));
  symlinkSync(source, join(source, 'skills/docs/all'));
  symlinkSync(folderWith({ 'SKILL.md': skillText('Outside') }), join(source, 'skills/outside'));

  expect(await install(source)).toMatchObject({ skillsImported: ['docs', 'nameless'], skipped: ['broken', 'outside'] });
  expect(await skillIds()).toEqual(['cc-plugin:docs', 'cc-plugin:nameless']);
  expect(readdirSync(inData('plugins/cc-plugin/skills/docs'))).toEqual(['shared.txt', 'skill.md']);
  await desktop.call(skills.delete, 'cc-plugin:docs');
  expect(await skillIds()).toEqual(['cc-plugin:nameless']);
  // Only an import that overwrites brings the deleted skill back.
  await install(source, true);
  expect(await skillIds()).toEqual(['cc-plugin:docs', 'cc-plugin:nameless']);
});

test('overwriting spares a plugin that only has the same id', async () => {
  start();
  await desktop.call(plugins.installFromManifest, { id: 'docs' }, { 'skills/mine.md': skillText('Mine') });
  // `A B` gets the id `a-b`, the same as `A-B` below. An equal id is not enough for overwriting:
  // the plugin must come from the same bundle.
  await install(bundleWith('A B', { 'skills/first/SKILL.md': skillText('First') }));
  await expect(install(bundleWith('Docs', {}), true)).rejects.toThrow(
    'Plugin "docs" was not imported from this bundle',
  );
  await expect(install(bundleWith('A-B', {}), true)).rejects.toThrow('Plugin "a-b" was not imported from this bundle');
  expect(await skillIds()).toEqual(['a-b:first', 'docs:mine']);
});

test("an ejected skill is one file in a folder of its own, and hides none of the user's", async () => {
  start({
    'plugins/acme/plugin.json': '{ "id": "acme" }',
    'plugins/acme/skills/docs/SKILL.md': skillText('Docs'),
    'plugins/acme/skills/docs/reference.md': 'Notes',
    'plugins/acme/skills/plan.md': skillText('Theirs'),
    'plugins/acme/README.md': skillText('Outside'),
    'skills/plan.md': skillText('Mine'),
  });
  const eject = async (skillSlug: string, overwrite?: boolean) =>
    (await desktop.call(ccImport.eject, { pluginId: 'acme', skillSlug, overwrite })).userSkillSlug;
  // The calls run one after another, so each sees the names already taken. `plan` is the user's
  // own skill, which is why even `overwrite` gives way to `plan-ejected`.
  const slugs = [await eject('docs'), await eject('docs'), await eject('docs'), await eject('plan', true)];
  expect(slugs).toEqual(['docs', 'docs-ejected', 'docs-ejected-2', 'plan-ejected']);
  expect([getSkill('plan')?.name, getSkill('plan-ejected')?.name]).toEqual(['Mine', 'Theirs']);

  writeFiles(inData('skills/docs'), { 'skill.md': skillText('Edited'), 'more.txt': '' });
  // `docs` came from an ejection, so it may be overwritten. The folder is replaced whole:
  // `more.txt` goes and `reference.md` returns.
  expect(await eject('docs', true)).toBe('docs');
  expect(readdirSync(inData('skills/docs'))).toEqual(['reference.md', 'skill.md']);
  expect(getSkill('docs')?.name).toBe('Docs');
  // `../README` names a real skill text outside the skills folder, and `../skills/docs` leads back
  // to a real skill. Both are refused all the same.
  for (const slug of ['../README', '../skills/docs', '..', 'gone']) {
    await expect(eject(slug)).rejects.toThrow(`Skill not found in plugin: ${slug}`);
  }
});

test('when the new folder cannot take its place, the old one is back', () => {
  const home = folderWith({ 'root/a/old.txt': 'Old' });
  // The callback deletes the folder it should fill, so there is nothing to move into place once
  // the old one has been set aside.
  const replace = () =>
    replaceFolder(join(home, 'root/a'), { create: 'Not made', remove: '' }, (fresh) =>
      rmSync(fresh, { recursive: true }),
    );
  expect(replace).toThrow('Not made: ENOENT');
  expect(readFileSync(join(home, 'root/a/old.txt'), 'utf8')).toBe('Old');
  // Nothing temporary stays behind next to `root`.
  expect(readdirSync(home)).toEqual(['root']);
});
