import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

// A benchmark prints figures only, not the log lines of the services that it measures. A program that a
// benchmark starts may import this file too, and must still be heard.
if (process.argv[1]?.endsWith('.bench.ts')) console.log = () => {};

/** Prints `name: value unit`, and what the figure is to be held against. */
export function figure(name: string, value: number, unit: string, beside?: string): void {
  process.stdout.write(`${name}: ${round(value)} ${unit}${beside ? ` (${beside})` : ''}\n`);
}

export function round(value: number): number {
  return Math.abs(value) >= 100 ? Math.round(value) : Number(value.toPrecision(2));
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

/** How long `work` took, and how long the event loop stood still meanwhile. */
export async function measure(
  work: () => unknown,
): Promise<{ ms: number; longestPauseMs: number; p99PauseMs: number }> {
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  pauses.enable();
  // The monitor sees a pause only between two of its own ticks.
  await sleep(5);
  const start = performance.now();
  await work();
  const ms = performance.now() - start;
  await sleep(5);
  pauses.disable();
  return { ms, longestPauseMs: pauses.max / 1e6, p99PauseMs: pauses.percentile(99) / 1e6 };
}
