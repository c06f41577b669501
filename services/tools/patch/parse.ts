/**
 * Turns the text of a patch into a list of file operations and touches no file. parsePatch strips
 * the envelope and walks the numbered lines between header and footer. A directive takes the block
 * of lines below it, which becomes the lines of an add or the hunks of an update. The operations
 * keep the order of the patch, and a line that does not fit ends the parse with an error.
 */
export interface PatchHunk {
  /** The text after "@@": a piece of a line at or above the place of the change. */
  anchor?: string;
  body: { tag: 'keep' | 'add' | 'remove'; text: string }[];
}

export type PatchOperation =
  | { kind: 'add'; path: string; lines: string[] }
  | { kind: 'delete'; path: string }
  | { kind: 'update'; path: string; hunks: PatchHunk[] };

/** Errors count the lines from the one after the header. */
interface BodyLine {
  text: string;
  number: number;
}

const HEADER = '*** Begin Patch';
const FOOTER = '*** End Patch';
/**
 * The s flag lets the path hold characters such as U+2028, which end no line here but which a
 * plain dot would not match.
 */
const DIRECTIVE = /^\*\*\* (Add|Delete|Update) File: (.*)$/s;
/** An empty line is context: models drop the space before it. */
const TAGS: Record<string, PatchHunk['body'][number]['tag']> = { '': 'keep', ' ': 'keep', '+': 'add', '-': 'remove' };

/** Throws an error that tells the model what to correct. */
export function parsePatch(patch: unknown): PatchOperation[] {
  const body = bodyOf(patch);
  const operations: PatchOperation[] = [];
  for (const [index, { text, number }] of body.entries()) {
    const [, verb, rest = ''] = DIRECTIVE.exec(text) ?? [];
    if (!verb) {
      // The lines below an add or update were read with their directive and are skipped here.
      // Before the first directive and after a delete only blank lines pass, so "-a" below a
      // Delete File throws. So does an unknown "*** " line anywhere.
      const belongsToBlock = !text.startsWith('*** ') && (operations.at(-1)?.kind ?? 'delete') !== 'delete';
      if (belongsToBlock || !hasText(text)) continue;
      throw new Error(`unrecognized directive at body line ${number}: ${JSON.stringify(text)}`);
    }
    const path = rest.trim();
    if (!path) throw new Error(`${verb} File directive missing path at body line ${number}`);
    const block = blockAfter(body, index);
    if (verb === 'Add') operations.push({ kind: 'add', path, lines: addedLines(path, block) });
    else if (verb === 'Update') operations.push({ kind: 'update', path, hunks: hunksOf(path, block) });
    else operations.push({ kind: 'delete', path });
  }
  if (operations.length === 0) throw new Error('patch contains no file operations');
  return operations;
}

function hasText(line: string): boolean {
  return line.trim() !== '';
}

function bodyOf(patch: unknown): BodyLine[] {
  if (typeof patch !== 'string' || !hasText(patch)) throw new Error('patch is required and must be a non-empty string');
  // The CR is dropped here. applyHunk gives added lines a CR again when the first line of the file
  // ends in one.
  const lines = patch.split(/\r?\n/);
  const first = lines.findIndex(hasText);
  const last = lines.findLastIndex(hasText);
  if (lines[first] !== HEADER) throw new Error(`expected "${HEADER}" header, found: ${JSON.stringify(lines[first])}`);
  if (last === first) throw new Error(`missing "${FOOTER}" footer`);
  if (lines[last] !== FOOTER) {
    throw new Error(`expected "${FOOTER}" footer, found trailing content: ${JSON.stringify(lines[last])}`);
  }
  return lines.slice(first + 1, last).map((text, index) => ({ text, number: index + 1 }));
}

function blockAfter(body: BodyLine[], directive: number): BodyLine[] {
  let end = directive + 1;
  // Past the last line the optional chain gives undefined, which is not false, so the loop ends
  // there too.
  while (body[end]?.text.startsWith('*** ') === false) end++;
  return body.slice(directive + 1, end);
}

function addedLines(path: string, block: BodyLine[]): string[] {
  return block.flatMap(({ text, number }) => {
    // An empty line is dropped, so a blank line in the new file must be written as "+".
    if (text === '') return [];
    if (text.startsWith('+')) return [text.slice(1)];
    const found = `${JSON.stringify(text)} at body line ${number}`;
    throw new Error(`Add File "${path}": every content line must start with "+"; got ${found}`);
  });
}

function hunksOf(path: string, block: BodyLine[]): PatchHunk[] {
  const hunks: PatchHunk[] = [];
  let hunk: PatchHunk = { body: [] };
  for (const { text, number } of block) {
    if (text.startsWith('@@')) {
      const anchor = text.slice(2).trim();
      // The hunk joins the list only with its first body line, so an "@@" with nothing below it
      // leaves no empty hunk.
      hunk = anchor ? { anchor, body: [] } : { body: [] };
      continue;
    }
    // An empty line has no first character and falls back to '', which counts as context and must
    // match an empty line of the file.
    const [prefix = ''] = text;
    const tag = TAGS[prefix];
    if (!tag) {
      const found = `${JSON.stringify(prefix)} at body line ${number}`;
      throw new Error(`Update File "${path}": unexpected line prefix ${found}; expected "+", "-", " ", or "@@"`);
    }
    if (hunk.body.length === 0) hunks.push(hunk);
    hunk.body.push({ tag, text: text.slice(1) });
  }
  if (hunks.length === 0) throw new Error(`Update File "${path}": no hunks found`);
  return hunks;
}
