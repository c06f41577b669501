/*
 * Reads one folder as a plugin. `parseManifest` decides whether it is one at all, and `loadPlugin`
 * adds the enabled state and counts of what the plugin brings. Broken manifests are logged and
 * answered with undefined, so that one bad folder does not stop a scan of the others.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Fields, LoadedPlugin, PluginManifest } from '#bridge';
import { isFileSafe, listOf, readJsonFile, trimmedText } from '#services/base';
import { jsonIn, namesIn } from '../folders';
import { findSkillFile, isMarkdown } from '../skills/skill-files';

export const LOG_TAG = '[plugin-loader]';
export const MANIFEST_FILE = 'plugin.json';

export function isPluginId(id: unknown): id is string {
  // Allows no dots, slashes or capitals, so an id can serve as a single folder name.
  return typeof id === 'string' && /^[a-z0-9][a-z0-9-]*$/.test(id);
}

/** Undefined for a folder that is no plugin. */
export function parseManifest(folder: string): PluginManifest | undefined {
  const path = join(folder, MANIFEST_FILE);
  if (!existsSync(path)) return undefined;
  try {
    const data = readJsonFile(path);
    if (typeof data !== 'object' || data === null) return undefined;
    const manifest = toManifest(data as Fields);
    // A missing or non-text id does not match the pattern and ends in the warning below.
    if (isPluginId(manifest.id)) return manifest;
    console.warn(`${LOG_TAG} invalid manifest id at`, path);
  } catch (error) {
    console.error(`${LOG_TAG} failed to parse`, path, error);
  }
  return undefined;
}

function toManifest(data: Fields): PluginManifest {
  const id = trimmedText(data.id);
  const manifest: PluginManifest = {
    id,
    name: trimmedText(data.name) || id,
    description: trimmedText(data.description),
    version: trimmedText(data.version) || '0.0.0',
  };
  for (const key of ['author', 'homepage', 'category'] as const) {
    // A value of another type is left out, so `homepage: 3` gives a manifest without a homepage.
    if (typeof data[key] === 'string') manifest[key] = data[key].trim();
  }
  if (typeof data.enabled === 'boolean') manifest.enabled = data.enabled;
  return manifest;
}

export function loadPlugin(rootPath: string, enabledState: Map<string, boolean>): LoadedPlugin | undefined {
  const manifest = parseManifest(rootPath);
  if (!manifest) return undefined;
  const surfaceCounts = {
    skills: countMarkdown(join(rootPath, 'skills')),
    slashCommands: countMarkdown(join(rootPath, 'slash-commands')),
    connectors: listOf(jsonIn(join(rootPath, 'connectors.json'))).length,
  };
  // `??` matters here: a stored false must win over a manifest that says true. With neither, the
  // plugin is on.
  return { manifest, enabled: enabledState.get(manifest.id) ?? manifest.enabled ?? true, rootPath, surfaceCounts };
}

/**
 * A file counts if it is Markdown, a folder if a skill file is found in it. 'one.MD',
 * 'two/SKILL.md' and a folder of images make 2.
 */
function countMarkdown(folder: string): number {
  const paths = namesIn(folder).map((name) => join(folder, name));
  return paths.filter((path) => (isFileSafe(path) ? isMarkdown(path) : findSkillFile(path))).length;
}
