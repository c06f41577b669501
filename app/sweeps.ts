/*
 * Runs two clean-up jobs ten seconds after scheduleSweeps is called and logs what they removed.
 * Each job catches its own errors, so a failure in the first does not keep the second from
 * running.
 */
import type { Off } from '#bridge';
import { runRetentionSweep } from '#services/db';
import { gcSpillDir } from '#services/tools';

const SWEEP_DELAY_MS = 10_000;

/** Clears away old audit rows and spilled tool results, once in a run, when the start is over. */
export function scheduleSweeps(): Off {
  const timer = setTimeout(() => {
    sweepAuditRows();
    sweepSpilledResults();
  }, SWEEP_DELAY_MS);
  // Cancels sweeps that have not begun; once the timer has fired, calling it changes nothing.
  return () => clearTimeout(timer);
}

function sweepAuditRows(): void {
  try {
    // Tables that lost nothing are left out: counts of 0, 3 and 2 give a total of 5 and name two
    // tables.
    const pruned = runRetentionSweep().filter(({ deleted }) => deleted > 0);
    const total = pruned.reduce((sum, { deleted }) => sum + deleted, 0);
    const tables = pruned.map(({ table, deleted }) => `${table}: ${deleted}`).join(', ');
    if (total > 0) console.info(`[retention] pruned ${total} aged audit rows (${tables})`);
  } catch (error) {
    console.warn('[retention] sweep failed:', error);
  }
}

function sweepSpilledResults(): void {
  try {
    const { deletedByAge, deletedBySize, remainingBytes } = gcSpillDir();
    // A sweep that deleted nothing stays silent.
    if (deletedByAge + deletedBySize === 0) return;
    const deleted = `${deletedByAge} aged out, ${deletedBySize} trimmed for size`;
    console.info(`[spill-gc] swept tool-results: ${deleted}, ${Math.round(remainingBytes / 1024)} KiB remaining`);
  } catch (error) {
    console.error('[spill-gc] sweep failed:', error);
  }
}
