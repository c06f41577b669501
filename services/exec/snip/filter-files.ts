/*
 * Finds filter files in a folder tree, and reads a single one into a checked filter or an error
 * text.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import { errorMessage } from '#services/base';
import { validateFilter } from './format';

export function isYamlFile(path: string): boolean {
  // By this test git.yaml and git.YML fit, while git.draft.yaml does not.
  return /\.ya?ml$/i.test(path) && !/\.draft\.yaml$/i.test(path);
}

export function readFilterFile(path: string): ReturnType<typeof validateFilter> {
  // A file that cannot be read gives an error result as well, not an exception.
  try {
    return validateFilter(parse(readFileSync(path, 'utf8')));
  } catch (error) {
    return { ok: false, error: `YAML parse failed: ${errorMessage(error)}` };
  }
}

/** The filter files below `folder`, depth first and by name. Throws only when `folder` itself cannot be listed. */
export function discoverFiles(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .sort()
    .flatMap((name) => {
      const path = join(folder, name);
      try {
        const entry = statSync(path);
        if (entry.isDirectory()) return discoverFiles(path);
        return entry.isFile() && isYamlFile(name) ? [path] : [];
      } catch {
        // A dangling link or an unreadable subfolder adds nothing, and its neighbours are still
        // found.
        return [];
      }
    });
}
