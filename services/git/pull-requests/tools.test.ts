/*
 * Runs the pull request tools against a fake GitHub, a test database and a temporary workspace.
 * Before each test, a new conversation is bound to a pull request with one small diff, and `run`
 * then calls a tool by its name and parses its JSON answer. The tests follow reading, reviewing
 * and patch proposals, and many steps build on the state that earlier steps of the same test left
 * behind. Redaction and the guard against repeated writes are also called directly.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { type Fields, github } from '#bridge';
import { createConversation } from '#services/conversations';
import { setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { type FakePull, type FakeRepository, TOKEN, useGitHub } from '#tests/github';
import { tempFolder, writeFiles } from '#tests/temp';
import { KEYCHAIN } from '../github/connection/token';
import { registerGitHubHandlers } from '../github/handlers';
import { runIdempotentReviewAction } from './receipts';
import { redactPullRequestText } from './redact';
import { pullRequestTools } from './tools';

const desktop = useDatabase();
const hub = await useGitHub();
let app: FakeRepository;
let pull: FakePull;
let conversationId: string;
let workspacePath: string;

beforeEach(async () => {
  registerGitHubHandlers();
  setKey(KEYCHAIN.accessToken, TOKEN);
  app = hub.addRepository('octo/app');
  pull = app.addPull();
  pull.addFile('a.txt', '@@ -10,4 +12,6 @@\n+x\n@@ -30,0 +40 @@\n+y');
  [conversationId, workspacePath] = [createConversation('model').id, tempFolder()];
  // Binding comes last because it needs the registered handler, the fake pull request and the
  // conversation id. It also fixes the head commit that later reads are compared with.
  await desktop.call(github.bindPullRequest, { conversationId, owner: 'octo', repo: 'app', number: 1 });
});

/** Calls a tool about the bound pull request at its present head. */
async function run(name: string, args?: Fields) {
  const { handler } = pullRequestTools.find(({ descriptor }) => descriptor.name === name)!;
  // The spelling differs from the bound "octo/app" in case, so each call also shows that case is
  // ignored. The head is read anew per call and follows a push, and `args` can override any of
  // these fields.
  const about = { fullName: 'Octo/App', number: 1, prNumber: 1, headSha: pull.record.head.sha };
  return JSON.parse(`${await handler({ ...about, ...args }, { conversationId, workspacePath })}`);
}

describe('reading', () => {
  test('only the bound pull request is read, in the same repository and at the expected commit', async () => {
    await expect(run('pr_summary', { number: 2 })).rejects.toThrow('Pull request is not bound to this conversation');
    // The elements are evaluated from left to right, so `bound` holds the commit from before the
    // push.
    const [bound, pushed] = [pull.record.head.sha, pull.push()];
    await expect(run('pr_checks', { expectedHeadSha: '' })).rejects.toThrow(`expected ${bound}, found ${pushed}`);
    expect(await run('pr_checks', { expectedHeadSha: pushed })).toEqual({ sha: pushed, checks: [], truncated: false });
    // The name stays the same while the id changes, as when another repository takes over a name.
    app.record.id++;
    await expect(run('pr_summary')).rejects.toThrow('GitHub repository id changed for the bound pull request');
  });

  test('long lists and patches are cut, and say so', async () => {
    // Each "é" is two bytes in UTF-8, so the expected cut to 12,000 shows that the limit counts
    // characters and not bytes.
    pull.addFile('long.txt', 'é'.repeat(15_000));
    expect(await run('pr_patch_inspect')).toMatchObject({ selectedDiff: null, truncated: false });
    const { id } = pull.addComment();
    // With the files and the comment added before, this makes 103 files, 101 check runs and 102
    // threads. The first thread has 25 comments: its opening one and 24 replies.
    for (let index = 0; index < 101; index++) {
      pull.addFile(`${index}.png`);
      pull.addCheckRun(`${index}`);
      pull.addComment();
      if (index < 24) pull.addComment({ in_reply_to_id: id });
    }
    const cut = { path: 'long.txt', patch: 'é'.repeat(12_000), found: true, truncated: true };
    expect(await run('pr_patch_inspect', { path: 'long.txt' })).toMatchObject({ selectedDiff: cut, truncated: true });
    expect(await run('pr_diff_hunks', { path: '100.png' })).toMatchObject({ found: false, patch: '' });
    // Page 0 is raised to 1, and a size of 500 is lowered, or all 103 files would fit and there
    // would be no next page.
    expect(await run('pr_files', { page: 0, pageSize: 500 })).toMatchObject({ page: 1, nextPage: 2 });
    // The default size is 50, so two full pages leave 3 of the 103 files for the third.
    expect(await run('pr_files', { page: 3 })).toMatchObject({ files: { length: 3 }, nextPage: null });
    expect(await run('pr_checks')).toMatchObject({ checks: { length: 100 }, truncated: true });
    const { threads, truncated } = await run('pr_comments');
    expect([threads.length, truncated, threads[0].comments.length, threads[0].commentsTruncated]).toEqual([
      100,
      true,
      20,
      true,
    ]);
  });

  // The first case has 27 characters after its prefix and counts as a token, while "ghp_short"
  // stays as ordinary text.
  test.each([
    [`a github_pat_${'a_1'.repeat(9)}, ghp_short`, 'a [REDACTED_GITHUB_TOKEN], ghp_short'],
    ['bearer abcdefghijklmnop.q', 'Bearer [REDACTED]'],
    ['authorization : abc def', 'authorization : [REDACTED] def'],
  ])('%s is redacted', (text, redacted) => expect(redactPullRequestText(text)).toBe(redacted));
});

