import { errorMessage } from '#services/base';

/** A service that fails to start is absent for this run; the program goes on without it. */
const START_UP_STEPS: [name: string, start: () => unknown][] = [];

/** The database closes last: everything before it may still write. */
const RELEASE_STEPS: [name: string, release: () => unknown][] = [];

export function startServices(): void {
  runGuarded(START_UP_STEPS, 'init error');
}

export function releaseServices(): void {
  runGuarded(RELEASE_STEPS, 'shutdown error');
}

function runGuarded(steps: [string, () => unknown][], failure: string): void {
  for (const [name, step] of steps) {
    try {
      step();
    } catch (error) {
      console.error(`[main] ${name} ${failure}:`, errorMessage(error));
    }
  }
}
