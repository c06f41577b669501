// What filtering did: the savings, and the commands that no filter handled. A failure here never disturbs a command.

import type { SnipFilterSavings, SnipRecentEvent, SnipStats, UnfilteredCommand } from '#bridge';
import { getDb, transaction } from '#services/db';

/** "Bytes" are UTF-16 code units of stdout and stderr together. */
export interface SnipEvent extends SnipRecentEvent {
  bytesBefore: number;
  bytesAfter: number;
  /**
   * Stored as NULL when absent.
   */
  conversationId?: string;
}

interface SnipCommandLogRow {
  ts: number;
  command: string;
  commandHead: string;
  /** The estimate of what the model received. */
  tokens: number;
  /**
   * Null marks a run that no filter handled; only such rows count for getUnfilteredCommands.
   */
  matchedFilter: string | null;
  conversationId?: string;
}

export const ONE_DAY_MS = 86_400_000;
const SPARKLINE_DAYS = 14;
const TOP_FILTERS = 5;

/**
 * The fallback when the database fails, and through `typeof` also the row type of readTotals, so
 * its keys must equal the column aliases there.
 */
const NO_TOTALS = {
  totalEvents: 0,
  totalBytesBefore: 0,
  totalBytesAfter: 0,
  totalTokensBefore: 0,
  totalTokensAfter: 0,
};

/**
 * Returns normally even if the insert fails; the error is only logged.
 */
export function recordSnipEvent(event: SnipEvent): void {
  guarded('recordEvent', undefined, () => {
    getDb()
      .prepare(
        `INSERT INTO snip_events (ts, command, filter_name, bytes_before, bytes_after, tokens_before, tokens_after,
           duration_ms, conversation_id)
         VALUES (@ts, @command, @filter, @bytesBefore, @bytesAfter, @tokensBefore, @tokensAfter,
           @durationMs, @conversationId)`,
      )
      .run({ ...event, conversationId: event.conversationId ?? null });
  });
}

export function recordCommandLog(row: SnipCommandLogRow): void {
  guarded('recordCommandLog', undefined, () => {
    getDb()
      .prepare(
        `INSERT INTO snip_command_log (ts, command, command_head, tokens, matched_filter, conversation_id)
         VALUES (@ts, @command, @commandHead, @tokens, @matchedFilter, @conversationId)`,
      )
      .run({ ...row, conversationId: row.conversationId ?? null });
  });
}

export function getStats(enabled: boolean, nowMs: number): SnipStats {
  // Keeps the real `enabled`, so a database failure shows zero savings but not a wrong switch.
  const empty = { enabled, ...NO_TOTALS, avgSavings: 0, topByTokens: [], sparkline: Array(SPARKLINE_DAYS).fill(0) };
  return guarded<SnipStats>('getStats', empty, () => {
    const totals = readTotals();
    // Filters can make output longer: 100 tokens before and 120 after count as 0 saved, not -20.
    const saved = Math.max(0, totals.totalTokensBefore - totals.totalTokensAfter);
    // Without any tokens before filtering the ratio would be 0 / 0, which is NaN.
    const avgSavings = totals.totalTokensBefore > 0 ? saved / totals.totalTokensBefore : 0;
    return { enabled, ...totals, avgSavings, topByTokens: readTopFilters(), sparkline: readSparkline(nowMs) };
  });
}

/**
 * An aggregate without GROUP BY yields one row even for an empty table, and TOTAL gives 0 there
 * where SUM would give NULL.
 */
function readTotals(): typeof NO_TOTALS {
  return getDb()
    .prepare(
      `SELECT COUNT(*) AS totalEvents, TOTAL(bytes_before) AS totalBytesBefore, TOTAL(bytes_after) AS totalBytesAfter,
         TOTAL(tokens_before) AS totalTokensBefore, TOTAL(tokens_after) AS totalTokensAfter
       FROM snip_events`,
    )
    .get() as typeof NO_TOTALS;
}