describe('reviewing', () => {
  let keys = 0;
  // A fresh key per call keeps one write from being answered with the receipt of another. A test
  // that needs a certain key passes its own, which wins because `args` is spread last.
  const write = (name: string, args?: Fields) => run(name, { idempotencyKey: `the-key-${keys++}`, ...args });

  test('a review is started or taken up, commented within the diff, and submitted', async () => {
    const reviewId = (await write('pr_review_start')).result.id;
    // The key is new, so this is no replay: the review that is already pending is found and taken
    // up.
    expect((await write('pr_review_start')).result).toMatchObject({ id: reviewId, state: 'PENDING' });
    const comment = (side: string, line: number, startLine?: number) =>
      write('pr_review_comment', { reviewId, path: 'a.txt', body: ' Hm ', side, line, startLine });
    for (const [side, line] of [
      ['RIGHT', 11],
      ['RIGHT', 41],
      ['LEFT', 14],
      ['LEFT', 30],
    ] as const) {
      await expect(comment(side, line)).rejects.toThrow('review line is not present');
    }
    await comment('RIGHT', 40);
    const { result } = await comment('LEFT', 13, 10);
    // Index 1 is the second accepted comment, so none of the four refused ones reached the fake
    // GitHub.
    expect(pull.comments[1]).toMatchObject({
      id: result.id,
      pull_request_review_id: reviewId,
      body: 'Hm',
      start_line: 10,
      side: 'LEFT',
    });

    // Both attempts share this key. The first is refused while the review is pending, and the
    // second still reports `replayed: false`, so a refusal does not use the key up.
    const reply = { commentId: result.id, body: 'Yes', idempotencyKey: 'the-reply' };
    await expect(write('pr_review_reply', reply)).rejects.toThrow('Submit the pending review first.');
    await expect(write('pr_review_submit', { reviewId, event: 'APPROVE', headSha: '' })).rejects.toThrow(
      'Invalid commit id',
    );
    expect((await write('pr_review_submit', { reviewId, event: 'APPROVE' })).result.state).toBe('APPROVED');
    expect(await write('pr_review_reply', reply)).toMatchObject({
      replayed: false,
      result: { inReplyToId: result.id },
    });
    await expect(comment('RIGHT', 12)).rejects.toThrow('GitHub did not add the comment');
    expect(await run('pr_finding_create', { body: 'Odd', path: 'a.txt' })).toMatchObject({
      line: null,
      status: 'detached',
    });
  });

  test('a pending review of an older commit is named, not taken up', async () => {
    // The review belongs to the head of this moment, and the push then makes that an older commit.
    const { id } = pull.addReview({});
    pull.push();
    await expect(write('pr_review_start')).rejects.toThrow(`Review ${id} is still pending`);
  });

  // After either failure the caller cannot know whether GitHub carried out the write, so a retry
  // could post it twice.
  test.each([502, 'hang up'] as const)('after %s the key is not written under again', async (how) => {
    const mend = hub.fail(/POST.*reviews/, how);
    await expect(run('pr_review_start', { idempotencyKey: 'one-write' })).rejects.toThrow(
      'The write may have happened',
    );
    mend();
    // GitHub answers again, yet the key stays blocked, because its first write never got a known
    // outcome.
    await expect(run('pr_review_start', { idempotencyKey: 'one-write' })).rejects.toThrow('is still pending');
  });

  test('of two calls with one key in the same tick, one writes', async () => {
    let writes = 0;
    // Turning a rejection into a string lets one array comparison cover the successful call and
    // both refused ones. The second call is refused only if the first claims the key before it
    // yields.
    const call = (key: string) => runIdempotentReviewAction(key, 'target', async () => ++writes).catch(String);
    expect(await Promise.all([call('same-key'), call('same-key'), call('too/odd/key')])).toEqual([
      { replayed: false, result: 1 },
      'Error: review action with this idempotency key is still pending',
      'Error: invalid idempotency key',
    ]);
  });
});

