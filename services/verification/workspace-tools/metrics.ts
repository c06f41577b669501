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

/** Vitest and Jest both end with such a line. What they count stands in any order, and what is 0 is left out. */
const TEST_SUMMARY = /\bTests:?\s+(\d+\s+(?:passed|failed|skipped|todo)\b.*)/i;
/** Without the look behind, a long row of digits would be read again from each of them. */
const ESLINT_SUMMARY = /(?<!\d)(\d+)\s+problems?\s+\((\d+)\s+errors?,\s+(\d+)\s+warnings?\)/i;

export function commandKind(command: string): string {
  return Object.entries(COMMAND_KINDS).find(([, pattern]) => pattern.test(command))?.[0] ?? 'verify';
}

export function parseVerificationMetrics(
  command: string,
  { stdout, stderr, exitCode }: Pick<ShellResult, 'stdout' | 'stderr' | 'exitCode'>,
) {
  const output = `${stdout}\n${stderr}`;
  const [, tests] = TEST_SUMMARY.exec(output) ?? [];
  const [, problems, errors, warnings] = ESLINT_SUMMARY.exec(output) ?? [];
  const ok = exitCode === 0;
  const found = {
    tests: tests && {
      passed: countOf('passed', tests),
      skipped: countOf('skipped', tests),
      failed: countOf('failed', tests),
    },
    eslint: problems && { problems: Number(problems), errors: Number(errors), warnings: Number(warnings) },
    typescript: /tsc/i.test(command) ? { project: /\s-p\s+(\S+)/i.exec(command)?.[1], ok } : undefined,
    build: /build/i.test(command) ? { ok } : undefined,
  };
  const metricsParseStatus = Object.values(found).some(Boolean) ? 'ok' : 'partial';
  return { commandKind: commandKind(command), exitCode, metricsParseStatus, ...found };
}

function countOf(outcome: string, summary: string): number {
  return Number(new RegExp(`(?<!\\d)(\\d+)\\s+${outcome}`, 'i').exec(summary)?.[1] ?? 0);
}
