/*
 * Asks GitHub how a head branch stands against a base and shows the result in one status line:
 * waiting text, totals or a warning. The effect clears the old answer before it sends a request,
 * so the line goes back to its waiting text.
 */
import { useEffect, useState } from 'react';
import type { BranchComparison, IpcResult, RepoLink } from '#bridge';
import { LineCounts } from '../line-counts';
import { github } from './github';
import styles from './github.module.css';

const UNKNOWN_BRANCH = 'GitHub does not know one of these branches yet. A new branch can be compared after the push.';

interface CompareSummaryProps {
  link: RepoLink;
  head: string;
  /** Each new object starts a comparison. */
  against: { base: string };
}

export function CompareSummary({ link: { owner, name }, head, against }: CompareSummaryProps) {
  const [answer, setAnswer] = useState<IpcResult<BranchComparison>>();
  useEffect(() => {
    // The cleanup lowers this flag when an input changes or the component goes, so a slow answer
    // for earlier branches cannot overwrite a newer one.
    let current = true;
    setAnswer(undefined);
    void github.compare(owner, name, against.base, head).then((answer) => current && setAnswer(answer));
    return () => {
      current = false;
    };
  }, [owner, name, head, against]);

  return (
    <div role="status" className={`hint break ${styles.comparison}`}>
      {!answer && 'Comparing…'}
      {answer?.success && <Totals {...answer.data} />}
      {answer?.success === false && (
        <span className="toned" data-tone="warning">
          {answer.error.startsWith('GitHub API 404') ? UNKNOWN_BRANCH : `Compare failed: ${answer.error}`}
        </span>
      )}
    </div>
  );
}

function Totals({ status, aheadBy, behindBy, files }: BranchComparison) {
  // Files with +1 -1 and +4 -0 give 5 additions and 1 deletion; an empty list gives 0.
  const sum = (field: 'additions' | 'deletions') => files.reduce((total, file) => total + file[field], 0);
  return (
    <>
      {`${status} · ↑${aheadBy} ↓${behindBy} · ${files.length} files · `}
      <LineCounts additions={sum('additions')} deletions={sum('deletions')} />
    </>
  );
}
