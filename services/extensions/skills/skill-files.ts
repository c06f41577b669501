// A skill is a markdown file with a name in its front matter: <id>.md, or <id>/skill.md with supporting files beside it.

import { readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Fields, SkillInput, SkillRecord } from '#bridge';
import { isFileSafe, listOf, parseFrontMatter, serializeFrontMatter, trimmedText } from '#services/base';
import { listTree, namesIn } from '../folders';

export const LOG_TAG = '[skill-loader]';
export const SKILL_FILE = 'skill.md';

export const isMarkdown = (path: string) => /\.md$/i.test(path);
export const isSkillFileName = (name: string) => name.toLowerCase() === SKILL_FILE;

/** The path of the folder's skill.md, in whatever letter case. */
export function findSkillFile(folder: string): string | undefined {
  return namesIn(folder)
    .filter(isSkillFileName)
    .map((name) => join(folder, name))
    .find(isFileSafe);
}

export function readSkillText(path: string): { data: Fields; body: string } {
  return parseFrontMatter(readFileSync(path, 'utf8').replaceAll('\r\n', '\n'));
}

/** The skills at any depth below `root`. Throws when a folder cannot be listed. */
export function readSkillFolder(root: string): SkillRecord[] {
  return listTree(root).flatMap(({ path }) => parseSkillFile(join(root, path), root) ?? []);
}

/** Undefined for what is not a markdown file, and, with a line in the log, for one that holds no skill. */
export function parseSkillFile(filePath: string, root: string): SkillRecord | undefined {
  if (!isMarkdown(filePath) || !isFileSafe(filePath)) return undefined;
  try {
    const { data, body } = readSkillText(filePath);
    const name = trimmedText(data.name);
    if (!name) {
      console.warn(`${LOG_TAG} skipping skill without name:`, filePath);
      return undefined;
    }
    const folder = dirname(filePath);
    // A skill.md directly in the root is a single file like its neighbours, whose id happens to be "skill".
    const ownsFolder = isSkillFileName(basename(filePath)) && folder !== root;
    return {
      id: ownsFolder ? basename(folder) : basename(filePath, '.md'),
      name,
      description: trimmedText(data.description),
      content: body,
      filePath,
      enabled: false,
      allowedTools: textsOf(data.allowedTools ?? data['allowed-tools']),
      model: trimmedText(data.model) || undefined,
      autoInvoke: autoInvokeOf(data),
      supportingFiles: ownsFolder ? discoverSupportingFiles(folder) : undefined,
    };
  } catch (error) {
    console.error(`${LOG_TAG} failed to parse`, filePath, error);
    return undefined;
  }
}

function autoInvokeOf(data: Fields): boolean | undefined {
  const manualOnly = asBoolean(data['disable-model-invocation']);
  const stated = asBoolean(data.autoInvoke) ?? asBoolean(data['auto-invoke']);
  return stated ?? (manualOnly === undefined ? undefined : !manualOnly);
}

function discoverSupportingFiles(folder: string): string[] | undefined {
  const names = namesIn(folder).filter((name) => !isSkillFileName(name) && isFileSafe(join(folder, name)));
  return names.length > 0 ? names.sort() : undefined;
}

/** Of the file's `former` front matter, all stays that the input does not speak of, such as a licence. */
export function serializeSkill(input: SkillInput, former: Fields = {}): string {
  const data: Fields = {
    ...former,
    name: input.name,
    description: trimmedText(input.description),
    allowedTools: textsOf(input.allowedTools),
    model: trimmedText(input.model) || undefined,
    autoInvoke: asBoolean(input.autoInvoke),
  };
  // These other spellings would bring back what the user has just cleared. Tools given as one text were never shown.
  if (Array.isArray(data['allowed-tools'])) delete data['allowed-tools'];
  delete data['auto-invoke'];
  delete data['disable-model-invocation'];
  return serializeFrontMatter(data, input.content);
}

function textsOf(value: unknown): string[] | undefined {
  const texts = listOf(value).map(trimmedText).filter(Boolean);
  return texts.length > 0 ? texts : undefined;
}

const asBoolean = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
