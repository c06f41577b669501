import type { GitFileStatus } from '#bridge';

const QUOTED = /^"((?:[^"\\]|\\.)*)"$/s;
/** The old name of a rename and its arrow. A name that holds an arrow itself is always quoted. */
const RENAMED_FROM = /^(?:"(?:[^"\\]|\\.)*"|.*?) -> /s;
const ESCAPED: Record<string, string> = { a: '\x07', b: '\b', t: '\t', n: '\n', v: '\v', f: '\f', r: '\r' };

/** Reads the output of `git status --porcelain=v1`. */
export function parsePorcelain(output: string): GitFileStatus[] {
  return output
    .split('\n')
    .filter((line) => line.length >= 3)
    .map((line) => {
      const [indexStatus, workStatus, names] = [line.charAt(0), line.charAt(1), line.slice(3)];
      const isRename = indexStatus === 'R' || workStatus === 'R';
      return {
        path: unquote(isRename ? names.replace(RENAMED_FROM, '') : names),
        indexStatus,
        workStatus,
        staged: indexStatus !== ' ' && indexStatus !== '?',
        unstaged: workStatus !== ' ',
      };
    });
}

/** Git quotes an unusual name as C would. Its octal escapes are the bytes of UTF-8, so a run is decoded as one. */
function unquote(name: string): string {
  const quoted = QUOTED.exec(name)?.[1];
  if (quoted === undefined) return name;
  return quoted.replace(/(?:\\[0-7]{3})+|\\(.)/g, (run, character?: string) => {
    if (character) return ESCAPED[character] ?? character;
    const octals = run.split('\\').slice(1);
    return Buffer.from(octals.map((octal) => Number.parseInt(octal, 8))).toString();
  });
}
