import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Longer than the slowest quit. An owner that is silent for this long is suspended or hangs, and keeps the folder. */
const KNOCK_TIMEOUT_MS = 25_000;
const ATTEMPTS = 5;

/**
 * The lock is a listening socket, which ends with its process however that dies. A second launch knocks on it.
 * `onSecondLaunch` answers false while the owner is quitting: the visitor then waits for the end, and takes over.
 */
export async function takeInstanceLock(userData: string, onSecondLaunch: () => boolean): Promise<boolean> {
  const address = lockAddress(`oskavel-${createHash('sha256').update(userData).digest('hex').slice(0, 24)}`);
  const lock = createServer((visitor) => {
    visitor.on('error', () => {});
    if (onSecondLaunch()) visitor.end('taken');
  }).unref();

  for (let attempt = 1; ; attempt++) {
    try {
      await once(lock.listen(address), 'listening');
      return true;
    } catch (error) {
      if (attempt === ATTEMPTS) throw error;
    }
    if (await ownerStays(address)) return false;
  }
}

function ownerStays(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const knock = connect(address).setTimeout(KNOCK_TIMEOUT_MS);
    for (const sign of ['data', 'timeout']) knock.on(sign, () => resolve(true));
    knock.on('close', () => resolve(false));
    knock.on('error', ({ code }: NodeJS.ErrnoException) => {
      // On macOS a killed owner leaves its socket file behind.
      if (code === 'ECONNREFUSED' && process.platform === 'darwin') rmSync(address, { force: true });
    });
  });
}

function lockAddress(name: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'darwin' ? join(tmpdir(), name) : `\0${name}`;
}
