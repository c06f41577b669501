import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SlashCommand } from '#bridge';
import { listOf, parseFrontMatter, trimmedText } from '#services/base';

export const LOG_TAG = '[slash-loader]';
const MARKDOWN = /\.md$/i;

/** The commands of the files directly inside the folder. Throws when the folder cannot be listed. */
export function readSlashFolder(folder: string): SlashCommand[] {
  return readdirSync(folder).flatMap((name) => parseSlashFile(join(folder, name)) ?? []);
}

/** Undefined for what is not a markdown file, and, with a line in the log, for one that holds no command. */
export function parseSlashFile(filePath: string): SlashCommand | undefined {
  try {
    if (!MARKDOWN.test(filePath) || !statSync(filePath).isFile()) return undefined;
    const { data, body } = parseFrontMatter(readFileSync(filePath, 'utf8').replaceAll('\r\n', '\n'));
    const name = (trimmedText(data.name) || basename(filePath).replace(MARKDOWN, '')).toLowerCase();
    if (!name || !body) {
      console.warn(`${LOG_TAG} skipping command ${name ? 'with empty body' : 'without name'}:`, filePath);
      return undefined;
    }
    const description = trimmedText(data.description);
    const args = listOf(data.args).map(trimmedText).filter(Boolean);
    return { name, description, args, hidden: data.hidden === true, body, filePath, source: 'user' };
  } catch (error) {
    console.error(`${LOG_TAG} failed to parse`, filePath, error);
    return undefined;
  }
}
