// Which pull requests a task works on. A model's tools reach no others.

import type { ConversationPullRequest, GitHubPullRequest } from '#bridge';
import { getDb } from '#services/db';

/**
 * The aliases are the member names of `ConversationPullRequest`, so a row can be returned as it
 * is. The upsert and the list share them and thus give the same shape.
 */
const COLUMNS = `conversation_id AS conversationId, pr_number AS prNumber, full_name AS fullName, html_url AS htmlUrl,
  title, created_at AS createdAt, repo_id AS repoId, base_sha AS baseSha, head_sha AS headSha, updated_at AS updatedAt`;

/**
 * A conversation has one row for each repository name and number. Binding again leaves
 * `created_at` alone, so the row keeps its place in the list. `coalesce` keeps a stored id or
 * commit when the new value is null, and fills in an id that was unknown at first.
 */
const UPSERT_SQL = `
  INSERT INTO conversation_pull_requests
    (conversation_id, pr_number, full_name, html_url, title, created_at, repo_id, base_sha, head_sha, updated_at)
  VALUES (@conversationId, @number, @fullName, @htmlUrl, @title, @now, @repoId, @baseSha, @headSha, @now)
  ON CONFLICT (conversation_id, full_name, pr_number) DO UPDATE SET
    html_url = @htmlUrl, title = @title, repo_id = coalesce(@repoId, repo_id),
    base_sha = coalesce(@baseSha, base_sha), head_sha = coalesce(@headSha, head_sha), updated_at = @now
  RETURNING ${COLUMNS}`;

/** Binds the pull request, or brings its binding up to date. */
export function linkPullRequestToConversation(
  conversationId: string,
  { fullName, id: repoId }: { fullName: string; id: number | null },
  { number, htmlUrl, title, base, head }: GitHubPullRequest,
): ConversationPullRequest {
  const commits = { baseSha: base.sha, headSha: head.sha };
  const values = { conversationId, fullName, repoId, number, htmlUrl, title, ...commits, now: Date.now() };
  // With `RETURNING` both the insert and the update yield their row, so there is a first element
  // either way.
  return getDb().prepare(UPSERT_SQL).all(values)[0] as ConversationPullRequest;
}

/** The newest binding first. */
export function listPullRequestsForConversation(conversationId: string): ConversationPullRequest[] {
  // The `rowid` settles the order of bindings that were made in the same millisecond.
  return getDb()
    .prepare<[string], ConversationPullRequest>(
      `SELECT ${COLUMNS} FROM conversation_pull_requests WHERE conversation_id = ? ORDER BY created_at DESC, rowid DESC`,
    )
    .all(conversationId);
}

/** A name may have passed to another repository since it was bound. */
export function assertBoundRepository(binding: ConversationPullRequest, repo: { id: number; fullName: string }): void {
  // GitHub's names ignore case, so "Octo/App" and "octo/app" are the same repository.
  if (binding.fullName.toLowerCase() !== repo.fullName.toLowerCase()) {
    throw new Error('GitHub repository identity does not match the bound pull request');
  }
  // A binding may have been stored without an id. Then the name is all that can be compared.
  if (binding.repoId !== null && binding.repoId !== repo.id) {
    throw new Error('GitHub repository id changed for the bound pull request');
  }
}
