// A large tool result would crowd everything else out of the model's context. It goes to a file instead, and the
// model gets its beginning, its end and a reference by which `read_tool_result` pages through the rest.

import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { cutText, errorMessage, userDataPath, writeFileAtomic } from '#services/base';
import { readSetting } from '#services/settings';

const FOLDER = 'tool-results';
const HEAD_CHARS = 2048;
const TAIL_CHARS = 1024;

/** The model chooses the size of these tools' answers. A full page fits below the floor, however it is escaped. */
const SELF_SIZED_TOOLS = new Set(['read_tool_result', 'workspace_context']);
const SELF_SIZED_FLOOR_BYTES = 65_536;

interface SpillOptions {
  /** In UTF-8 bytes, from `spillThreshold`. At 0 or less nothing is spilled. */
  threshold: number;
  /** Names the file, which is written only when it is missing: one reference must always stand for one text. */
  ref?: string;
}

interface SpillOutcome {
  /** The text to give the model. */
  result: string;
  spilled: boolean;
  /** Absent when no file holds the text. */
  ref?: string;
  chars?: number;
}

export function spillDir(): string {
  const folder = userDataPath(FOLDER);
  mkdirSync(folder, { recursive: true });
  return folder;
}

export function isSpillRef(ref: string): boolean {
  return /^[\w-]+$/.test(ref);
}

export function spillPath(ref: string): string {
  if (!isSpillRef(ref)) throw new Error('invalid ref');
  return join(userDataPath(FOLDER), `${ref}.txt`);
}

/** The threshold that the settings give to the results of this tool. */
export function spillThreshold(toolName = ''): number {
  const threshold = readSetting('toolResultSpill') ? readSetting('toolResultSpillBytes') : 0;
  return threshold > 0 && SELF_SIZED_TOOLS.has(toolName) ? Math.max(threshold, SELF_SIZED_FLOOR_BYTES) : threshold;
}

/** Never throws: the tool has run by now, and its result must still reach the model. */
export function maybeSpillToolResult(text: string, { threshold, ref = randomUUID() }: SpillOptions): SpillOutcome {
  if (!exceeds(text, threshold)) return { result: text, spilled: false };
  try {
    const path = spillPath(ref);
    if (!existsSync(path)) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileAtomic(path, text, { mode: 0o600 });
    }
    return { result: formatSpillPreview(text, ref), spilled: true, ref, chars: text.length };
  } catch (error) {
    console.error('[spill] a tool result could not be kept:', errorMessage(error));
    return { result: formatSpillPreview(text, undefined), spilled: true, chars: text.length };
  }
}

function exceeds(text: string, threshold: number): boolean {
  return threshold > 0 && Buffer.byteLength(text) > threshold;
}

function formatSpillPreview(text: string, ref: string | undefined): string {
  const head = cutText(text, HEAD_CHARS);
  // A character that the cut splits in two goes with the elided part: providers refuse half a surrogate pair.
  const tail = text.slice(Math.max(head.length, text.length - TAIL_CHARS)).replace(/^[\udc00-\udfff]/, '');
  const elided = text.length - head.length - tail.length;
  const rest = ref ? `Read any range with read_tool_result(ref="${ref}", start, end).` : 'The rest could not be kept.';
  // A copy, since parts of a text would keep the whole of it in memory.
  return structuredClone(`${head}\n\n[… ${elided} of ${text.length} characters elided. ${rest} …]\n\n${tail}`);
}
