// What a verification command is for, and the figures in its output.

import type { ShellResult } from '#services/exec';

/** The first that matches counts. */
const COMMAND_KINDS = {
  test: /vitest|jest|npm (run )?test/i,
  typecheck: /tsc|type[-:]?check/i,
  lint: /lint/i,
  build: /build/i,
  smoke: /smoke/i,
};

const VITEST_SUMMARY = /Tests\s+(\d+)\s+passed(?:\s+\|\s+(\d+)\s+skipped)?(?:\s+\|\s+(\d+)\s+failed)?/i;
const JEST_SUMMARY = /Tests:\s+(?:(\d+)\s+failed,\s+)?(?:(\d+)\s+skipped,\s+)?(\d+)\s+passed/i;
/** Without the look behind, a long row of digits would be read again from each of them. */
const ESLINT_SUMMARY = /(?<!\d)(\d+)\s+problems?\s+\((\d+)\s+errors?,\s+(\d+)\s+warnings?\)/i;

export function commandKind(command: string): string {
  return Object.entries(COMMAND_KINDS).find(([, pattern]) => pattern.test(command))?.[0] ?? 'verify';
}

export function parseVerificationMetrics(
  command: string,
  { stdout, stderr, exitCode }: Pick<ShellResult, 'stdout' | 'stderr' | 'exitCode'>,
) {
  function counts(summary: RegExp, ...names: string[]) {
    const match = summary.exec(`${stdout}\n${stderr}`);
    return match ? Object.fromEntries(names.map((name, index) => [name, Number(match[index + 1] ?? 0)])) : undefined;
  }

  const ok = exitCode === 0;
  const found = {
    tests: counts(JEST_SUMMARY, 'failed', 'skipped', 'passed') ?? counts(VITEST_SUMMARY, 'passed', 'skipped', 'failed'),
    eslint: counts(ESLINT_SUMMARY, 'problems', 'errors', 'warnings'),
    typescript: /tsc/i.test(command) ? { project: /\s-p\s+(\S+)/i.exec(command)?.[1], ok } : undefined,
    build: /build/i.test(command) ? { ok } : undefined,
  };
  const metricsParseStatus = Object.values(found).some(Boolean) ? 'ok' : 'partial';
  return { commandKind: commandKind(command), exitCode, metricsParseStatus, ...found };
}
