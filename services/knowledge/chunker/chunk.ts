/*
 * Turns a text into passages that keep their offsets in it, ready to be stored as chunks. Markdown
 * is first divided at its headings, and any other text is one section. Each section is split into
 * windows of the requested size, and a window above the ceiling is split once more. The work is a
 * generator, so a caller can pause between steps, while `chunk` runs it to the end and drops the
 * empty steps.
 */
import type { RagPassage, RagSourceKind } from '#bridge';
import { lineFinder } from './lines';
import { splitOnMarkdownHeadings } from './markdown';
import { type ChunkOptions, splitRecursively } from './split';

const MAX_CHUNK_CHARS = 2000;
/**
 * Applies to the whole text, the chunk size, each section and each passage: a rest of 49
 * characters is dropped, one of 50 is kept.
 */
const MIN_CHUNK_CHARS = 50;
const MARKDOWN_EXTENSIONS = ['.md', '.mdx'];
const CODE_EXTENSIONS = '.ts .tsx .js .jsx .py .rs .go .java .rb .cs .cpp .c .h .swift .kt .sh .bash .ps1'.split(' ');

interface ChunkInput {
  text: string;
  sourceKind: RagSourceKind;
  mime?: string;
  /** With its dot, in any case. */
  extension?: string;
  page?: number;
}

/** Cuts a text into overlapping passages, at the coarsest boundaries that fit. Very short ones are left out. */
export function chunk(input: ChunkInput, options: ChunkOptions): RagPassage[] {
  return [...chunkInSteps(input, options)].filter((passage) => passage !== undefined);
}

/** The same in short steps, between which the caller can pause. Not every step ends with a passage. */
export function* chunkInSteps(input: ChunkInput, options: ChunkOptions): Generator<RagPassage | undefined> {
  const { text, sourceKind, mime, page } = input;
  const chunkSize = Math.floor(options.chunkSize);
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!(chunkSize >= 1)) throw new Error('chunk: chunkSize must be at least 1');
  if (typeof text !== 'string' || Math.min(text.length, chunkSize) < MIN_CHUNK_CHARS) return;

  const extension = input.extension?.toLowerCase() ?? '';
  const isMarkdown = mime === 'text/markdown' || MARKDOWN_EXTENSIONS.includes(extension);
  const isCode = !isMarkdown && sourceKind === 'file' && CODE_EXTENSIONS.includes(extension);
  const sections = isMarkdown ? splitOnMarkdownHeadings(text) : [{ text, startOffset: 0 }];
  const lineAt = isCode ? lineFinder(text) : undefined;
  // With a size of 3000, a window of 3000 becomes two passages of 1500, while a last window of
  // 1900 stays whole.
  const halved = { chunkSize: Math.floor(chunkSize / 2), chunkOverlap: 0 };

  for (const section of sections) {
    // Comes before the length check, so a text of nothing but tiny sections still gives the caller
    // places to pause.
    yield;
    // An undefined section is the Markdown splitter's own pause within a long section.
    if (!section || section.text.length < MIN_CHUNK_CHARS) continue;
    for (const window of splitRecursively(section, { ...options, chunkSize })) {
      for (const passage of window.text.length > MAX_CHUNK_CHARS ? splitRecursively(window, halved) : [window]) {
        if (passage.text.length < MIN_CHUNK_CHARS) continue;
        // `endOffset` is exclusive, so the last line is looked up one character earlier. Otherwise
        // a passage that ends with a line feed would claim the next line.
        yield {
          ...passage,
          ...(page !== undefined && { page }),
          ...(lineAt && { lineStart: lineAt(passage.startOffset), lineEnd: lineAt(passage.endOffset - 1) }),
        };
      }
    }
  }
}
