import type { SlashCommand } from '#bridge';

const PLACEHOLDER = /\{\{\s*([\w-]+)\s*\}\}/g;

/**
 * Fills a command's body with `rest`, the text after its name: `{{args}}` is all of it, `{{arg1}}` its first word,
 * and a declared argument the word at its position. Any other placeholder stays as it is.
 */
export function interpolateSlashBody({ body, args }: Pick<SlashCommand, 'body' | 'args'>, rest: string): string {
  const words = rest.match(/\S+/g) ?? [];
  const values = new Map([['args', rest.trim()]]);
  for (const [index, word] of words.entries()) values.set(`arg${index + 1}`, word);
  for (const [index, name] of args.entries()) values.set(name, words[index] ?? '');
  return body.replace(PLACEHOLDER, (written, key: string) => values.get(key) ?? (/^arg\d+$/.test(key) ? '' : written));
}
