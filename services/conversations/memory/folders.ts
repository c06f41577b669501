// Where memories lie: one folder per project below the base folder, and the files directly inside it.

import { mkdirSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { DEFAULT_PROJECT_SLUG } from '#bridge';
import { isDirectorySafe, userDataPath } from '#services/base';

export function memoryBaseDir(): string {
  return resolve(userDataPath('oskavel-memory'));
}

/** Slugs come from imported files and from scripts, so every path is made here. */
export function projectDir(projectSlug: string): string {
  if (!isProjectSlug(projectSlug)) throw new Error(`Invalid memory project: ${projectSlug}`);
  return join(memoryBaseDir(), projectSlug);
}

export function ensureProjectDir(projectSlug: string): void {
  mkdirSync(projectDir(projectSlug), { recursive: true });
}

/** Creates the default project when it is missing. */
export function listProjectSlugs(): string[] {
  ensureProjectDir(DEFAULT_PROJECT_SLUG);
  return readdirSync(memoryBaseDir())
    .filter((slug) => isProjectSlug(slug) && isDirectorySafe(projectDir(slug)))
    .sort();
}

/** Every memory file of every project, also those that do not parse or whose name another file took. */
export function listMemoryPaths(): { projectSlug: string; filePath: string }[] {
  return listProjectSlugs().flatMap((projectSlug) => {
    const folder = projectDir(projectSlug);
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => isMemoryFile(entry.name) && !entry.isDirectory())
      .map((entry) => join(folder, entry.name))
      .sort()
      .map((filePath) => ({ projectSlug, filePath }));
  });
}

/** "memory.md" is the index where case does not count. No slug ends in an underscore, so "memory_.md" is free. */
export function memoryFilePath(projectSlug: string, name: string): string {
  return join(projectDir(projectSlug), name === 'memory' ? 'memory_.md' : `${name}.md`);
}

export function isMemoryFile(fileName: string): boolean {
  const lower = fileName.toLowerCase();
  return lower.endsWith('.md') && !lower.startsWith('memory.');
}

/** On Windows and macOS, paths that differ in case or Unicode form name one file. */
export function isSamePath(a: string, b: string): boolean {
  if (process.platform !== 'win32' && process.platform !== 'darwin') return a === b;
  return a.normalize().toLowerCase() === b.normalize().toLowerCase();
}

function isProjectSlug(slug: string): boolean {
  return slug !== '.' && slug !== '..' && !/[/\\:\0]/.test(slug);
}
