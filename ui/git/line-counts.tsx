/**
 * Shows added and deleted lines side by side, as in "+12 -3"; zeros are shown too.
 */
export function LineCounts({ additions, deletions }: { additions: number; deletions: number }) {
  return (
    <code>
      <span className="toned" data-tone="success">
        +{additions}
      </span>{' '}
      <span className="toned" data-tone="error">
        -{deletions}
      </span>
    </code>
  );
}
