import { perRun } from '#platform';

/** A clock in epoch milliseconds whose readings strictly increase, so that an order by time has no ties. */
export function strictClock(): () => number {
  const clock = perRun(() => ({ last: 0 }));
  return () => {
    clock().last = Math.max(Date.now(), clock().last + 1);
    return clock().last;
  };
}
