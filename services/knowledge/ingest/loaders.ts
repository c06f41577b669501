/*
 * Turns a file or pasted bytes into a MIME type and one or more parts of text. The extension picks
 * the way: PDF and DOCX files are parsed in a worker, and everything else is read and decoded
 * here. Files and pasted bytes each pass a size limit and a NUL check of their own before they
 * meet in `asText`. Whatever cannot be used is thrown as an error whose message names the cause,
 * and nothing is kept between calls.
 */
import { isUtf8 } from 'node:buffer';
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { StringDecoder } from 'node:string_decoder';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage, parseInWorker } from '#services/base';

const MAX_TEXT_BYTES = 25 * 1024 * 1024;
const BINARY_SNIFF_BYTES = 4096;
/**
 * The event loop gets a turn after each piece of this size. A text of the full 25 MiB takes 100
 * pieces.
 */
const BYTES_DECODED_AT_ONCE = 256 * 1024;
const MIN_EXTRACTED_CHARS = 100;
const DOCX_MIME = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';

/**
 * The keys are in lower case and with the dot, as `extensionOf` answers them. A missing extension
 * does not refuse a file. It only makes the type `text/plain` and changes the message when the
 * file is binary.
 */
const EXT_TO_MIME: Record<string, string> = {
  '.md': 'text/markdown',
  '.mdx': 'text/markdown',
  '.txt': 'text/plain',
  '.json': 'application/json',
  '.csv': 'text/csv',
  '.yaml': 'text/yaml',
  '.yml': 'text/yaml',
  '.ts': 'text/x-typescript',
  '.tsx': 'text/x-tsx',
  '.js': 'text/javascript',
  '.jsx': 'text/x-jsx',
  '.py': 'text/x-python',
  '.rs': 'text/x-rust',
  '.go': 'text/x-go',
  '.java': 'text/x-java',
  '.rb': 'text/x-ruby',
  '.cs': 'text/x-csharp',
  '.cpp': 'text/x-c++',
  '.c': 'text/x-c',
  '.h': 'text/x-c-header',
  '.swift': 'text/x-swift',
  '.kt': 'text/x-kotlin',
  '.sh': 'text/x-shellscript',
  '.bash': 'text/x-shellscript',
  '.ps1': 'text/x-powershell',
  '.html': 'text/html',
  '.css': 'text/css',
  '.scss': 'text/x-scss',
};

export interface LoadedDocument {
  mime: string;
  /** The pages of a PDF, or else the one text. */
  parts: { text: string; page?: number }[];
}

/**
 * Only the worker parsers get the signal. A text is read to its end even after a cancel, so the
 * caller has to test the signal afterwards.
 */
export function loadDocument(path: string, signal?: AbortSignal): Promise<LoadedDocument> {
  const extension = extensionOf(path);
  if (extension === '.pdf') return loadPdf(path, signal);
  return extension === '.docx' ? loadDocx(path, signal) : loadText(path);
}

/** A pasted text. Its name only chooses the MIME type. */
export async function loadFromBuffer(name: string, bytes: Buffer): Promise<LoadedDocument> {
  if (bytes.length > MAX_TEXT_BYTES) throw new Error(`Buffer exceeds ${MAX_TEXT_BYTES} bytes (got ${bytes.length})`);
  const zeroAt = bytes.subarray(0, BINARY_SNIFF_BYTES).indexOf(0);
  if (zeroAt >= 0) throw new Error(`Buffer appears binary (NUL byte at offset ${zeroAt})`);
  return asText(name, bytes);
}

/** A file with an unknown extension is plain text, unless it looks binary. */
async function loadText(path: string): Promise<LoadedDocument> {
  const extension = extensionOf(path);
  // `end` is inclusive, hence the minus one. Only the head is read before the size is known, so a
  // huge binary file with an unknown extension is called unsupported, not too large.
  const zeroAt = (await buffer(createReadStream(path, { end: BINARY_SNIFF_BYTES - 1 }))).indexOf(0);
  if (zeroAt >= 0 && !EXT_TO_MIME[extension]) {
    throw new Error(`Unsupported document extension: ${extension || '(none)'}`);
  }
  const { size } = await stat(path);
  if (size > MAX_TEXT_BYTES) {
    throw new Error(`File exceeds ${MAX_TEXT_BYTES} bytes (got ${size}). Split into smaller files.`);
  }
  if (zeroAt >= 0) throw new Error(`File appears binary (NUL byte at offset ${zeroAt}): ${path}`);
  return asText(path, await readFile(path));
}

async function asText(name: string, bytes: Buffer): Promise<LoadedDocument> {
  // Unlike TextDecoder, StringDecoder keeps Latin text at one byte a character.
  const decoder = isUtf8(bytes) ? new StringDecoder() : new TextDecoder('windows-1252');
  let text = '';
  // A piece may end inside a UTF-8 character: the decoder holds the incomplete bytes back until
  // the next one. Nothing is held back after the last piece, because `isUtf8` has already found
  // the whole buffer complete. In windows-1252 each byte is a character.
  for (let start = 0; start < bytes.length; start += BYTES_DECODED_AT_ONCE) {
    const piece = bytes.subarray(start, start + BYTES_DECODED_AT_ONCE);
    // Without `stream`, Node 20 reads windows-1252 as Latin-1, which lacks the euro sign and the curly quotes.
    text += 'write' in decoder ? decoder.write(piece) : decoder.decode(piece, { stream: true });
    await nextTurn();
  }
  return { mime: EXT_TO_MIME[extensionOf(name)] ?? 'text/plain', parts: [{ text }] };
}

async function loadPdf(path: string, signal?: AbortSignal): Promise<LoadedDocument> {
  const pages = await parseInWorker('pdf', { path, lineBreaks: false }, signal).catch((cause) => {
    const message = errorMessage(cause);
    throw new Error(/password|encrypted/i.test(message) ? 'PDF is encrypted' : `PDF parse failed: ${message}`, {
      cause,
    });
  });
  // Empty pages stay in the list, so the index plus one remains the true page number.
  const parts = pages.map((text, index) => ({ text: cleanPageText(text), page: index + 1 }));
  // The characters are counted after the cleaning and over all pages together, so one full page
  // makes up for many empty ones. Pages of 40, 0 and 59 give 99 and are refused.
  const total = parts.reduce((sum, { text }) => sum + text.length, 0);
  if (total < MIN_EXTRACTED_CHARS) {
    throw new Error(`PDF appears scanned (no extractable text — only ${total} chars across ${parts.length} pages)`);
  }
  return { mime: 'application/pdf', parts };
}

/**
 * Form feeds go first, so that the line breaks around them join into one run: "a\n\f\n\nb" becomes
 * "a\n\n\nb" and then "a\n\nb".
 */
function cleanPageText(text: string): string {
  return text
    .replaceAll('\f', '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

async function loadDocx(path: string, signal?: AbortSignal): Promise<LoadedDocument> {
  const text = await parseInWorker('docx', { path }, signal).catch((cause) => {
    throw new Error(`DOCX parse failed: ${errorMessage(cause) || 'unknown'}`, { cause });
  });
  return { mime: DOCX_MIME, parts: [{ text }] };
}

function extensionOf(path: string): string {
  return extname(path).toLowerCase();
}
