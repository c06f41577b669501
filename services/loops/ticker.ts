import { perRun } from '#platform';

/** A timer that outlives a failing tick, and does not keep the program alive. Ticks that take long overlap. */
export function ticker(periodMs: number, failureLabel: string, work: () => unknown) {
  const state = perRun(() => ({ timer: undefined as NodeJS.Timeout | undefined, isStopped: false }));

  async function tick(): Promise<void> {
    try {
      await work();
    } catch (error) {
      console.error(failureLabel, error);
    }
  }

  return {
    tick,
    isRunning: () => state().timer !== undefined,
    /** A tick that is still under way asks this before it begins more work. */
    isStopped: () => state().isStopped,
    start(): void {
      state().isStopped = false;
      state().timer ??= setInterval(tick, periodMs).unref();
    },
    stop(): void {
      clearInterval(state().timer);
      Object.assign(state(), { timer: undefined, isStopped: true });
    },
  };
}
