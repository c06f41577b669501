import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** The lock is a listening socket, which ends with its process however that dies. A second launch knocks on it. */
export async function takeInstanceLock(userData: string, onSecondLaunch: () => void): Promise<boolean> {
  const address = lockAddress(`oskavel-${createHash('sha256').update(userData).digest('hex').slice(0, 24)}`);
  const lock = createServer((visitor) => {
    visitor.destroy();
    onSecondLaunch();
  }).unref();
  const listen = () => once(lock.listen(address), 'listening');

  if (await succeeds(listen())) return true;
  const knock = connect(address).on('error', () => {});
  if (await succeeds(once(knock.unref(), 'connect'))) return false;
  // Nobody is there: the owner has just ended or, on macOS, a killed one has left its socket file behind.
  if (process.platform === 'darwin') rmSync(address, { force: true });
  await listen();
  return true;
}

function lockAddress(name: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'darwin' ? join(tmpdir(), name) : `\0${name}`;
}

function succeeds(attempt: Promise<unknown>): Promise<boolean> {
  return attempt.then(
    () => true,
    () => false,
  );
}
