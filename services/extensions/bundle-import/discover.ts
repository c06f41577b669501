// Finds skill bundles on the user's disk. Whatever cannot be read counts as absent.

import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { CcBundleSkill, CcPluginBundle } from '#bridge';
import { ifReadable, isRecord, listOf, trimmedText } from '#services/base';
import { jsonIn, listTree, subfoldersOf } from '../folders';
import { findSkillFile, isSkillFileName, readSkillText } from '../skills/skill-files';

export const BUNDLE_DESCRIPTION_FILE = '.claude-plugin/plugin.json';
/**
 * With 2, a root, its subfolders and theirs are tried: a bundle at `root/a/b` is found, one at
 * `root/a/b/c` is not.
 */
const SEARCH_DEPTH = 2;

/** By name. */
export function discoverCcPlugins(extraRoots: string[]): CcPluginBundle[] {
  const found = [...defaultCcSkillPluginRoots(), ...extraRoots].flatMap((root) => discoverInRoot(root, SEARCH_DEPTH));
  // Keyed by path, so a folder reached from two roots is listed once. Bundles of the same name in
  // different folders both stay.
  const distinct = new Map(found.map((bundle) => [bundle.sourcePath, bundle]));
  return [...distinct.values()].sort((a, b) => a.pluginName.localeCompare(b.pluginName));
}

function defaultCcSkillPluginRoots(): string[] {
  const appData = appDataFolder();
  // Without APPDATA on Windows there is no default root, and only the extra roots are searched.
  return appData ? [join(appData, 'Claude', 'local-agent-mode-sessions', 'skills-plugin')] : [];
}

function appDataFolder(): string | undefined {
  if (process.platform === 'win32') return process.env.APPDATA;
  return join(homedir(), process.platform === 'darwin' ? 'Library/Application Support' : '.config');
}

function discoverInRoot(folder: string, depth: number): CcPluginBundle[] {
  const bundle = readBundle(folder);
  // A bundle ends the descent, so another one nested inside it is not listed separately.
  if (bundle) return [bundle];
  return depth > 0 ? subfoldersOf(folder).flatMap((subfolder) => discoverInRoot(subfolder, depth - 1)) : [];
}

/** Undefined for a folder that is no bundle. */
export function readBundle(sourcePath: string): CcPluginBundle | undefined {
  const about = jsonIn(join(sourcePath, BUNDLE_DESCRIPTION_FILE));
  // The name is the one required field. A blank one makes the folder no bundle, and the search
  // goes on below it.
  if (!isRecord(about) || !trimmedText(about.name)) return undefined;
  const flags = readEnabledFlags(sourcePath);
  return {
    sourcePath,
    pluginName: trimmedText(about.name),
    version: trimmedText(about.version) || '0.0.0',
    description: trimmedText(about.description),
    skills: subfoldersOf(join(sourcePath, 'skills'))
      .flatMap((folder) => readBundleSkill(folder, sourcePath, flags) ?? [])
      .sort((a, b) => a.slug.localeCompare(b.slug)),
  };
}

/** By the skill's name. */
function readEnabledFlags(sourcePath: string): Map<string, boolean> {
  const manifest = jsonIn(join(sourcePath, 'manifest.json'));
  const entries = listOf(isRecord(manifest) && manifest.skills).filter(isRecord);
  // Only a literal `false` disables. An entry without the field counts as enabled, and of two
  // entries with one name the last decides.
  return new Map(entries.map(({ name, enabled }) => [trimmedText(name), enabled !== false]));
}

function readBundleSkill(folder: string, sourcePath: string, flags: Map<string, boolean>): CcBundleSkill | undefined {
  const file = findSkillFile(folder);
  if (!file) return undefined;
  const slug = basename(folder);
  // A skill whose file cannot be read is still listed, under its folder's name and without a
  // description.
  const data = ifReadable(() => readSkillText(file).data) ?? {};
  // The manifest's flags are looked up by this name, so a skill that states none is matched by its
  // folder's name.
  const name = trimmedText(data.name) || slug;
  // Bounded by the bundle, as in the import, so files linked from outside are not counted. A
  // folder with `SKILL.md`, `a.txt` and `ref/b.txt` gives 2.
  const entries = ifReadable(() => listTree(folder, sourcePath)) ?? [];
  return {
    slug,
    name,
    description: trimmedText(data.description),
    enabled: flags.get(name) ?? true,
    supportingFileCount: entries.filter(({ path, isFolder }) => !isFolder && !isSkillFileName(path)).length,
  };
}
