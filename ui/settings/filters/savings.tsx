/*
 * Draws the savings held in the store: totals with a bar for each day, a ranking of filters and
 * the latest events. Nothing here loads data; the components select what they need and redraw when
 * `loadAll` replaces it. Missing statistics count as zero in the summary, while the two lists
 * share one line for loading or empty.
 */
import { classes, formatCount, Progress, SettingsSection, StateLine, Table } from '#ui/kit';
import styles from './filters.module.css';
import { useSnipStore } from './store';

/**
 * Gives the chart fourteen flat days to draw while there are no statistics.
 */
const NO_SAVINGS: number[] = Array(14).fill(0);

export function Summary() {
  const stats = useSnipStore((store) => store.stats);
  // The keys are the labels on screen, in this order. `avgSavings` is a fraction, so 0.426 shows
  // as 43%.
  const figures = {
    'Tokens saved': formatCount(stats ? stats.totalTokensBefore - stats.totalTokensAfter : 0),
    'Avg savings': `${Math.round((stats?.avgSavings ?? 0) * 100)}%`,
    Commands: formatCount(stats?.totalEvents ?? 0),
  };
  return (
    <div className="stack" data-gap="12">
      <dl className={styles.figures}>
        {Object.entries(figures).map(([label, value]) => (
          <div key={label}>
            <dt className="hint">{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <Sparkline days={stats?.sparkline ?? NO_SAVINGS} />
    </div>
  );
}

function Sparkline({ days }: { days: number[] }) {
  // The best day fills the full height: 50, 200 and 100 give bars of 25%, 100% and 50%. The 1
  // keeps the division below from being 0 / 0 when no day saved anything.
  const scale = Math.max(1, ...days);
  return (
    <div className={styles.sparkline}>
      {days.map((saved, index) => {
        // The last entry is today. With 14 days, index 0 gives -13 and index 13 gives 0, which is
        // falsy and so becomes 'today'. The result also serves as the key.
        const day = index - (days.length - 1) || 'today';
        return (
          <div key={day} title={`${saved} tokens saved (day ${day})`}>
            <div data-empty={saved === 0 || undefined} style={{ height: `${(saved / scale) * 100}%` }} />
          </div>
        );
      })}
    </div>
  );
}

export function TopFilters() {
  const stats = useSnipStore((store) => store.stats);
  // The length test covers both missing statistics and an empty ranking. `savingsRatio` is a
  // fraction but the bar takes a percentage, so 0.75 is passed as 75.
  return (
    <SettingsSection bare title="Top filters (by tokens saved)">
      {stats?.topByTokens.length ? (
        <Table>
          <thead>
            <tr>
              <th>filter</th>
              <th className={styles.number}>runs</th>
              <th className={styles.number}>saved</th>
              <th className={styles.ratio}>ratio</th>
            </tr>
          </thead>
          <tbody>
            {stats.topByTokens.map(({ filter, runs, tokensSaved, savingsRatio }) => (
              <tr key={filter}>
                <td className="break">{filter}</td>
                <td className={styles.number}>{runs}</td>
                <td className={styles.number}>{formatCount(tokensSaved)}</td>
                <td className={styles.ratio}>
                  <Progress label={`Share saved by ${filter}`} percent={savingsRatio * 100} />
                </td>
              </tr>
            ))}
          </tbody>
        </Table>
      ) : (
        <EmptyLine>No events yet. Run a few shell commands.</EmptyLine>
      )}
    </SettingsSection>
  );
}

/**
 * Tells "nothing there" from "not there yet", which an empty list alone can't show. `loading`
 * covers `loadAll` only, the call that fills both lists.
 */
function EmptyLine({ children }: { children: string }) {
  const loading = useSnipStore((store) => store.loading);
  return loading ? <StateLine state="loading">Loading…</StateLine> : <StateLine>{children}</StateLine>;
}

export function RecentActivity() {
  const recent = useSnipStore((store) => store.recent);
  // Rows are keyed by position, because the same filter and command may turn up more than once.
  return (
    <SettingsSection bare title="Recent activity">
      {recent.length === 0 && <EmptyLine>No recent activity.</EmptyLine>}
      {recent.map(({ filter, command, tokensBefore, tokensAfter }, index) => (
        <div key={index} className="inline">
          <span className="mono truncate grow" title={command}>
            <span className={styles.filterName}>[{filter}]</span> {command}
          </span>
          <span className={classes('hint', styles.number)}>{formatCount(tokensBefore - tokensAfter)} saved</span>
        </div>
      ))}
    </SettingsSection>
  );
}
