// What the fake GitHub knows. Records are in GitHub's own form, and a test may change them in place.

import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { PLAIN_GIT } from '../../git';
import { tempFolder } from '../../temp';

export const TIME = '2024-01-02T03:04:05Z';
export const LOGIN = 'octo';

// biome-ignore lint/suspicious/noExplicitAny: requests and records are JSON of many shapes
export type Json = Record<string, any>;

/**
 * One counter serves the repositories, reviews and comments of the whole process, and the first id
 * given is 1001. `answerGraphql` relies on this, as it looks for a node among the pull requests of
 * all repositories at once.
 */
let lastId = 1000;
const newSha = () => randomBytes(20).toString('hex');

export const userAt = (origin: string) => ({ login: LOGIN, avatar_url: `${origin}/avatar.png` });
const postAt = (html_url: string) => ({
  html_url,
  user: userAt(new URL(html_url).origin),
  created_at: TIME,
  updated_at: TIME,
});

export type FakeRepository = ReturnType<typeof createFakeRepository>;
export type FakePull = ReturnType<typeof createPull>;

export function createFakeRepository(origin: string, full_name: string) {
  const [login = '', name = ''] = full_name.split('/');
  const html_url = `${origin}/${full_name}`;
  const addresses = { html_url, clone_url: `${html_url}.git`, ssh_url: `git@example.test:${full_name}.git` };
  const pulls: FakePull[] = [];
  const issues: Json[] = [];
  // Pull requests and issues share one sequence: after two pull requests and one issue comes 4.
  // Numbers would repeat if an entry were taken out of either list.
  const nextNumber = () => pulls.length + issues.length + 1;
  let bare = '';

  /** The bare repository behind clones, pushes and comparisons. It is empty at first. */
  function folder(): string {
    // `bare` must be set before `git` runs, because `git` calls `folder` for its working
    // directory. The other way round, the two would call each other without end.
    if (!bare) {
      bare = tempFolder();
      git('init', '--bare', '--initial-branch=main');
    }
    return bare;
  }

  function git(...args: string[]): string {
    // `PLAIN_GIT` comes last so that it wins over the same variables in the environment of the
    // test run.
    const env = { ...process.env, ...PLAIN_GIT };
    // A git command that fails throws here, and `commitOf` in rest.ts depends on that to recognise
    // an unknown name.
    return execFileSync('git', args, { cwd: folder(), env, encoding: 'utf8', stdio: 'pipe' }).trim();
  }

  return {
    record: { id: ++lastId, full_name, name, owner: { login }, private: true, default_branch: 'main', ...addresses },
    pulls,
    issues,
    folder,
    git,
    /** Its commits are made up, and its files are whatever the test adds. */
    addPull(fields: Json = {}): FakePull {
      const pull = createPull(html_url, nextNumber(), fields);
      pulls.push(pull);
      return pull;
    },
    addIssue(fields: Json = {}): void {
      const number = nextNumber();
      issues.push({
        number,
        title: 'An issue',
        state: 'open',
        body: null,
        labels: [],
        ...postAt(`${html_url}/issues/${number}`),
        ...fields,
      });
    },
  };
}

function createPull(repositoryUrl: string, number: number, fields: Json) {
  const html_url = `${repositoryUrl}/pull/${number}`;
  const branch = (ref: string) => ({ ref, sha: newSha(), label: `${LOGIN}:${ref}` });
  // `fields` is spread last and replaces whole values: a test that passes `head` must give all of
  // it, with `ref` and `sha`, since nothing is merged into the made-up branch.
  const record = {
    ...{ number, title: 'A change', body: null as string | null, state: 'open', draft: false, merged_at: null },
    ...{ base: branch('main'), head: branch('feature'), ...postAt(html_url), ...fields },
  };
  // The returned object holds these same arrays, so what the methods below add appears in
  // `pull.files` and the others. Change them in place: an array assigned to `pull.files` would no
  // longer receive what `addFile` adds.
  const lists = {
    files: [] as Json[],
    statuses: [] as Json[],
    checkRuns: [] as Json[],
    reviews: [] as Json[],
    comments: [] as Json[],
  };

  return {
    record,
    ...lists,
    /** Gives the pull request a new head commit, and answers its id. */
    push: () => Object.assign(record.head, { sha: newSha() }).sha,
    addFile: (filename: string, patch?: string) => void lists.files.push(changedFile(filename, patch)),
    /** Without a conclusion it still runs. */
    addCheckRun(name: string, conclusion?: string): void {
      lists.checkRuns.push({
        name,
        status: conclusion ? 'completed' : 'in_progress',
        conclusion,
        details_url: html_url,
      });
    },
    addReview(fields: Json): Json {
      const id = ++lastId;
      // Without a `state` in `fields` the review is pending. `commit_id` keeps the head of this
      // moment, so after a `push` the review belongs to an older commit.
      const review = { id, node_id: `PRR_${id}`, state: 'PENDING', commit_id: record.head.sha, html_url, ...fields };
      lists.reviews.push(review);
      return review;
    },
    /** One without `in_reply_to_id` begins a thread, and holds that thread's `resolved`. */
    addComment(fields: Json = {}): Json {
      const place = { path: 'a.txt', line: 1, start_line: null, side: 'RIGHT', position: null };
      const comment = {
        id: ++lastId,
        pull_request_review_id: null,
        body: 'A comment',
        ...place,
        ...postAt(html_url),
        ...fields,
      };
      lists.comments.push(comment);
      return comment;
    },
  };
}

export function changedFile(filename: string, patch?: string) {
  // Counts the lines that begin with each sign. The patch "@@ -1 +1,2 @@", "-a", "+b", "+c" gives
  // 2 additions, 1 deletion and 3 changes. The patch must begin at its first hunk, or the "+++"
  // and "---" lines of a diff's header would count too. No patch, or no such line, gives 0.
  const [additions = 0, deletions = 0] = [/^\+/gm, /^-/gm].map((sign) => patch?.match(sign)?.length);
  return { sha: newSha(), filename, status: 'modified', additions, deletions, changes: additions + deletions, patch };
}
