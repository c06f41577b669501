import type { Off } from '#bridge';
import { onPageStarted } from '#platform';
import { errorMessage } from '#services/base';

/** Both steps may be asynchronous. A service that fails to start is absent for this run; the program goes on. */
export interface Service {
  name: string;
  /**
   * Opening the database holds up the back end, for seconds with a long history. So such a service starts only
   * when the interface is loaded and has had its first answer.
   */
  opensDatabase?: boolean;
  start?(): unknown;
  stop?(): unknown;
}

/** A service whose start answers the function that stops it. */
export function withStopper(name: string, start: () => Off): Service {
  let stop: Off | undefined;
  return { name, start: () => (stop = start()), stop: () => stop?.() };
}

export async function startServices(services: Service[]): Promise<void> {
  const early = services.filter(({ opensDatabase }) => !opensDatabase);
  const late = services.filter(({ opensDatabase }) => opensDatabase);
  const off = onPageStarted(() => {
    off();
    setImmediate(runEach, late, 'start');
  });
  await runEach(early, 'start');
}

export function stopServices(services: Service[]): Promise<void> {
  return runEach(services, 'stop');
}

async function runEach(services: Service[], step: 'start' | 'stop'): Promise<void> {
  for (const service of services) {
    try {
      await service[step]?.();
    } catch (error) {
      console.error(`[main] ${service.name} ${step === 'start' ? 'init' : 'shutdown'} error:`, errorMessage(error));
    }
  }
}
