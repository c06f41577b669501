import { ownLoopPass } from '#services/base';

/** Runs the work once a slot is free. */
export type Semaphore = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** First come, first served. */
export function makeSemaphore(cap: number): Semaphore {
  const waiting: (() => void)[] = [];
  let held = 0;
  return async (work) => {
    if (held < cap) held++;
    else await new Promise<void>((resolve) => waiting.push(resolve)).then(ownLoopPass);
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else held--;
    }
  };
}