/**
 * TOTAL yields a floating-point number, so the ratio is not cut by integer division: 60 of 80
 * gives 0.75, not 0. If a filter's tokens before add up to 0, SQLite's division gives NULL, which
 * IFNULL turns into 0. A filter that lengthened its output shows 0 in both columns.
 */
function readTopFilters(): SnipFilterSavings[] {
  return getDb()
    .prepare<[number], SnipFilterSavings>(
      `SELECT filter_name AS filter, COUNT(*) AS runs, MAX(0, SUM(tokens_before - tokens_after)) AS tokensSaved,
         IFNULL(MAX(0, TOTAL(tokens_before - tokens_after) / SUM(tokens_before)), 0) AS savingsRatio
       FROM snip_events GROUP BY filter_name ORDER BY tokensSaved DESC LIMIT ?`,
    )
    .all(TOP_FILTERS);
}

/**
 * Tokens saved per UTC day, oldest first and today last. One prepared statement runs once for each
 * day, and a day without events gives 0.
 */
function readSparkline(nowMs: number): number[] {
  const savedBetween = getDb()
    .prepare('SELECT MAX(0, TOTAL(tokens_before - tokens_after)) FROM snip_events WHERE ts >= ? AND ts < ?')
    .pluck();
  // On day 20000 the first slot is day 19987, so that 14 slots end with today.
  const firstDay = Math.floor(nowMs / ONE_DAY_MS) - (SPARKLINE_DAYS - 1);
  return Array.from({ length: SPARKLINE_DAYS }, (_, index) => {
    // The start belongs to the day and the end to the next one, so an event at midnight is counted
    // once.
    const startMs = (firstDay + index) * ONE_DAY_MS;
    return savedBetween.get(startMs, startMs + ONE_DAY_MS) as number;
  });
}

export function getRecent(limit: number): SnipRecentEvent[] {
  // Events of the same millisecond are ordered by id, so the later insert comes first.
  return guarded('getRecent', [], () =>
    getDb()
      .prepare<[number], SnipRecentEvent>(
        `SELECT ts, filter_name AS filter, command, tokens_before AS tokensBefore, tokens_after AS tokensAfter,
           duration_ms AS durationMs
         FROM snip_events ORDER BY ts DESC, id DESC LIMIT ?`,
      )
      .all(limit),
  );
}

/** The costliest heads since `sinceMs`. A head's sample is its costliest unfiltered run, however old. */
export function getUnfilteredCommands(sinceMs: number, limit: number): UnfilteredCommand[] {
  // The inner query groups, ranks and limits, so a sample is looked up only for the heads that are
  // returned. The outer query sorts again because the order of a subquery is not guaranteed. The
  // sample lookup has no time condition: a run of 500 tokens from last month can stand for a head
  // whose recent runs cost 30.
  return guarded('getUnfilteredCommands', [], () =>
    getDb()
      .prepare<[number, number], UnfilteredCommand>(
        `SELECT heads.*,
           (SELECT command FROM snip_command_log WHERE command_head = heads.commandPattern AND matched_filter IS NULL
            ORDER BY tokens DESC LIMIT 1) AS sampleCommand
         FROM (SELECT command_head AS commandPattern, COUNT(*) AS runs, SUM(tokens) AS estimatedTokens
               FROM snip_command_log WHERE matched_filter IS NULL AND ts >= ?
               GROUP BY command_head ORDER BY estimatedTokens DESC LIMIT ?) AS heads
         ORDER BY estimatedTokens DESC`,
      )
      .all(sinceMs, limit),
  );
}

/** Empties both tables or neither, and says whether it did. */
export function clearAll(): boolean {
  return guarded('clearAll', false, () => {
    // If the second DELETE fails, the error leaves the transaction and the first one is rolled
    // back, so savings and log stay in step.
    transaction(() => getDb().exec('DELETE FROM snip_events; DELETE FROM snip_command_log'));
    return true;
  });
}

/**
 * Logs a failure and answers with the fallback. It catches only what `work` throws synchronously;
 * a rejected promise would pass through.
 */
function guarded<Result>(label: string, fallback: Result, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    console.error(`[snip-tracking] ${label} failed:`, error);
    return fallback;
  }
}
