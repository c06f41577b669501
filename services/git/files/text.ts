import { readFile, stat } from 'node:fs/promises';
import type { TextFileContent } from '#bridge';

export const TEXT_READ_CAP = 2_000_000;
const BINARY_PROBE_BYTES = 4096;

export async function readText(path: string): Promise<TextFileContent> {
  const size = await sizeToRead(path);
  if (size > TEXT_READ_CAP) {
    throw new Error(`File too large (${megabytes(size)} MB). Cap is ${megabytes(TEXT_READ_CAP)} MB.`);
  }
  const bytes = await readFile(path);
  if (looksBinary(bytes)) throw new Error('Binary file — not previewable as text.');
  return { content: bytes.toString(), size };
}

/** Throws for a pipe or a device, whose reading might never end. */
export async function sizeToRead(path: string): Promise<number> {
  const stats = await stat(path);
  if (!stats.isFile() && !stats.isDirectory()) throw new Error('Not a regular file.');
  return stats.size;
}

export function looksBinary(bytes: Buffer): boolean {
  return bytes.subarray(0, BINARY_PROBE_BYTES).includes(0);
}

/** UTF-16 when a byte-order mark says so, else UTF-8. Undefined for what is no text. */
export function decodeText(bytes: Buffer): string | undefined {
  const mark = bytes.toString('hex', 0, 2);
  if (mark === 'fffe') return new TextDecoder('utf-16le').decode(bytes);
  if (mark === 'feff') return new TextDecoder('utf-16be').decode(bytes);
  return looksBinary(bytes) ? undefined : bytes.toString();
}

function megabytes(bytes: number): string {
  return (bytes / 1_000_000).toFixed(1);
}
