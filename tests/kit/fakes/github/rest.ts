// The REST routes below /repos/owner/name, as GitHub documents them. Every other one is not found.

import { changedFile, type FakePull, type FakeRepository, type Json, TIME } from './repository';

/**
 * Thrown from any depth of a route, it ends the request. The server's handler catches it and sends
 * its status and message.
 */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

export interface RestRequest {
  method: string;
  query: URLSearchParams;
  body: Json;
}

const REVIEW_STATES: Json = { APPROVE: 'APPROVED', REQUEST_CHANGES: 'CHANGES_REQUESTED', COMMENT: 'COMMENTED' };
const FILE_STATUSES: Json = { A: 'added', D: 'removed' };

/**
 * The return type `never` lets callers write `find(...) ?? notFound()` and go on with a value that
 * is surely there.
 */
export function notFound(): never {
  throw new Refusal(404, 'Not Found');
}

export function pageOf<Entry>(entries: Entry[], query: URLSearchParams): Entry[] {
  // Pages count from 1. With `per_page=50` and `page=3`, `start` is 100 and the entries 100 to 149
  // are returned. More than 100 per page is cut to 100, and a page beyond the end is empty.
  const size = Math.min(100, Number(query.get('per_page') ?? 30));
  const start = (Number(query.get('page') ?? 1) - 1) * size;
  return entries.slice(start, start + size);
}

/** Runs the first route that matches. A ":" in its name stands for one piece of the path, which it is given. */
function route(method: string, path: string, routes: Record<string, (piece: string) => unknown>): unknown {
  for (const [name, answer] of Object.entries(routes)) {
    // The piece ends at a slash and is decoded only after the match, so "main...feature%2Fx" stays
    // one piece and arrives as "main...feature/x". Only the first ":" of a name is replaced, so a
    // route can have one such piece.
    const match = new RegExp(`^${name.replace(':', '([^/]+)')}$`).exec(`${method} ${path || '/'}`);
    if (match) return answer(decodeURIComponent(match[1] ?? ''));
  }
  return notFound();
}

export function answerRepository(repository: FakeRepository, path: string, request: RestRequest): unknown {
  const { method, query, body } = request;
  const { pulls, issues } = repository;
  // "/pulls/7/reviews" gives the number 7 and "/reviews" for `answerPull`. "/pulls" itself does
  // not match and goes on to the routes below.
  const [, number, below = ''] = /^\/pulls\/(\d+)(.*)/.exec(path) ?? [];
  if (number) return answerPull(pulls.find(({ record }) => record.number === +number) ?? notFound(), below, request);

  const records = pulls.map(({ record }) => record);
  // Newest come first, as the lists grow at their end. Filtering precedes paging, so a page is
  // filled with entries of the wanted state. Without `state` in the query only open ones are
  // listed.
  const listed = (all: Json[]) =>
    pageOf(all.filter(({ state }) => [state, 'all'].includes(query.get('state') ?? 'open')).reverse(), query);
  // A commit is known here only while it is the head of a pull request. After `push`, the former
  // id is not found.
  const pullAt = (sha: string) => pulls.find(({ record }) => record.head.sha === sha) ?? notFound();
  return route(method, path, {
    'GET /': () => repository.record,
    'GET /pulls': () => listed(records),
    'POST /pulls': () => openPull(repository, body),
    'GET /issues': () => listed([...issues, ...records.map((record) => ({ ...record, pull_request: {} }))]),
    'GET /compare/:': (range) => compare(repository, ...(range.split('...') as [string, string])),
    'GET /commits/:/status': (sha) => ({ statuses: pageOf(pullAt(sha).statuses, query) }),
    'GET /commits/:/check-runs': (sha) => ({ check_runs: pageOf(pullAt(sha).checkRuns, query) }),
    'GET /git/commits/:': (sha) => {
      // No refs means that nothing was pushed yet, which gets an answer other than the 404 for an
      // unknown commit.
      if (!repository.git('for-each-ref')) throw new Refusal(409, 'Git Repository is empty.');
      return { sha: commitOf(repository, sha) ?? notFound() };
    },
  });
}

