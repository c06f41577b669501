import type { DiffSummary, ReviewStatus } from '#bridge';
import { gitOutput, runGit } from '../run-git';
import { parsePorcelain } from './porcelain';
import { currentBranch, DIFF } from './repository';

export async function readStatus(cwd: string): Promise<ReviewStatus> {
  const files = parsePorcelain(await gitOutput(['status', '--porcelain=v1'], cwd, 'git status failed'));
  const branch = await currentBranch(cwd);
  const distance = branch ? await distanceFromRemote(cwd) : { ahead: 0, behind: 0 };
  return { files, branch: branch ?? 'HEAD', ...distance, cwd };
}

/** Outside a repository nothing has changed. */
export async function readSummary(cwd: string): Promise<DiffSummary> {
  const results = await Promise.all([
    runGit([...DIFF, '--shortstat'], cwd),
    runGit([...DIFF, '--shortstat', '--cached'], cwd),
  ]);
  const total = (count: RegExp) => results.reduce((sum, { stdout }) => sum + Number(count.exec(stdout)?.[1] ?? 0), 0);
  return { additions: total(/(\d+) insertions?\(\+\)/), deletions: total(/(\d+) deletions?\(-\)/) };
}

async function distanceFromRemote(cwd: string): Promise<{ ahead: number; behind: number }> {
  const fromUpstream = await runGit(['rev-list', '--count', '--left-right', 'HEAD...@{u}', '--'], cwd);
  if (fromUpstream.code === 0) {
    const [ahead = 0, behind = 0] = fromUpstream.stdout.split('\t').map(Number);
    return { ahead, behind };
  }
  // A branch without an upstream has something to push too, if there is anywhere to push it.
  if ((await runGit(['remote'], cwd)).stdout === '') return { ahead: 0, behind: 0 };
  const unpushed = await runGit(['rev-list', '--count', 'HEAD', '--not', '--remotes', '--'], cwd);
  return { ahead: Number(unpushed.stdout), behind: 0 };
}
