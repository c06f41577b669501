/*
 * Turns a research run's progress into the short texts of its banner: a label for the stage, the
 * counters and the elapsed time.
 */
import type { ResearchProgress, ResearchStage } from '#bridge';

export const STAGE_LABELS: Record<ResearchStage, string> = {
  planning: 'Planning queries…',
  searching: 'Searching the web',
  reading: 'Reading sources',
  'extracting-claims': 'Extracting claims',
  corroborating: 'Corroborating across sources',
  synthesizing: 'Synthesizing report',
  'writing-artifact': 'Writing report file',
  done: 'Research complete',
  cancelled: 'Cancelled — partial results discarded',
  failed: 'Research failed',
};

/**
 * A count of zero is shown as a dash, as in "—/9 read" before the first source is read.
 */
const fmtCount = (count: number) => (count > 0 ? count : '—');

/** The counters that matter at the run's stage. */
export function countersText(run: ResearchProgress): string {
  switch (run.stage) {
    case 'searching':
      return `${fmtCount(run.sourcesFound)} sources`;
    case 'reading':
    case 'extracting-claims': {
      const read = `${fmtCount(run.sourcesFetched)}/${fmtCount(run.sourcesFound)} read`;
      return run.claimsExtracted > 0 ? `${read} · ${run.claimsExtracted} claims` : read;
    }
    case 'corroborating':
      return `${fmtCount(run.claimsAccepted)} accepted · ${fmtCount(run.claimsDisputed)} disputed`;
    // The other stages give an empty string, so the banner's hint stays blank.
    default:
      return '';
  }
}

/** "950ms", "42s", "2m5s". */
export function fmtElapsed(ms: number): string {
  if (ms < 1000) return `${Math.floor(ms)}ms`;
  // Fractions are dropped: 59,999 ms gives "59s", and 125,000 ms gives 125 seconds, thus "2m5s".
  // There are no hours, so one hour reads "60m0s".
  const seconds = Math.floor(ms / 1000);
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`;
}
