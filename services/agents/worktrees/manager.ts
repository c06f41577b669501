// Gives a run or a task a git worktree on a branch of its own, and takes it away again when nothing would be lost.

import { mkdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { runGit } from '#services/git';

/** Below the user-data folder a checkout easily passes the 260 characters of Windows. Other systems ignore this. */
const LONG_PATHS = ['-c', 'core.longpaths=true'];

export interface AgentWorktree {
  path: string;
  branch: string;
}

interface WorktreeFinalizeResult extends AgentWorktree {
  /** The folder was left in place. */
  keep: boolean;
  /** It holds changed files, or commits that exist nowhere else. */
  hasChanges: boolean;
  removed: boolean;
  warning?: string;
}

interface WorktreeManagerOptions {
  /** The repository that the worktrees are made from. */
  baseCwd: string;
  /** The folder that holds them. */
  workspacesRoot: string;
  /** Default: the repository's HEAD. */
  baseRef?: string;
}

export type AgentWorktreeManager = ReturnType<typeof createAgentWorktreeManager>;

export function createAgentWorktreeManager(options: WorktreeManagerOptions) {
  const { baseCwd, workspacesRoot } = options;
  if (!baseCwd) throw new Error('createAgentWorktreeManager: baseCwd is required');
  if (!workspacesRoot) throw new Error('createAgentWorktreeManager: workspacesRoot is required');
  if (!isAbsolute(workspacesRoot)) throw new Error('createAgentWorktreeManager: workspacesRoot must be absolute');
  try {
    mkdirSync(workspacesRoot, { recursive: true });
  } catch (error) {
    console.warn('[worktree-runner] failed to pre-create workspacesRoot (continuing):', error);
  }
  return {
    create: (runId: string) => createWorktree(runId, options),
    /** Never fails: what git refuses is in the warning. */
    finalize: (worktree: AgentWorktree) => finalizeWorktree(worktree, baseCwd),
  };
}

async function createWorktree(runId: string, options: WorktreeManagerOptions): Promise<AgentWorktree> {
  if (!runId) throw new Error('worktree create: runId required');
  const name = runId.replace(/[^\w.-]/g, '');
  const path = join(options.workspacesRoot, name);
  const branch = `oskavel-agent/${name}`;
  const add = ['worktree', 'add', '-b', branch, '--', path, ...(options.baseRef ? [options.baseRef] : [])];
  const { code, stdout, stderr } = await runGit([...LONG_PATHS, ...add], options.baseCwd);
  if (code === 0) return { path, branch };
  throw new Error(`worktree create failed (code ${code}): ${stderr.trim() || stdout.trim() || 'unknown error'}`);
}

async function finalizeWorktree({ path, branch }: AgentWorktree, baseCwd: string): Promise<WorktreeFinalizeResult> {
  const kept = { keep: true, hasChanges: false, path, branch, removed: false };
  const changedFiles = ['status', '--porcelain', '--untracked-files=normal'];
  const ownCommits = [
    'rev-list',
    '-n',
    '1',
    'HEAD',
    '--not',
    `--exclude=${branch}`,
    '--branches',
    '--remotes',
    '--tags',
  ];
  for (const args of [changedFiles, ownCommits]) {
    const { output, warning } = await step(`git ${args[0]}`, args, path);
    if (warning) return { ...kept, warning };
    if (output) return { ...kept, hasChanges: true };
  }

  const removal = await step('worktree remove', ['worktree', 'remove', '--force', '--', path], baseCwd);
  if (removal.warning) return { ...kept, warning: removal.warning };
  const { warning } = await step('branch delete', ['branch', '-D', '--', branch], baseCwd);
  return { ...kept, keep: false, removed: true, ...(warning && { warning }) };
}

async function step(name: string, args: string[], cwd: string): Promise<{ output?: string; warning?: string }> {
  const { code, stdout, stderr } = await runGit([...LONG_PATHS, ...args], cwd);
  return code === 0 ? { output: stdout.trim() } : { warning: `${name} failed (code ${code}): ${stderr.trim()}` };
}
