// Names and numbers from outside pass here before they become part of an address.

import type { PullRequestRef, RepoRef } from '#bridge';
import { githubWeb } from './addresses';

/**
 * Allows 1 to 100 characters, and the first must be a letter, digit or underscore. A name
 * therefore cannot begin with a dot or with a dash that git could read as an option.
 */
const SLUG_RE = /^\w[\w.-]{0,99}$/;
const COMMIT_ID_RE = /^[0-9a-f]{7,64}$/i;

/** The rule for the name of an owner or a repository. */
export function isValidSlug(name: unknown): name is string {
  // The pattern alone would let "a..b" through, so two dots in a row are refused separately.
  return typeof name === 'string' && SLUG_RE.test(name) && !name.includes('..');
}

/**
 * Also refuses NaN, fractions such as 1.5, and numeric strings, since isSafeInteger does not
 * convert its argument.
 */
export function isId(value: number): boolean {
  return Number.isSafeInteger(value) && value > 0;
}

export function requireCommitId(id: string): void {
  if (!COMMIT_ID_RE.test(id)) throw new Error('Invalid commit id');
}

function requireRepo({ owner, repo }: RepoRef, refusal = 'Invalid repo'): void {
  if (!isValidSlug(owner) || !isValidSlug(repo)) throw new Error(refusal);
}

/**
 * The refusal text applies to the number only; a bad owner or repository still reports "Invalid
 * repo".
 */
export function requirePullRequest(ref: PullRequestRef, refusal = 'Invalid PR number'): void {
  requireRepo(ref);
  if (!isId(ref.number)) throw new Error(refusal);
}

export function repoPath(ref: RepoRef, refusal?: string): string {
  requireRepo(ref, refusal);
  return `/repos/${ref.owner}/${ref.repo}`;
}

export function pullRequestPath(ref: PullRequestRef, refusal?: string): string {
  requirePullRequest(ref, refusal);
  return `${repoPath(ref)}/pulls/${ref.number}`;
}

export function cloneAddress(ref: RepoRef): string {
  requireRepo(ref, 'Invalid repository owner/name');
  return `${githubWeb()}/${ref.owner}/${ref.repo}.git`;
}
