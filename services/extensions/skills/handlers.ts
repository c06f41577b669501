// Each request brings the list up to date before it answers: the interface reloads at once, the watcher only later.

import { mkdirSync, realpathSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { extensionSlug, type SkillInput, type SkillRecord, skills } from '#bridge';
import { handle, requiredText, writeFileAtomic } from '#services/base';
import { getSkill, getSkillsDir, listSkills, reloadUserSkill, rescanPluginSkills, uniqueId } from './loader';
import { readSkillText, SKILL_FILE, serializeSkill } from './skill-files';

export function registerSkillsHandlers(): void {
  handle(skills.list, listSkills);
  handle(skills.create, createSkill);
  handle(skills.update, updateSkill);
  handle(skills.delete, deleteSkill);
}

function createSkill(input: SkillInput): SkillRecord {
  checkInput(input);
  // A name without usable characters falls back to `skill`. A taken slug gets a number: a second
  // "Code Review!" becomes `code-review-2`.
  const id = uniqueId(extensionSlug(input.name) || 'skill');
  const folder = join(getSkillsDir(), id);
  const filePath = input.directoryMode ? join(folder, SKILL_FILE) : `${folder}.md`;
  if (input.directoryMode) mkdirSync(folder);
  // Written before the reload below, which lists the folder's files into `supportingFiles`. A
  // reference written later would be absent from the returned record.
  if (input.directoryMode && input.scaffoldReference) {
    writeFileAtomic(
      join(folder, 'reference.md'),
      `# Reference notes for ${input.name}\n\nLong-form notes the agent reads only when this skill needs them.\n`,
    );
  }
  writeFileAtomic(filePath, serializeSkill(input));
  reloadUserSkill(filePath);
  // Throws when the reload stored nothing, as happens when the new file does not parse.
  return requireSkill(id);
}

function updateSkill(id: string, input: SkillInput): void {
  const skill = requireSkill(id);
  checkInput(input);
  // A skill that is a link, say into the user's own repository, stays one.
  const path = realpathSync(skill.filePath);
  // The present front matter is read before the file is replaced, so that keys the input does not
  // have survive.
  writeFileAtomic(path, serializeSkill(input, readSkillText(path).data));
  // Takes the record's own path and not the resolved one, because the id comes from the file name:
  // a link `linked.md` to `mine.md` must stay `linked`.
  reload(skill);
}

function deleteSkill(id: string): void {
  const skill = requireSkill(id);
  // With `force`, a file that is already gone is no error, and the reload still drops its record.
  rmSync(skill.filePath, { force: true });
  reload(skill);
}

function checkInput(input: SkillInput): void {
  requiredText(input?.name, 'Skill name');
  if (typeof input.content !== 'string') throw new Error('Skill content is required');
}

function requireSkill(id: string): SkillRecord {
  const skill = getSkill(id);
  if (!skill) throw new Error(`Skill not found: ${id}`);
  return skill;
}

function reload({ pluginId, filePath }: SkillRecord): void {
  // A plugin's skill is stored under `pluginId:id`. Reloading it by path would put it among the
  // user's skills, under the bare id.
  if (pluginId) rescanPluginSkills();
  else reloadUserSkill(filePath);
}
