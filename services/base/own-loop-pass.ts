import { setImmediate } from 'node:timers/promises';
import { perRun } from '#platform';

const queue = perRun(() => ({ last: Promise.resolve() }));

/**
 * Lets one caller go on in each pass of the event loop, first come, first served. Work that becomes due together
 * would otherwise run in one stretch, during which no request is answered.
 */
export function ownLoopPass(): Promise<void> {
  queue().last = queue().last.then(async () => {
    // The first of the two can still run in the pass that has brought the caller here.
    await setImmediate();
    await setImmediate();
  });
  return queue().last;
}
