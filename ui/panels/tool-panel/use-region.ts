// Artifacts and pages are drawn by the desktop layer, over a region that their panel keeps empty. The browser tells
// when an element changes its size, but not when it only moves; so after each change the region is followed for a while.

import { type RefObject, useCallback, useEffect, useRef } from 'react';
import type { Bounds } from '#bridge';

const STILL_FRAMES = 10;

/** Calls `send`, which must stay the same, whenever the region has moved. `report` calls it whether it has or not. */
export function useRegion(send: (bounds: Bounds) => void): {
  region: RefObject<HTMLDivElement | null>;
  report(): void;
} {
  const region = useRef<HTMLDivElement>(null);
  const frame = useRef(0);

  const report = useCallback(() => {
    let sent = '';
    let stillFrames = 0;

    function follow(): void {
      if (!region.current) return;
      const bounds = boundsOf(region.current);
      const place = JSON.stringify(bounds);
      stillFrames = place === sent ? stillFrames + 1 : 0;
      if (place !== sent) send(bounds);
      sent = place;
      if (stillFrames < STILL_FRAMES) frame.current = requestAnimationFrame(follow);
    }

    cancelAnimationFrame(frame.current);
    follow();
  }, [send]);

  useEffect(() => {
    const observer = new ResizeObserver(report);
    if (region.current) observer.observe(region.current);
    window.addEventListener('resize', report);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', report);
      cancelAnimationFrame(frame.current);
    };
  }, [report]);

  return { region, report };
}

function boundsOf(element: HTMLElement): Bounds {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}
