/*
 * Reads the page's first paint entry, even one from before the call thanks to `buffered`, and
 * shifts it by the time origin.
 */
import type { Page } from 'playwright-core';

/** In milliseconds since the epoch. */
export function firstPaint(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const observer = new PerformanceObserver((list) =>
          resolve(performance.timeOrigin + list.getEntries()[0]!.startTime),
        );
        observer.observe({ type: 'paint', buffered: true });
      }),
  );
}
