/*
 * Loads what a pull request changes and shows it as a branch status, a list of commits and a list
 * of files. The hook asks for the comparison and the paged file list at the same time and
 * publishes them together, marked with the commits they belong to. The view takes that result as a
 * prop and draws loading, error or content from it, so the parent can also use the hook's answer
 * to tell whether the diff is ready.
 */
import { useEffect, useState } from 'react';
import type { BranchComparison, GitHubPullRequest, IpcResult, PullRequestFile } from '#bridge';
import { Badge, Button, StateLine, showInvisible, VirtualList } from '#ui/kit';
import { github } from '../github/github';
import styles from './pull-requests.module.css';

/**
 * Limits the rows only; the heading still counts all commits received.
 */
const COMMITS_SHOWN = 20;
/**
 * Also the sign of the last page: a page with fewer entries than this ends the reading.
 */
const PAGE_SIZE = 100;
/** GitHub lists no more than 3,000 files. */
const MAX_PAGES = 30;
const ROW_HEIGHT = 24;

type PullRequestDiff = IpcResult<{ comparison: BranchComparison; files: PullRequestFile[] }>;

/** Undefined until the diff of exactly these commits has arrived. */
export function usePullRequestDiff(owner: string, repo: string, pull: GitHubPullRequest): PullRequestDiff | undefined {
  const { number } = pull;
  // The commit id is preferred, as a branch name stays the same when the branch moves and would
  // not cause the effect to run again.
  const base = pull.base.sha ?? pull.base.ref;
  const head = pull.head.sha ?? pull.head.label ?? pull.head.ref;
  // Base and head are stored beside the diff, so that a result can be matched against the commits
  // now asked for.
  const [loaded, setLoaded] = useState<{ base: string; head: string; diff: PullRequestDiff }>();

  useEffect(() => {
    const leaving = new AbortController();
    // Both requests start before either is awaited. Only the comparison can make the whole diff
    // fail; a failed file list comes back empty.
    const asked = [github.compare(owner, repo, base, head), readFiles(owner, repo, number, leaving.signal)] as const;
    void Promise.all(asked).then(([compared, listed]) => {
      if (leaving.signal.aborted) return;
      if (!compared.success) return setLoaded({ base, head, diff: compared });
      const comparison = compared.data;
      // With no file list, the comparison's own files stand in. They carry no patches here, so
      // their rows have no "Send hunk" button.
      const files = listed.length > 0 ? listed : comparison.files.map(withoutPatch);
      setLoaded({ base, head, diff: { success: true, data: { comparison, files } } });
    });
    return () => leaving.abort();
  }, [owner, repo, number, base, head]);

  // After a push from head A to head B, the diff of A is still in state during the first render
  // with B. The comparison hides it at once, so old files are not shown under the new commit.
  return loaded?.base === base && loaded.head === head ? loaded.diff : undefined;
}

/** Empty when a page fails: a part of the list would pass for the whole. */
async function readFiles(owner: string, repo: string, number: number, signal: AbortSignal): Promise<PullRequestFile[]> {
  const files: PullRequestFile[] = [];
  // 250 files take three pages of 100, 100 and 50. With exactly 200, a third and empty page is
  // needed to learn that the list has ended. An abort stops further requests; the partial list is
  // then ignored by the caller.
  for (let page = 1; page <= MAX_PAGES && !signal.aborted; page++) {
    const answer = await github.getPullRequestFiles(owner, repo, number, page, PAGE_SIZE);
    if (!answer.success) return [];
    files.push(...answer.data);
    if (answer.data.length < PAGE_SIZE) break;
  }
  return files;
}

/**
 * Brings a file of the comparison into the shape of a listed one. `changes` is derived, 3
 * additions and 2 deletions giving 5, and fields without a source get neutral values.
 */
function withoutPatch(file: BranchComparison['files'][number]): PullRequestFile {
  return { ...file, sha: '', previousFilename: null, changes: file.additions + file.deletions, patch: null };
}

const nameOf = ({ filename }: PullRequestFile) => filename;

/**
 * Without a diff it shows loading, with a failed one the error text. Files go through a virtual
 * list because there may be thousands of them.
 */
export function PRDiffView({ diff, onSendHunk }: { diff?: PullRequestDiff; onSendHunk(file: PullRequestFile): void }) {
  if (!diff) return <StateLine state="loading">Loading diff…</StateLine>;
  if (!diff.success) return <StateLine state="error">{diff.error}</StateLine>;
  const { comparison, files } = diff.data;
  const { status, aheadBy, behindBy, commits } = comparison;
  return (
    <>
      <div className="inline">
        <Badge variant="outline">{status.toUpperCase()}</Badge>
        <span className="hint">
          {aheadBy} ahead · {behindBy} behind
        </span>
      </div>
      <section>
        <h4 className={styles.heading}>Commits ({commits.length})</h4>
        {commits.slice(0, COMMITS_SHOWN).map(({ sha, message, author }) => (
          <div key={sha} className={styles.row} title={message}>
            <code className="toned" data-tone="muted">
              {sha.slice(0, 7)}
            </code>
            <span className="truncate">{showInvisible(message.split(/\r?\n/, 1)[0] ?? '')}</span>
            {author && <span className={styles.author}>— {author}</span>}
          </div>
        ))}
      </section>
      <section>
        <h4 className={styles.heading}>Files ({files.length})</h4>
        <VirtualList
          items={files}
          idOf={nameOf}
          rowHeight={ROW_HEIGHT}
          className={styles.files}
          role="list"
          aria-label="Files of the pull request"
        >
          {(file) => <FileRow file={file} onSend={() => onSendHunk(file)} />}
        </VirtualList>
      </section>
    </>
  );
}

/**
 * Sending needs a patch, so a file that has none shows its counts but no button.
 */
function FileRow({ file, onSend }: { file: PullRequestFile; onSend(): void }) {
  const name = showInvisible(file.filename);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the rows of a virtual list stand in boxes that no <ul> may hold.
    <div role="listitem" className={styles.row}>
      <Badge>{file.status}</Badge>
      <code className="truncate grow" title={name}>
        {name}
      </code>
      <span className="toned" data-tone="success">
        +{file.additions}
      </span>
      <span className="toned" data-tone="error">
        −{file.deletions}
      </span>
      {file.patch && (
        <Button size="sm" onClick={onSend}>
          Send hunk
        </Button>
      )}
    </div>
  );
}
