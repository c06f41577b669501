import { readFileSync } from 'node:fs';
import type { Fields } from '#bridge';
import { renameWithRetry, writeFileAtomic } from './atomic-file';
import { sleepBlocking } from './sleep';
import { errorCode, isRecord } from './values';

/** Far longer than writing a small file takes. */
const SAVING_MS = 50;

interface GuardedRead {
  value: Fields | null;
  /** Where the corrupt file was moved. */
  preservedAs?: string;
}

export function writeJsonAtomic(path: string, value: unknown, options?: { mode?: number }): void {
  writeFileAtomic(path, JSON.stringify(value, null, 2), options);
}

/** Throws the reader's or the parser's error. A byte-order mark does not matter. */
export function readJsonFile(path: string): unknown {
  return JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''));
}

/**
 * Reads a file that holds one JSON object; anything else is moved aside. No value means that the path is
 * free to be written. A file that cannot be read or moved is not an empty file, so that throws.
 */
export function readJsonGuarded(path: string): GuardedRead {
  let value: unknown;
  try {
    value = readWhenSaved(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { value: null };
    if (!(error instanceof SyntaxError)) throw error;
  }
  if (value === null || isRecord(value)) return { value };
  return { value: null, preservedAs: moveAside(path) };
}

/** Some editors empty a file before they write it. */
function readWhenSaved(path: string): unknown {
  try {
    return readJsonFile(path);
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    sleepBlocking(SAVING_MS);
    return readJsonFile(path);
  }
}

function moveAside(path: string): string {
  const preservedAs = `${path}.corrupt-${Date.now()}`;
  try {
    renameWithRetry(path, preservedAs);
  } catch (cause) {
    const message = `${path} is corrupt JSON and could not be preserved aside`;
    console.error(`[atomic-json] ${message}`);
    throw new Error(message, { cause });
  }
  console.error(`[atomic-json] ${path} was corrupt JSON; preserved as ${preservedAs} — falling back to defaults`);
  return preservedAs;
}
