// Keeps the skills in memory, in step with the user's folder and the enabled plugins.

import { existsSync, mkdirSync } from 'node:fs';
import { join, relative } from 'node:path';
import { type Off, type SkillRecord, skills } from '#bridge';
import { perRun } from '#platform';
import { copyMissingTree, ifReadable, push, resourcePath, userDataPath, watchFolder } from '#services/base';
import { enabledPluginRoots, subscribeToPluginChanges } from '../plugins/loader';
import { LOG_TAG, parseSkillFile, readSkillFolder } from './skill-files';

const FOLDER_NAME = 'skills';
const WRITE_STABLE_MS = 150;

const loader = perRun(() => ({
  userSkills: new Map<string, SkillRecord>(),
  pluginSkills: new Map<string, SkillRecord>(),
  isSeeded: false,
  /** Empty while the loader is not running. */
  stoppers: [] as Off[],
}));

export function initializeSkillLoader(): void {
  const { userSkills, pluginSkills, stoppers } = loader();
  if (stoppers.length > 0) return;
  // First, so that the plugins' skills do not depend on the user's folder.
  stoppers.push(subscribeToPluginChanges(rescanPluginSkills));
  const folder = getSkillsDir();
  try {
    for (const skill of readSkillFolder(folder)) storeUserSkill(skill);
  } catch (error) {
    console.error(`${LOG_TAG} initial scan failed:`, error);
  }
  const onReady = () =>
    console.log(
      `${LOG_TAG} watching ${folder} (${userSkills.size} user skills, ${pluginSkills.size} plugin skills loaded)`,
    );
  const onChange = (_change: unknown, path: string) => reloadUserSkill(path);
  stoppers.push(watchFolder(folder, { logTag: LOG_TAG, stableMs: WRITE_STABLE_MS, onReady, onChange }));
  rescanPluginSkills();
}

export function shutdownSkillLoader(): void {
  const { userSkills, pluginSkills, stoppers } = loader();
  for (const stop of stoppers.splice(0)) stop();
  userSkills.clear();
  pluginSkills.clear();
  loader().isSeeded = false;
}

/** The user's folder. The first call installs the shipped skills that it lacks. */
export function getSkillsDir(): string {
  const folder = userDataPath(FOLDER_NAME);
  if (loader().isSeeded) return folder;
  mkdirSync(folder, { recursive: true });
  copyMissingTree(resourcePath(FOLDER_NAME), folder, LOG_TAG);
  loader().isSeeded = true;
  return folder;
}

/** By name; among equal names the user's come first. */
export function listSkills(): SkillRecord[] {
  const { userSkills, pluginSkills } = loader();
  return [...userSkills.values(), ...pluginSkills.values()].sort((a, b) => a.name.localeCompare(b.name));
}

export function getSkill(id: string): SkillRecord | undefined {
  return loader().userSkills.get(id) ?? loader().pluginSkills.get(id);
}

/** The first of `slug`, `slug`-2, `slug`-3 and so on that no skill, file or folder of the user has. */
export function uniqueId(slug: string): string {
  let id = slug;
  for (let number = 2; isTaken(id); number++) id = `${slug}-${number}`;
  return id;
}

function isTaken(id: string): boolean {
  const path = join(getSkillsDir(), id);
  return existsSync(path) || existsSync(`${path}.md`) || getSkill(id) !== undefined;
}

/**
 * Goes by what is at the path now, and not by what the watcher says happened: a file that is replaced by renaming can
 * be reported as removed, and the interface would switch its skill off. A file that is broken keeps the skill it had.
 */
export function reloadUserSkill(path: string): void {
  const { userSkills } = loader();
  if (existsSync(path)) {
    const skill = parseSkillFile(path, getSkillsDir());
    if (!skill) return;
    storeUserSkill(skill);
  } else {
    const gone = [...userSkills.values()].find(({ filePath }) => filePath === path);
    if (!gone) return;
    userSkills.delete(gone.id);
  }
  broadcast();
}

function storeUserSkill(skill: SkillRecord): void {
  const shippedPath = join(resourcePath(FOLDER_NAME), relative(getSkillsDir(), skill.filePath));
  loader().userSkills.set(skill.id, existsSync(shippedPath) ? { ...skill, bundled: true } : skill);
}

export function rescanPluginSkills(): void {
  const { pluginSkills } = loader();
  pluginSkills.clear();
  for (const { pluginId, rootPath } of enabledPluginRoots()) {
    for (const skill of ifReadable(() => readSkillFolder(join(rootPath, FOLDER_NAME))) ?? []) {
      const id = `${pluginId}:${skill.id}`;
      pluginSkills.set(id, { ...skill, id, pluginId });
    }
  }
  broadcast();
}

function broadcast(): void {
  push(skills.onChanged, listSkills());
}
