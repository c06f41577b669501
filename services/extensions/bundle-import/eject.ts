import { existsSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { CcEjectResult } from '#bridge';
import { isDirectorySafe } from '#services/base';
import { copyEntries, failingAs, listTree, namesIn, replaceFolder } from '../folders';
import { getSkillsDir, reloadUserSkill, uniqueId } from '../skills/loader';
import { findSkillFile, isSkillFileName, SKILL_FILE } from '../skills/skill-files';

const FAILURES = { create: 'Failed to copy skill', remove: 'Failed to remove existing user skill' };

/** Copies a plugin's skill into a folder among the user's own. */
export function ejectCcSkill(pluginRoot: string, slug: string, overwrite: boolean): CcEjectResult {
  if (!isDirectorySafe(pluginRoot)) throw new Error(`Plugin root not found: ${pluginRoot}`);
  const pluginSkills = join(pluginRoot, 'skills');
  const isFolderSkill = findSkillFile(join(pluginSkills, slug)) !== undefined;
  const source = join(pluginSkills, isFolderSkill ? slug : `${slug}.md`);
  const entries = isPlainName(slug) && existsSync(source) ? listTree(source, pluginRoot) : [];
  if (entries.length === 0) throw new Error(`Skill not found in plugin: ${slug}`);

  const userSkillSlug = chooseSlug(slug, overwrite);
  const target = join(getSkillsDir(), userSkillSlug);
  replaceFolder(target, FAILURES, (folder) =>
    failingAs(FAILURES.create, () => {
      copyEntries(source, isFolderSkill ? folder : join(folder, SKILL_FILE), entries);
      keepOneSkillFile(folder);
    }),
  );
  const userSkillPath = join(target, SKILL_FILE);
  reloadUserSkill(userSkillPath);
  return { userSkillSlug, userSkillPath };
}

const isPlainName = (slug: string) => slug !== '.' && slug !== '..' && slug === basename(slug) && !slug.includes('\\');

/** Overwriting replaces only a folder. Beside a user's single file of that id, one of the two would be hidden. */
function chooseSlug(slug: string, overwrite: boolean): string {
  const isReplaced = overwrite && isDirectorySafe(join(getSkillsDir(), slug));
  return isReplaced || uniqueId(slug) === slug ? slug : uniqueId(`${slug}-ejected`);
}

/** Of several spellings the loader shows the last. From any other, a deleted skill would come back. */
function keepOneSkillFile(folder: string): void {
  const [shown, ...others] = namesIn(folder).filter(isSkillFileName).reverse();
  if (!shown) throw new Error(`its ${SKILL_FILE} lies outside the plugin`);
  for (const name of others) rmSync(join(folder, name));
  renameSync(join(folder, shown), join(folder, SKILL_FILE));
}
