import { readFileSync, statSync } from 'node:fs';
import { capText } from '#services/base';
import { confineToWorkspace } from '#services/exec';
import { applyHunks, HunkMismatchError, type PatchHunk } from '#services/tools';

const EVIDENCE_LINE_CAP = 12;
const EVIDENCE_CHAR_CAP = 800;

export type DryRun = { ok: true; content: string } | { ok: false; hunkIndex: number; evidence: string };

/** Applies the hunks in memory, with the very code that would apply them on disk. */
export function dryRunUpdate({ hunks }: { hunks: PatchHunk[] }, raw: string): DryRun {
  try {
    return { ok: true, content: applyHunks(raw, hunks) };
  } catch (error) {
    if (!(error instanceof HunkMismatchError)) throw error;
    const { hunkIndex, expected } = error;
    const lines = linesOf(applyHunks(raw, hunks.slice(0, hunkIndex)));
    return { ok: false, hunkIndex, evidence: anchorEvidence(lines, expected) };
  }
}

/** The gate quotes files before anybody has approved the call, so it follows no link out of the workspace. */
export function readWorkspaceText(workspaceRoot: string, file: string): string | undefined {
  try {
    const real = confineToWorkspace(file, workspaceRoot);
    return real && statSync(real).isFile() ? readFileSync(real, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}

/** The lines as a patch writes them: without line ends and without a byte-order mark. */
export function linesOf(text: string): string[] {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

function anchorEvidence(lines: string[], expected: string[]): string {
  const probe = expected.find((line) => line.trim() !== '');
  if (probe === undefined) return 'The hunk has no context or deletion lines to anchor with.';
  const quote = (index: number) => `Current bytes:\n${quoteRegion(lines, index, expected.length)}`;

  const exact = lines.indexOf(probe);
  if (exact >= 0) {
    return `The first expected line matches at line ${exact + 1}, but the full block does not. ${quote(exact)}`;
  }
  const loose = lines.findIndex((line) => line.trim() === probe.trim());
  if (loose >= 0) return `Line ${loose + 1} matches the hunk apart from whitespace. ${quote(loose)}`;
  return 'No line of the expected block exists in the current file. The file content differs from what the patch assumes.';
}

/** The block, with one line before it and one after. */
function quoteRegion(lines: string[], index: number, blockLength: number): string {
  const from = Math.max(0, index - 1);
  const region = lines
    .slice(from, index + Math.min(blockLength, EVIDENCE_LINE_CAP) + 1)
    .map((line, offset) => `${from + offset + 1}| ${line}`)
    .join('\n');
  return capText(region, EVIDENCE_CHAR_CAP);
}
