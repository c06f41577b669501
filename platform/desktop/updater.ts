import type { Updater } from '../contract';

async function fail(): Promise<never> {
  throw new Error('This build has no update feed.');
}

/** Updates are published nowhere yet, so none is ever found. */
export const updater: Updater = { configure() {}, check: fail, quitAndInstall: fail, on: () => () => {} };
