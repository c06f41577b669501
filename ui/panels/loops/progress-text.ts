/*
 * Joins a loop's progress into one line, leaving out the budget when there is no percentage and
 * the countdown unless the loop is running.
 */
import type { Loop } from '#bridge';
import { spentPercent } from '#ui/kit';

/** "iter 3/20 · budget 12% · next 45s". */
export function progressText(loop: Loop, now: number): string {
  const { iteration, maxIterations, tokensUsed, tokenBudget, status, nextFireAt } = loop;
  const budget = spentPercent(tokensUsed, tokenBudget);
  const parts = [
    maxIterations ? `iter ${iteration}/${maxIterations}` : `iter ${iteration}`,
    budget !== null && `budget ${budget}%`,
    status === 'running' && `next ${fmtCountdown(nextFireAt, now)}`,
  ];
  return parts.filter(Boolean).join(' · ');
}

/**
 * Each unit is rounded from the rounded one before it: 89.6 seconds become 90, which is 1.5
 * minutes and reads 2m.
 */
function fmtCountdown(nextFireAt: number | null, now: number): string {
  if (nextFireAt === null) return '—';
  if (nextFireAt <= now) return 'due';
  const seconds = Math.round((nextFireAt - now) / 1000);
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes}m` : `${Math.round(minutes / 60)}h`;
}
