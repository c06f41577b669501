import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IngestFile, RagDocument } from '#bridge';
import { sha256Hex } from '#services/base';

const MAX_INGEST_BYTES = 500 * 1024 * 1024;

type Source = Pick<RagDocument, 'sourceKind' | 'sourcePath' | 'bytes' | 'hashSha256' | 'mtime'>;

/** What a document's record says of the file or the pasted text that it is made from. */
export async function describeSource({ path, text = '', sourceKind }: IngestFile): Promise<Source> {
  if (!path) {
    const bytes = Buffer.byteLength(text);
    if (bytes > MAX_INGEST_BYTES) throw new Error(`paste exceeds ingest cap (${bytes} > ${MAX_INGEST_BYTES} bytes)`);
    return { sourceKind: sourceKind ?? 'paste', bytes, hashSha256: sha256Hex(text) };
  }
  const stats = await stat(path);
  // Reading a pipe or a device might never end.
  if (!stats.isFile()) throw new Error(`Not a regular file: ${path}`);
  if (stats.size > MAX_INGEST_BYTES) {
    throw new Error(`file exceeds ingest cap (${stats.size} > ${MAX_INGEST_BYTES} bytes). Split into smaller files.`);
  }
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path)) hash.update(piece);
  return {
    sourceKind: sourceKind ?? 'file',
    sourcePath: path,
    bytes: stats.size,
    hashSha256: hash.digest('hex'),
    mtime: Math.floor(stats.mtimeMs),
  };
}
