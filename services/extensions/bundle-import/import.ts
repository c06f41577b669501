/*
 * Turns a bundle on disk into an installed plugin. The bundle is read and checked first, then its
 * id is tested against what is installed, and only then is a new folder filled through
 * `replaceFolder`. Skills are copied before the manifest and the import record are written, since
 * the record holds their count. That record is what a later import consults before it may
 * overwrite. The loader rescans last, when the finished folder is in place.
 */
import { existsSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { bundlePluginId, type CcImportResult, type CcPluginBundle } from '#bridge';
import {
  isDirectorySafe,
  isRecord,
  RequestFailure,
  serializeFrontMatter,
  trimmedText,
  writeJsonAtomic,
} from '#services/base';
import { copyEntries, failingAs, jsonIn, listTree, namesIn, replaceFolder, subfoldersOf } from '../folders';
import { getPlugin, getPluginsRoot, rescanPlugins } from '../plugins/loader';
import { MANIFEST_FILE } from '../plugins/plugin-folder';
import { readSkillText, SKILL_FILE } from '../skills/skill-files';
import { BUNDLE_DESCRIPTION_FILE, readBundle } from './discover';

const IMPORT_RECORD_FILE = '.cc-import.json';
const BUNDLE_SKILL_FILE = 'SKILL.md';
const FAILURES = { create: 'Failed to create install dir', remove: 'Failed to remove existing install' };

/** Makes a plugin of the bundle's skills. A failure leaves an earlier import as it was. */
export function importCcPlugin(sourcePath: string, overwrite: boolean): CcImportResult {
  const bundle = requireBundle(sourcePath);
  const pluginId = bundlePluginId(bundle.pluginName);
  const installPath = join(getPluginsRoot(), pluginId);
  // Either one makes the id taken: a folder that the loader does not list, or a loaded plugin
  // whose folder is elsewhere. The second has no import record at this path, so even overwriting
  // is refused.
  if (existsSync(installPath) || getPlugin(pluginId)) {
    if (!overwrite) {
      throw new RequestFailure(`Plugin "${pluginId}" already installed`, { bundleSkippedReason: 'already-installed' });
    }
    const record = jsonIn(join(installPath, IMPORT_RECORD_FILE));
    // The name is compared and not the path, so a bundle that has moved can still replace its
    // earlier import. Should two names give the same id, neither replaces the other.
    const isSameBundle = isRecord(record) && record.ccPluginName === bundle.pluginName;
    if (!isSameBundle) throw new Error(`Plugin "${pluginId}" was not imported from this bundle`);
  }
  const outcome = replaceFolder(installPath, FAILURES, (folder) => {
    const outcome = copySkills(bundle, join(folder, 'skills'));
    describePlugin(folder, pluginId, bundle, outcome.skillsImported.length);
    return outcome;
  });
  rescanPlugins();
  return { pluginId, installPath, ...outcome };
}

function requireBundle(path: string): CcPluginBundle {
  // `readBundle` answers undefined for each of these cases; the checks before it only give the
  // user a more exact message.
  if (!isDirectorySafe(path)) throw new Error(`Not a directory: ${path}`);
  if (!existsSync(join(path, BUNDLE_DESCRIPTION_FILE)))
    throw new Error(`Missing ${BUNDLE_DESCRIPTION_FILE} in ${path}`);
  const bundle = readBundle(path);
  if (!bundle) throw new Error(`Could not parse CC plugin at ${path}`);
  return bundle;
}

function copySkills({ sourcePath, skills }: CcPluginBundle, target: string) {
  const source = join(sourcePath, 'skills');
  // Without a skills folder the listing is empty, and the import goes through with no skills.
  failingAs('Failed copying skills tree', () => copyEntries(source, target, listTree(source, sourcePath)));
  // Taken from the copy and not from `skills`, so that a folder without a skill file is reported
  // as skipped too.
  const copied = subfoldersOf(target).map((folder) => basename(folder));
  const disabled = skills.filter(({ enabled }) => !enabled).map(({ slug }) => slug);
  const skillsImported = copied.filter((slug) => emitLowercaseSkillMd(join(target, slug), !disabled.includes(slug)));
  // A skill that is a link out of the bundle was found, but not copied.
  const all = new Set([...copied, ...skills.map(({ slug }) => slug)]);
  // Say `a` and `b` were copied, `a` has no `SKILL.md`, and `c` is a link out of the bundle: `b`
  // is imported, `a` and `c` are skipped.
  return { skillsImported, skipped: [...all].filter((slug) => !skillsImported.includes(slug)) };
}

/** Answers whether the skill is ready. Its file is renamed: from a second file, a deleted skill would come back. */
function emitLowercaseSkillMd(folder: string, enabled: boolean): boolean {
  // The listing gives the spelling on disk. `existsSync` would accept any other case on a file
  // system that ignores it.
  if (!namesIn(folder).includes(BUNDLE_SKILL_FILE)) return false;
  const path = join(folder, SKILL_FILE);
  try {
    renameSync(join(folder, BUNDLE_SKILL_FILE), path);
    const { data, body } = readSkillText(path);
    const name = trimmedText(data.name);
    // An enabled skill with a name keeps its text untouched; the others are written anew.
    if (enabled && name) return true;
    // A bundle's skill may go by the name of its folder; the loader passes over a file without a name.
    const changed = { ...data, name: name || basename(folder), ...(!enabled && { autoInvoke: false }) };
    writeFileSync(path, serializeFrontMatter(changed, body));
    return true;
  } catch {
    // One broken skill must not undo the whole import, so it ends up among the skipped.
    return false;
  }
}

function describePlugin(folder: string, id: string, bundle: CcPluginBundle, skillCount: number): void {
  const { sourcePath, pluginName: name, version, description } = bundle;
  const category = 'Imported from Claude Code';
  writeJsonAtomic(join(folder, MANIFEST_FILE), { id, name, description, version, category, enabled: true });
  writeJsonAtomic(join(folder, IMPORT_RECORD_FILE), {
    sourcePath,
    importedAt: new Date().toISOString(),
    ccPluginName: name,
    ccPluginVersion: version,
    ccPluginDescription: description,
    skillCount,
  });
}
