import { statSync } from 'node:fs';
import { join } from 'node:path';
import { desktop } from '#platform';

export function userDataPath(...segments: string[]): string {
  return join(desktop().app.path('userData'), ...segments);
}

/** A read-only file installed with the program. */
export function resourcePath(...segments: string[]): string {
  return join(desktop().app.path('resources'), ...segments);
}

/** The built form of `worker/<name>.worker.ts`. */
export function workerPath(name: string): string {
  return join(desktop().app.path('app'), 'dist', 'worker', `${name}.worker.js`);
}

export function isDirectorySafe(path: string): boolean {
  return ifReadable(() => statSync(path).isDirectory()) ?? false;
}

export function isFileSafe(path: string): boolean {
  return ifReadable(() => statSync(path).isFile()) ?? false;
}

/** Undefined when `read` throws, as for a path that does not exist. */
export function ifReadable<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
