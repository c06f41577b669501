/*
 * Works out where a clone should go and runs git to make it. The two steps are separate:
 * cloneRepository uses targetDir as given and does not call resolveCloneTarget.
 */
import hostPaths, { type PlatformPath } from 'node:path';
import type { RepoRef } from '#bridge';
import { asString } from '#services/base';
import { runGit } from '../../run-git';
import { getAccessToken } from '../connection/token';
import { cloneAddress, isValidSlug } from '../names';
import { buildAuthenticatedEnv } from './askpass';

/** The chosen folder itself when it has the repository's name, else a folder of that name in it. */
export function resolveCloneTarget(baseDir: string, repoName: string, paths: PlatformPath = hostPaths): string {
  if (!asString(baseDir)) throw new Error('baseDir required');
  if (!isValidSlug(repoName)) throw new Error(`Invalid repoName: ${repoName}`);
  // basename ignores a trailing separator, so "/code/app/" counts as "app" and is used itself.
  // "/code/myapp" becomes "/code/myapp/app", because the whole last segment has to match.
  return paths.basename(baseDir) === repoName ? paths.resolve(baseDir) : paths.resolve(baseDir, repoName);
}

export async function cloneRepository({ targetDir, ...ref }: RepoRef & { targetDir: string }) {
  const address = cloneAddress(ref);
  if (!asString(targetDir)) throw new Error('targetDir is required');
  if (targetDir.startsWith('-')) throw new Error('targetDir must not begin with "-"');
  const token = await getAccessToken();
  // Without a token git gets no extra variables and relies on the user's own setup.
  const variables = token ? buildAuthenticatedEnv(token) : {};
  // A relative targetDir is resolved against the process's working directory.
  const { code, stderr } = await runGit(['clone', '--', address, targetDir], process.cwd(), variables);
  if (code !== 0) throw new Error(stderr.trim() || 'git clone failed');
  return { localPath: targetDir };
}