describe('proposing a patch', () => {
  const envelope = (body: string) => `*** Begin Patch\n${body}\n*** End Patch`;
  const adding = (path: string) => envelope(`*** Add File: ${path}\n+x`);
  const propose = async (patch: string) => ({
    proposalId: (await run('pr_patch_propose', { patch, rationale: 'Why' })).id,
  });

  test('only an accepted proposal reaches the workspace, and a decision is final', async () => {
    const [accepted, rejected] = [await propose(adding('first.txt')), await propose(adding('never.txt'))];
    // The edit replaces the whole patch, so "first.txt" is never written. It passes no rationale,
    // and the earlier "Why" is cleared.
    expect(await run('pr_patch_edit', { ...accepted, patch: adding('b.txt') })).toMatchObject({ rationale: null });
    expect(existsSync(join(workspacePath, 'b.txt'))).toBe(false);
    expect(await run('pr_patch_accept', accepted)).toMatchObject({
      proposal: { status: 'accepted' },
      applied: expect.stringContaining('+ b.txt'),
    });
    expect(readFileSync(join(workspacePath, 'b.txt'), 'utf8')).toBe('x\n');
    await expect(run('pr_patch_reject', accepted)).rejects.toThrow('no longer pending');

    // The accept call starts first but is overtaken by the rejection, so it has to look at the
    // status again before it writes. Attaching the expectation now also keeps its failure from
    // counting as an unhandled rejection.
    const overtaken = expect(run('pr_patch_accept', rejected)).rejects.toThrow('no longer pending');
    expect((await run('pr_patch_reject', rejected)).status).toBe('rejected');
    await overtaken;
    expect(existsSync(join(workspacePath, 'never.txt'))).toBe(false);
  });

  test('paths that leave the workspace are refused at once', async () => {
    for (const path of ['/etc/x', 'C:\\x']) await expect(propose(adding(path))).rejects.toThrow('must be relative');
    // The path "." is refused too, since it names the workspace itself and not a file in it.
    for (const path of ['sub/../../x', '.', '..cache/x'])
      await expect(propose(adding(path))).rejects.toThrow('escapes');
  });

  test('a proposal outlasts a failure of GitHub, and a failed write brings a deleted script back', async () => {
    writeFiles(workspacePath, { 'run.sh': 'true\n' }, 0o755);
    // "a" cannot be both a file and the folder of "a/b", so the patch fails after it has begun to
    // change the workspace.
    const proposal = await propose(envelope('*** Delete File: run.sh\n*** Add File: a\n+x\n*** Add File: a/b\n+x'));
    const mend = hub.fail(/pulls/, 503);
    await expect(run('pr_patch_accept', proposal)).rejects.toThrow('GitHub API 503');
    mend();
    // The failure of GitHub left the proposal pending, so the same one can be accepted again and
    // now gets as far as the files.
    await expect(run('pr_patch_accept', proposal)).rejects.toThrow('patch application rolled back: ');
    // The owner's execute bit must return along with the content, or the restored script could not
    // be run.
    expect(statSync(join(workspacePath, 'run.sh')).mode & 0o100).toBe(0o100);
  });
});
