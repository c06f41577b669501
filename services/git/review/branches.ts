import type { BranchListEntry, BranchRef } from '#bridge';
import { asString } from '#services/base';
import { gitOutput } from '../run-git';

/** The short form of a name would be "heads/v1" beside a tag "v1", and checking that out detaches HEAD. */
const LIST_FORMAT = '--format=%(HEAD) %(refname:lstrip=2)\t%(upstream:short)';

/** The local branches, the one with the latest commit first. */
export async function listBranches(cwd: string): Promise<BranchListEntry[]> {
  const args = ['for-each-ref', '--sort=-committerdate', LIST_FORMAT, 'refs/heads'];
  const lines = (await gitOutput(args, cwd, 'branch list failed')).split('\n').filter(Boolean);
  return lines.map((line) => {
    const [name = '', upstream] = line.slice(2).split('\t');
    return { name, current: line.startsWith('*'), upstream: asString(upstream) };
  });
}

export async function checkout(cwd: string, name: string): Promise<BranchRef> {
  // Without the dashes, the name of a branch that is gone could mean a folder, whose edits git would throw away.
  await gitOutput(['checkout', branchArgument(name), '--'], cwd, 'checkout failed');
  return { name };
}

export async function createBranch(cwd: string, name: string): Promise<BranchRef> {
  await gitOutput(['checkout', '-b', branchArgument(name)], cwd, 'create branch failed');
  return { name };
}

function branchArgument(name: string): string {
  if (!asString(name)) throw new Error('name required');
  if (name.startsWith('-')) throw new Error('A branch name cannot begin with "-".');
  return name;
}
