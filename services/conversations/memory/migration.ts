// Early versions kept memories in the table `memory_entries`. Its rows become files once, and stay as they are.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DEFAULT_PROJECT_SLUG, memorySlug } from '#bridge';
import { cutText, errorMessage, writeFileAtomic } from '#services/base';
import { getDb } from '#services/db';
import { DESCRIPTION_MAX_CHARS, firstLine } from './entries';
import { memoryBaseDir, memoryFilePath } from './folders';
import { serializeMemoryMarkdown } from './format';

const MIGRATION_MARKER = '.migrated-from-sqlite';
const CUT_DESCRIPTION_CHARS = 117;

interface LegacyRow {
  id: number;
  content: string;
}

/** After any failure the marker stays unwritten, so the next start tries again. */
export function migrateLegacyEntries(): void {
  const marker = join(memoryBaseDir(), MIGRATION_MARKER);
  if (existsSync(marker)) return;
  // Every row is tried before the outcomes are judged, so one that fails does not hold up those
  // after it.
  const outcomes = readLegacyRows()?.map(migrateRow);
  // Unreadable rows give undefined and leave the marker unwritten; an empty table gives an empty
  // list, which passes, and the marker is written.
  if (!outcomes?.every(Boolean)) return;
  try {
    writeFileAtomic(marker, new Date().toISOString());
  } catch (error) {
    console.error('[memory-store] failed to write migration marker', error);
  }
}

function readLegacyRows(): LegacyRow[] | undefined {
  try {
    return getDb().prepare<[], LegacyRow>('SELECT id, content FROM memory_entries ORDER BY id').all();
  } catch (error) {
    console.warn('[memory-store] legacy migration skipped:', errorMessage(error));
    return undefined;
  }
}

/** Whether the row has its file now. */
function migrateRow({ id, content }: LegacyRow): boolean {
  const line = firstLine(content);
  // The id keeps rows with equal first lines apart and gives a row the same name on every attempt.
  // Row 7 with an empty first line becomes `migrated_7__7`.
  const name = `${line ? memorySlug(line) : `migrated_${id}`}__${id}`;
  const path = memoryFilePath(DEFAULT_PROJECT_SLUG, name);
  // A file from an earlier attempt counts as done and is not written again, so edits made to it
  // since then survive.
  if (existsSync(path)) return true;
  // Only the description is shortened; the body below keeps the whole content.
  const description = line.length > DESCRIPTION_MAX_CHARS ? `${cutText(line, CUT_DESCRIPTION_CHARS)}…` : line;
  try {
    writeFileAtomic(path, serializeMemoryMarkdown({ name, description, type: 'project', body: content }));
    return true;
  } catch (error) {
    console.error('[memory-store] migrate write failed', path, error);
    return false;
  }
}
