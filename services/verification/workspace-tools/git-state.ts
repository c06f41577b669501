// Git runs here outside the sandbox and without approval, in a repository whose settings a sandboxed command can
// write. So it must start no program that they name: no converter, filter or transport, and no git in a submodule.

import { createHash, type Hash } from 'node:crypto';
import { join } from 'node:path';
import { setImmediate as nextLoopTurn } from 'node:timers/promises';
import type { ProofReceipt } from '#bridge';
import { DIFF, runGit, streamGit } from '#services/git';
import { hashFileAt } from '../world-model/file-hash';

const CHANGED_FILES_CAP = 20;
const STATUS = ['status', '--porcelain=v1', '--branch', '--ignore-submodules=dirty'];
const BINARY_DIFF = [...DIFF, '--no-textconv', '--binary', '--ignore-submodules=dirty', '--submodule=short'];
/** A partial clone would fetch the objects that it lacks. */
const NO_TRANSPORT = { GIT_ALLOW_PROTOCOL: 'none' };

export interface GitStatusSummary {
  branch: string | null;
  isDirty: boolean;
  ahead: number;
  behind: number;
  changedFiles: { status: string; path: string }[];
  totalChanged: number;
  truncated: boolean;
  error?: string;
}

type GitProofState = Pick<ProofReceipt, 'gitHead' | 'gitDirty' | 'diffHash'>;

export async function summarizeGitStatus(directory: string): Promise<GitStatusSummary> {
  const failure = (error: string) => ({ ...parseGitStatusOutput(''), error });
  const unfiltered = await withoutOwnFilters(directory);
  if (!unfiltered) return failure('git status was not run: the repository has a filter that cannot be switched off');
  const { stdout, stderr, code } = await runGit([...unfiltered, ...STATUS], directory, NO_TRANSPORT);
  if (code === 0) return parseGitStatusOutput(stdout);
  return failure(stderr.trim() || 'git status failed (not a git repository?)');
}

export async function getGitProofState(directory: string, signal?: AbortSignal): Promise<GitProofState> {
  const head = await runGit(['rev-parse', 'HEAD'], directory);
  return {
    gitHead: head.code === 0 ? head.stdout.trim() : undefined,
    gitDirty: (await summarizeGitStatus(directory)).isDirty,
    diffHash: await currentDiffHash(directory, signal),
  };
}

/** One hash over all that is not committed, the same in every folder of the repository. There is none outside one. */
export async function currentDiffHash(directory: string, signal?: AbortSignal): Promise<string | undefined> {
  const unfiltered = await withoutOwnFilters(directory);
  if (!unfiltered) return undefined;
  const diff = [...unfiltered, ...BINARY_DIFF];
  let hash = createHash('sha256');
  // A diff may be larger than any string, so it is hashed as it comes, in a copy that is dropped if git fails.
  async function addDiff(...options: string[]): Promise<boolean> {
    const extended = hash.copy();
    const add = (text: string) => extended.update(text);
    const succeeded = await streamGit([...diff, ...options], directory, add, signal, NO_TRANSPORT);
    signal?.throwIfAborted();
    if (succeeded) hash = extended;
    return succeeded;
  }

  const hasUnstaged = await addDiff();
  hash.update('\n---staged---\n');
  const hasStaged = await addDiff('--cached');
  if (!hasUnstaged && !hasStaged) return undefined;
  await addUntrackedFiles(hash, directory, signal);
  return hash.digest('hex');
}

/** Options that switch off the repository's filters and keep the user's. None when a name cannot stand in an option. */
async function withoutOwnFilters(directory: string): Promise<string[] | undefined> {
  const { stdout } = await runGit(['config', '--show-scope', '--name-only', '--get-regexp', '^filter\\.'], directory);
  const keys = stdout.split('\n').flatMap((line) => /^(?:local|worktree)\t(.*)/s.exec(line)?.[1] ?? []);
  return keys.every((key) => /^[\w.-]+$/.test(key)) ? keys.flatMap((key) => ['-c', `${key}=`]) : undefined;
}

async function addUntrackedFiles(hash: Hash, directory: string, signal?: AbortSignal): Promise<void> {
  const root = (await runGit(['rev-parse', '--show-toplevel'], directory)).stdout.replace(/\n$/, '') || directory;
  const { stdout } = await runGit(['ls-files', '--others', '--exclude-standard', '-z'], root);
  const paths = stdout.split('\0').filter(Boolean).sort();
  if (paths.length > 0) hash.update('\n---untracked---\n');
  for (const path of paths) {
    const file = hashFileAt(join(root, path));
    hash.update(`${path} ${file ? (file.hash ?? `${file.size} ${file.mtimeMs}`) : ''}\n`);
    // There may be a whole folder of packages that nobody has ignored yet.
    await nextLoopTurn();
    signal?.throwIfAborted();
  }
}

function parseGitStatusOutput(porcelain: string): GitStatusSummary {
  const lines = porcelain.split(/\r?\n/).filter(Boolean);
  const header = lines[0]?.startsWith('## ') ? (lines.shift() ?? '') : '';
  const distance = (word: string) => Number(new RegExp(`\\b${word} (\\d+)`).exec(header)?.[1] ?? 0);
  return {
    branch: header.replace(/^## (No commits yet on )?/, '').split(/\.\.\.|\s/)[0] || null,
    isDirty: lines.length > 0,
    ahead: distance('ahead'),
    behind: distance('behind'),
    changedFiles: lines
      .slice(0, CHANGED_FILES_CAP)
      .map((line) => ({ status: line.slice(0, 2).trim(), path: line.slice(3) })),
    totalChanged: lines.length,
    truncated: lines.length > CHANGED_FILES_CAP,
  };
}
