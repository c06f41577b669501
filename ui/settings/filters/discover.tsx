/*
 * Loads and shows the commands that ran without a filter, for a period the user picks. Mounting
 * the panel and changing the period both go through `loadDiscover`, and the panel then draws what
 * the store holds: a loading line for null, a hint for an empty list, otherwise a table. The
 * period is read back from the store, so the control and the empty text agree.
 */
import { useEffect } from 'react';
import { formatCount, Link, Segmented, SettingsSection, StateLine, Table } from '#ui/kit';
import styles from './filters.module.css';
import { useSnipStore } from './store';

/**
 * The control works with text, so 30 becomes the value '30' with the label '30d', and `onChange`
 * turns it back with `Number`.
 */
const WINDOWS = [7, 30, 90].map((days) => ({ value: String(days), label: `${days}d` }));

/** The commands that no filter handles, those that cost most first. */
export function SnipDiscoverPanel() {
  // No selector is given, so the panel redraws on any change in the store.
  const { suggestions, sinceDays, loadDiscover, openFilterDir } = useSnipStore();
  // Each mount starts again at 7 days, whatever period the store kept. `void` drops the promise,
  // because an effect may return nothing but a cleanup function.
  useEffect(() => void loadDiscover(7), [loadDiscover]);

  // Null must stay apart from an empty list: the first means no answer yet, the second that
  // nothing was found.
  return (
    <SettingsSection
      bare
      title="Find missed savings"
      actions={
        <Segmented
          label="Period"
          options={WINDOWS}
          value={String(sinceDays)}
          onChange={(days) => loadDiscover(Number(days))}
        />
      }
    >
      {!suggestions ? (
        <StateLine state="loading">Loading…</StateLine>
      ) : suggestions.length === 0 ? (
        <StateLine>No unfiltered commands in the last {sinceDays}d. Run some shell calls and check back.</StateLine>
      ) : (
        <Table>
          <thead>
            <tr>
              <th>command</th>
              <th className={styles.number}>runs</th>
              <th className={styles.number}>tokens</th>
              <th colSpan={2}>category</th>
            </tr>
          </thead>
          <tbody>
            {suggestions.map(({ commandPattern, sampleCommand, runs, estimatedTokens, suggestedCategory }) => (
              <tr key={commandPattern}>
                <td className="break" title={sampleCommand}>
                  {commandPattern}
                </td>
                <td className={styles.number}>{runs}</td>
                <td className={styles.number}>{formatCount(estimatedTokens)}</td>
                <td>{suggestedCategory}</td>
                <td className={styles.number}>
                  <Link
                    size="sm"
                    aria-label={`Write a filter, ${commandPattern}`}
                    title={`Drop a YAML filter into the ${suggestedCategory}/ folder under userData/snip/filters/.`}
                    onClick={openFilterDir}
                  >
                    Write a filter
                  </Link>
                </td>
              </tr>
            ))}
          </tbody>
        </Table>
      )}
    </SettingsSection>
  );
}
