import { readFileSync } from 'node:fs';
import { perRun } from '#platform';
import { cutText, isFileSafe } from '#services/base';
import { confineToWorkspace } from '#services/exec';

const CANDIDATE_NAMES = ['AGENTS.md', 'agents.md', 'Agents.md'];
const CAP = 20_000;
const CACHE_MS = 5000;

const lastRead = perRun(() => new Map<string, { text: string; at: number }>());

/** The workspace's instructions for models. Empty when there are none or they cannot be read. */
export function readAgentsMd(workspaceRoot: string): string {
  const cached = lastRead().get(workspaceRoot);
  if (cached?.text && Date.now() - cached.at < CACHE_MS) return cached.text;
  const text = readFromDisk(workspaceRoot);
  lastRead().set(workspaceRoot, { text, at: Date.now() });
  return text;
}

function readFromDisk(workspaceRoot: string): string {
  // A repository, or a sandboxed command, could make the file a link to the user's keys.
  const path = CANDIDATE_NAMES.flatMap((name) => confineToWorkspace(name, workspaceRoot) ?? []).find(isFileSafe);
  try {
    const text = path ? readFileSync(path, 'utf8') : '';
    return text.length > CAP ? `${cutText(text, CAP)}\n\n[…truncated…]` : text;
  } catch {
    return '';
  }
}
