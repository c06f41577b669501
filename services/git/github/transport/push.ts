/*
 * Pushes one branch to GitHub and turns git's refusals into a result with a hint for the user.
 * When a token is stored, the branch's first commit is looked up in the target repository before
 * anything is sent. The push goes to origin, and to the repository's own address if there is no
 * usable origin. Without a token neither the lookup nor that second attempt takes place, and git
 * works with the user's own credentials.
 */
import type { GitHubMode, PushBranchInput, PushBranchResult } from '#bridge';
import { errorMessage } from '#services/base';
import { isValidRefName } from '../../ref-names';
import { runGit } from '../../run-git';
import { GitHubApiError, githubRequest } from '../connection/request';
import { currentMode, getAccessToken } from '../connection/token';
import { cloneAddress, repoPath } from '../names';
import { buildAuthenticatedEnv } from './askpass';

const NO_ORIGIN = /origin.*does not appear to be a git repository|no configured push destination|no such remote/i;
const CREDENTIALS_REJECTED = 'Push failed: GitHub rejected the credentials. Try reconnecting GitHub in Settings.';

/** A push that git or GitHub refuses is a result, not an error. */
export async function pushBranch(input: PushBranchInput): Promise<PushBranchResult> {
  const { cwd, branch, setUpstream } = input;
  if (!isValidRefName(branch)) throw new Error('Invalid branch name');
  const mode = currentMode();
  const token = await getAccessToken(mode);
  const usedFallback = !token;
  const objection = token && (await objectionToHistory(input));
  if (objection) return { pushed: false, stdout: '', usedFallback, authHint: objection };

  const variables = token ? buildAuthenticatedEnv(token) : {};
  const options = setUpstream === false ? [] : ['--set-upstream'];
  // Full ref names on both sides keep a tag of the same name from being meant, and push the branch
  // under its own name.
  const refspec = `refs/heads/${branch}:refs/heads/${branch}`;
  const pushTo = (remote: string) => runGit(['push', ...options, remote, refspec], cwd, variables);
  let run = await pushTo('origin');
  // Only a missing origin leads to a second attempt. A push that origin rejected is not repeated
  // elsewhere.
  if (token && run.code !== 0 && NO_ORIGIN.test(run.stderr)) run = await pushTo(cloneAddress(input));

  if (run.code === 0) return { pushed: true, stdout: run.stdout.trim(), usedFallback };
  return { pushed: false, stdout: run.stdout, usedFallback, authHint: friendlyAuthHint(run.stderr, mode) };
}

/** A task may work in another folder than the clone, and what was published cannot be taken back. */
async function objectionToHistory(input: PushBranchInput): Promise<string | undefined> {
  const { cwd, branch, owner, repo } = input;
  const path = repoPath(input);
  const { stdout } = await runGit(['rev-list', '--max-parents=0', `refs/heads/${branch}`, '--'], cwd);
  // Merged histories can have several root commits, and the last one listed is taken. Empty output
  // splits into one empty string, which the next check catches.
  const firstCommit = stdout.trim().split('\n').at(-1);
  // Without such a branch the push fails by itself.
  if (!firstCommit) return;
  try {
    await githubRequest(`${path}/git/commits/${firstCommit}`);
  } catch (error) {
    const status = error instanceof GitHubApiError ? error.status : undefined;
    // The repository is empty, and takes any history.
    if (status === 409) return;
    if (status === 401) return CREDENTIALS_REJECTED;
    // 404 and 422 mean that the repository does not have this commit. Any other failure, such as a
    // 502, leaves the question open, and the push is held back then too.
    return status === 404 || status === 422
      ? `This folder's history does not belong to ${owner}/${repo}. Nothing was pushed.`
      : `This folder's history could not be compared with ${owner}/${repo} (${errorMessage(error)}). Nothing was pushed.`;
  }
}

/**
 * Takes git's error output and gives undefined when no case fits. The patterns look for whole
 * phrases, since branch names appear in that output too: "error: 403" matches a failed request,
 * but not a branch called fix-403.
 */
export function friendlyAuthHint(stderr: string, mode: GitHubMode): string | undefined {
  if (/without `workflow` scope/i.test(stderr)) {
    return 'Push rejected: this GitHub sign-in may not change workflow files. Push from a terminal.';
  }
  if (/authentication failed|could not read username|error: 403/i.test(stderr)) {
    if (mode !== 'none') return CREDENTIALS_REJECTED;
    return 'Push failed: no GitHub credentials. Connect GitHub in Settings, or configure local Git credentials.';
  }
  // Both patterns are needed, because git also writes "rejected" for refusals that a pull would
  // not cure.
  if (/rejected/i.test(stderr) && /non-fast-forward|fetch first/i.test(stderr)) {
    return 'Push rejected (non-fast-forward). Pull/rebase the latest base branch and retry.';
  }
}
