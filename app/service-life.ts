import type { Off } from '#bridge';
import { onPageStarted } from '#platform';
import { errorMessage } from '#services/base';

/** In the address mode, no page may ever come. */
const PAGE_WAIT_MS = 10_000;

/** Every step may be asynchronous. A service that fails to start is absent for this run; the program goes on. */
export interface Service {
  name: string;
  /**
   * Opening the database holds up the back end, for seconds with a long history. So such a service starts only
   * when the interface is loaded and has had its first answer.
   */
  opensDatabase?: boolean;
  start?(): unknown;
  /** The first stage of a quit: takes no more work, aborts what is in flight, and resolves when that has ended. */
  drain?(): unknown;
  /** The second stage: takes leave of the servers that the work in flight was using. */
  disconnect?(): unknown;
  /** The last stage, which has no time limit: it must not wait for anything outside this process. */
  stop?(): unknown;
}

type Step = 'start' | 'drain' | 'disconnect' | 'stop';

/** A service whose start answers the function that stops it. */
export function withStopper(name: string, start: () => Off): Service {
  let stop: Off | undefined;
  return { name, start: () => (stop = start()), stop: () => stop?.() };
}

/** Resolves when those that open no database have started. Nothing starts once a quit has begun. */
export async function startServices(services: Service[], isQuitting: () => boolean): Promise<void> {
  async function startEach(group: Service[]): Promise<void> {
    for (const service of group) if (!isQuitting()) await runStep(service, 'start');
  }
  afterFirstAnswer(() => startEach(services.filter(({ opensDatabase }) => opensDatabase)));
  await startEach(services.filter(({ opensDatabase }) => !opensDatabase));
}

/** Never rejects: one service's failure must not keep the others from their turn. */
export async function runStep(service: Service, step: Step): Promise<void> {
  try {
    await service[step]?.();
  } catch (error) {
    if (step === 'start') console.error(`[main] ${service.name} init error:`, errorMessage(error));
    else console.error(`[main] ${service.name} shutdown failed:`, error);
  }
}

function afterFirstAnswer(work: () => unknown): void {
  const timer = setTimeout(begin, PAGE_WAIT_MS).unref();
  const off = onPageStarted(begin);

  function begin(): void {
    clearTimeout(timer);
    off();
    setImmediate(work);
  }
}
