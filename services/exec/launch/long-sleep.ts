/**
 * Judges a command by its text alone, before anything is started. It answers null to let the
 * command pass, or a reason that is shown to whoever sent it.
 */
const LONG_SLEEP_THRESHOLD_SECONDS = 30;
const POSIX_LONG_SLEEP_RE = /\bsleep\s+(\d+(?:\.\d+)?)/;
const PS_LONG_SLEEP_RE = /\bStart-Sleep\s+(?:-(?:Seconds|s)\s+)?(\d+(?:\.\d+)?)/i;
const LOOP_RE = /\b(?:while|until|for|do)\b/i;

/** Refuses a command whose first sleep is long and stands in no loop: a model should wait for a condition. */
export function screenLongSleep(command: string, platform: string = process.platform): { reason: string } | null {
  const posix = POSIX_LONG_SLEEP_RE.exec(command);
  const powershell = PS_LONG_SLEEP_RE.exec(command);
  // Both spellings are looked for on every platform, which only decides which match counts when
  // both occur.
  const sleep = platform === 'win32' ? (powershell ?? posix) : (posix ?? powershell);
  if (!sleep) return null;

  const seconds = Number(sleep[1]);
  // The limit itself passes: `sleep 30` gives null, `sleep 31` goes on.
  if (!Number.isFinite(seconds) || seconds <= LONG_SLEEP_THRESHOLD_SECONDS) return null;
  if (LOOP_RE.test(command.slice(0, sleep.index))) return null;
  return {
    reason:
      `Long solo sleep (${seconds}s) rejected — use a polling loop (\`until <cond>; do sleep 2; done\`) or the ` +
      '`shell_monitor` aux tool with an `untilPattern`. To override, set `dangerously_disable_sandbox: true` on this call.',
  };
}