function answerPull(pull: FakePull, path: string, { method, query, body }: RestRequest): unknown {
  const find = (list: Json[], id: string) => list.find((entry) => entry.id === +id) ?? notFound();
  // A function, because `body.event` matters only on the routes that submit a review.
  const verdict = () => ({ state: REVIEW_STATES[body.event], submitted_at: TIME, body: body.body });
  function refuseWhilePending(): void {
    if (!pull.reviews.some(({ state }) => state === 'PENDING')) return;
    throw new Refusal(422, 'User can only have one pending review per pull request');
  }

  return route(method, path, {
    'GET /': () => pull.record,
    'GET /files': () => pageOf(pull.files, query),
    'GET /comments': () => pageOf(pull.comments, query),
    'GET /reviews': () => pageOf(pull.reviews, query),
    'GET /reviews/:': (id) => find(pull.reviews, id),
    'POST /reviews': () => {
      refuseWhilePending();
      // The comments are taken out so that they do not end up in the review's record. Each becomes
      // an entry of the pull request, tied to the review by its id. Without an `event` no verdict
      // is added, and the review stays pending.
      const { comments = [], ...fields } = body;
      const review = pull.addReview({ ...fields, ...(body.event && verdict()) });
      for (const comment of comments) pull.addComment({ ...comment, pull_request_review_id: review.id });
      return review;
    },
    'POST /reviews/:/events': (id) => {
      const review = find(pull.reviews, id);
      if (review.state !== 'PENDING') throw new Refusal(422, 'Can not submit a non-pending review');
      // Changes the record in place, so lists show the new state and `refuseWhilePending` no
      // longer counts this review.
      return Object.assign(review, verdict());
    },
    'POST /comments/:/replies': (id) => {
      refuseWhilePending();
      const { path, line, side } = find(pull.comments, id);
      return pull.addComment({ path, line, side, body: body.body, in_reply_to_id: +id });
    },
  });
}

/**
 * `base` and `head` are names here. They are kept out of `fields`, where they would replace the
 * objects that `addPull` makes and that are filled in below.
 */
function openPull(repository: FakeRepository, { base, head, ...fields }: Json): Json {
  const [baseSha, headSha] = [commitOf(repository, base), commitOf(repository, head)];
  if (!baseSha || !headSha || baseSha === headSha) throw new Refusal(422, `No commits between ${base} and ${head}`);
  const pull = repository.addPull(fields);
  Object.assign(pull.record.base, { ref: base, sha: baseSha });
  Object.assign(pull.record.head, { ref: head, sha: headSha });
  // The files are taken once, at opening. Later commits on the branch do not change them.
  pull.files.push(...compare(repository, base, head).files);
  return pull.record;
}

/** Takes a branch, "owner:branch" or a commit id. */
function commitOf({ git }: FakeRepository, name: string): string | undefined {
  try {
    // `^{commit}` makes git look the object up. Without it, `--verify` would accept any
    // full-length id, even of a commit that does not exist. "octo:feature" is looked up as
    // "feature".
    return git('rev-parse', '--verify', `${name.split(':').at(-1)}^{commit}`);
  } catch {
    return undefined;
  }
}

/** The made-up commits of a pull request compare as its files. */
function compare(repository: FakeRepository, baseName: string, headName: string) {
  const pull = repository.pulls.find(
    ({ record: { head } }) => head.sha === headName && !commitOf(repository, headName),
  );
  if (pull) return { status: 'ahead', ahead_by: 1, behind_by: 0, commits: [], files: pull.files };

  const [base, head] = [baseName, headName].map((name) => commitOf(repository, name) ?? notFound());
  const lines = (...args: string[]) =>
    repository
      .git(...args)
      .split('\n')
      .filter(Boolean)
      .map((line) => line.split('\t'));
  // Two dots select the commits that `head` has and `base` lacks, and `--reverse` puts the oldest
  // first.
  const commits = lines('log', '--reverse', '--format=%H\t%an\t%s', `${base}..${head}`).map(([sha, name, message]) => ({
    sha,
    author: null,
    commit: { message, author: { name } },
  }));
  // Three dots compare `head` with the point where it left `base`, so newer work on `base` does
  // not show. Without rename detection a moved file is one `D` and one `A` line, and every line
  // has a single path.
  const files = lines('diff', '--no-renames', '--name-status', `${base}...${head}`).map(
    ([letter = '', filename = '']) => {
      // Cuts off the diff's header, which `changedFile` would miscount. A file without hunks, such
      // as a binary one, gets no patch.
      const patch = /^@@.*/ms.exec(repository.git('diff', `${base}...${head}`, '--', filename))?.[0];
      return { ...changedFile(filename, patch), status: FILE_STATUSES[letter] ?? 'modified' };
    },
  );
  const [ahead_by, behind_by] = [commits.length, lines('rev-list', `${head}..${base}`).length];
  // Ahead adds 1 to the index and behind adds 2. With 2 commits ahead and 1 behind the index is 3,
  // "diverged"; with none on either side it is 0, "identical".
  const status = ['identical', 'ahead', 'behind', 'diverged'][Math.sign(ahead_by) + 2 * Math.sign(behind_by)];
  return { status, ahead_by, behind_by, commits, files };
}
