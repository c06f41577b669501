// Turns files into attachments. A file that is refused or cannot be read becomes a record with an error, so that it
// never fails the others.

import { readFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { ProcessedFile } from '#bridge';
import { capText, errorMessage, IMAGE_MIME_TYPES, parseInWorker } from '#services/base';
import { decodeText, sizeToRead } from './text';

const KIB = 1024;
const MIB = 1024 * KIB;
const INLINE_THRESHOLD_BYTES = 5 * MIB;
const MAX_BYTES_PER_FILE = 100 * MIB;
const MAX_BYTES_TOTAL = 250 * MIB;
/** A message takes no text of over a million characters, and the file's name goes with it. */
const MAX_INLINE_CHARS = 990_000;
const PREVIEW_CHARS = 200;

const PDF_TYPE = 'application/pdf';
const TEXT_EXTS = new Set([
  ...['.txt', '.md', '.mdx', '.py', '.js', '.jsx', '.ts', '.tsx', '.html', '.htm', '.css', '.scss', '.json', '.jsonc'],
  ...['.csv', '.tsv', '.yaml', '.yml', '.toml', '.xml', '.sql', '.sh', '.bash', '.zsh', '.fish', '.ps1', '.rb', '.go'],
  ...['.rs', '.java', '.kt', '.swift', '.php', '.c', '.cpp', '.h', '.hpp', '.cs', '.r', '.lua', '.svelte', '.vue'],
]);

/** What sets a file's record apart from that of a binary file without content. */
type Findings = Partial<ProcessedFile>;

/** One record for each path. The file that carries the total over the limit is the last to be opened. */
export async function processFiles(paths: string[]): Promise<ProcessedFile[]> {
  const files: ProcessedFile[] = [];
  let totalBytes = 0;
  for (const path of paths) {
    const file =
      totalBytes > MAX_BYTES_TOTAL
        ? recordOf(path, { error: 'Skipped — combined attachment size would exceed 250MB.' })
        : await processOne(path);
    totalBytes += file.size;
    files.push(file);
  }
  return files;
}

async function processOne(path: string): Promise<ProcessedFile> {
  try {
    const size = await sizeToRead(path);
    return recordOf(path, { size, ...(await examine(path, size)) });
  } catch (error) {
    return recordOf(path, { error: `Could not read file: ${errorMessage(error)}` });
  }
}

function recordOf(path: string, findings: Findings): ProcessedFile {
  const name = basename(path);
  return {
    name,
    kind: 'binary',
    mimeType: 'application/octet-stream',
    size: 0,
    content: '',
    previewText: '',
    ...findings,
  };
}

async function examine(path: string, size: number): Promise<Findings> {
  if (size > MAX_BYTES_PER_FILE) {
    return { error: `File exceeds 100MB limit (${Math.round(size / MIB)} MB). Split into smaller files.` };
  }
  const extension = extname(path).toLowerCase();
  const imageType = IMAGE_MIME_TYPES[extension];
  if (imageType) return { kind: 'image', mimeType: imageType, ...(await readImage(path, size, imageType)) };
  if (extension === '.pdf') return { kind: 'pdf', mimeType: PDF_TYPE, ...(await readPdf(path, size)) };
  if (size > INLINE_THRESHOLD_BYTES) return toBeIndexed(path);
  return extension === '' || TEXT_EXTS.has(extension) ? readPlainText(path, size) : withoutContent(size);
}

async function readImage(path: string, size: number, mimeType: string): Promise<Findings> {
  try {
    const content = `data:${mimeType};base64,${await readFile(path, 'base64')}`;
    // The message names the file, because the data URL of a photo is longer than a message may be.
    return { content, previewText: `Image (${kilobytes(size)})`, sourcePath: path };
  } catch (error) {
    return { error: `Could not read image: ${errorMessage(error)}` };
  }
}

async function readPdf(path: string, size: number): Promise<Findings> {
  if (size > INLINE_THRESHOLD_BYTES) return toBeIndexed(path);
  try {
    const content = (await parseInWorker('pdf', { path, lineBreaks: true })).join('\n\n').trim();
    if (content.length > MAX_INLINE_CHARS) return toBeIndexed(path);
    return { content, previewText: previewOf(content) || `PDF (${kilobytes(size)})` };
  } catch (error) {
    return { error: `PDF extraction failed: ${errorMessage(error)}` };
  }
}

async function readPlainText(path: string, size: number): Promise<Findings> {
  try {
    const content = decodeText(await readFile(path));
    if (content === undefined) return withoutContent(size);
    if (content.length > MAX_INLINE_CHARS) return toBeIndexed(path);
    const previewText = `${lineCount(content)} lines · ${previewOf(content)}`;
    return { kind: 'text', mimeType: 'text/plain', content, previewText };
  } catch (error) {
    return { error: `Could not decode as UTF-8: ${errorMessage(error)}` };
  }
}

function toBeIndexed(sourcePath: string): Findings {
  return { kind: 'rag-pending', sourcePath };
}

function withoutContent(size: number): Findings {
  return { previewText: `Binary file (${kilobytes(size)}) — content not included.` };
}

function previewOf(text: string): string {
  return capText(text.trim().replace(/\s+/g, ' '), PREVIEW_CHARS);
}

function lineCount(text: string): number {
  return text === '' ? 0 : text.split('\n').length;
}

function kilobytes(size: number): string {
  return `${Math.round(size / KIB)} KB`;
}
