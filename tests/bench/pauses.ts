import { setTimeout as sleep } from 'node:timers/promises';
import type { View } from '../kit/view/start';

/** The longest time for which the event loop of the program's back end stood still during `work`. */
export async function longestPauseMs(program: View<unknown>, work: () => Promise<unknown>): Promise<number> {
  await program.inBackEnd(() => {
    const pauses = process.getBuiltinModule('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    Reflect.set(globalThis, 'pauses', pauses);
  });
  // The monitor sees a pause only between two of its own ticks.
  await sleep(5);
  await work();
  return program.inBackEnd(() => {
    const pauses = Reflect.get(globalThis, 'pauses');
    pauses.disable();
    return pauses.max / 1e6;
  });
}
