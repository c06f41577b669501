// The GraphQL operations are known by the field that they ask for. Their documents are not checked.

import type { FakePull, FakeRepository, Json } from './repository';

const THREADS_PER_PAGE = 100;

/**
 * GraphQL reports an error inside an ordinary answer, so this is returned and sent with status 200
 * instead of being thrown as a `Refusal`.
 */
const failure = (message: string) => ({ data: null, errors: [{ message }] });
/**
 * A thread has no record of its own. Its id comes from its first comment, so comment 1005 begins
 * thread PRRT_1005.
 */
const threadId = (comment: Json) => `PRRT_${comment.id}`;

export function answerGraphql(repositories: FakeRepository[], { query, variables }: Json): Json {
  const pulls = repositories.flatMap((repository) => repository.pulls);
  // The opening bracket must follow the name, so a field asked for without arguments does not
  // match. The group takes in the optional `un`, which keeps resolving and its opposite apart
  // below.
  const field = /\b(reviewThreads|addPullRequestReviewThread|(un)?resolveReviewThread)\(/.exec(query)?.[1];
  if (!field) return failure('Unknown field');
  if (field === 'addPullRequestReviewThread') return addThread(pulls, variables.input);
  if (field === 'reviewThreads') {
    const repository = repositories.find(({ record }) => record.full_name === `${variables.owner}/${variables.repo}`);
    const pull = repository?.pulls.find(({ record }) => record.number === variables.number);
    return pull ? listThreads(pull, Number(variables.after ?? 0)) : failure('Could not resolve to a PullRequest');
  }
  const first = pulls.flatMap(({ comments }) => comments).find((comment) => threadId(comment) === variables.id);
  if (!first) return failure('Could not resolve to a node');
  // The mark lives on the thread's first comment, where `listThreads` reads it.
  first.resolved = field === 'resolveReviewThread';
  return { data: { [field]: { thread: { isResolved: first.resolved } } } };
}

function listThreads({ comments }: FakePull, start: number): Json {
  const firsts = comments.filter((comment) => !comment.in_reply_to_id);
  // The cursor is the index of the next thread. With 250 threads and `after` at 100, the page
  // holds indexes 100 to 199, and `hasNextPage` is true because 200 < 250.
  const end = start + THREADS_PER_PAGE;
  const nodes = firsts.slice(start, end).map((first) => {
    const nodes = comments
      .filter((comment) => comment === first || comment.in_reply_to_id === first.id)
      .map(({ id, body, user, created_at }) => ({
        id: `PRRC_${id}`,
        databaseId: id,
        body,
        author: { login: user.login },
        createdAt: created_at,
      }));
    // A test makes a thread outdated by setting `line` of its first comment to null. A missing
    // `line` does not count.
    return {
      id: threadId(first),
      isResolved: Boolean(first.resolved),
      isOutdated: first.line === null,
      path: first.path,
      comments: { nodes },
    };
  });
  const pageInfo = { hasNextPage: end < firsts.length, endCursor: `${end}` };
  return { data: { repository: { pullRequest: { reviewThreads: { pageInfo, nodes } } } } };
}

function addThread(pulls: FakePull[], { pullRequestReviewId, path, body, line, side, startLine = null }: Json): Json {
  for (const pull of pulls) {
    const review = pull.reviews.find(({ node_id }) => node_id === pullRequestReviewId);
    if (!review) continue;
    // A review that was already submitted takes no more threads. This shows as a null thread
    // without `errors`, unlike an unknown review.
    if (review.state !== 'PENDING') return { data: { addPullRequestReviewThread: { thread: null } } };
    const { id, html_url, user, created_at } = pull.addComment({
      pull_request_review_id: review.id,
      path,
      body,
      line,
      side,
      start_line: startLine,
    });
    const author = { login: user.login, avatarUrl: user.avatar_url };
    const comment = { id, body, htmlUrl: html_url, user: author, createdAt: created_at, updatedAt: created_at };
    return { data: { addPullRequestReviewThread: { thread: { comments: { nodes: [comment] } } } } };
  }
  return failure('Could not resolve to a node');
}
