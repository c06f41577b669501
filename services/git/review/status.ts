import type { DiffSummary, ReviewStatus } from '#bridge';
import { gitOutput, runGit } from '../run-git';
import { parsePorcelain } from './porcelain';
import { DIFF } from './repository';

/** It refreshes unasked, so a single process tells as much as it can. */
export async function readStatus(cwd: string): Promise<ReviewStatus> {
  const output = await gitOutput(['status', '--porcelain=v1', '--branch', '--ahead-behind'], cwd, 'git status failed');
  const [header = ''] = output.split('\n', 1);
  // "## main...origin/main [ahead 1, behind 2]", or "## HEAD (no branch)".
  const branch = /^## (?:No commits yet on )?(\S+?)(?:\.\.\.|$)/.exec(header)?.[1];
  const hasUpstream = header.includes('...') && !header.endsWith(' [gone]');
  const ahead = hasUpstream || !branch ? numberAfter('ahead', header) : await countUnpushed(cwd);
  const files = parsePorcelain(output.slice(header.length + 1));
  return { files, branch: branch ?? 'HEAD', ahead, behind: numberAfter('behind', header), cwd };
}

function numberAfter(word: string, text: string): number {
  return Number(new RegExp(`\\b${word} (\\d+)`).exec(text)?.[1] ?? 0);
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

/** A branch without an upstream has something to push too, if there is anywhere to push it. */
async function countUnpushed(cwd: string): Promise<number> {
  if ((await runGit(['remote'], cwd)).stdout === '') return 0;
  return Number((await runGit(['rev-list', '--count', 'HEAD', '--not', '--remotes', '--'], cwd)).stdout);
}
