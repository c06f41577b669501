// One random key lies in the system's secret store; secrets are encrypted with it here, synchronously.
// The store is asked from a child process, because the library blocks its thread for as long as the session
// bus stays mute or an unlock dialog stays open, and only a process can be ended in that state.

import { execFile } from 'node:child_process';
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Secrets } from './contract';
import { mayHaveSessionBus } from './session-bus';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** How long `refresh`, and with it the start, waits. A later answer still counts. */
const REFRESH_WAIT_MS = 5000;
/** Time for the user to answer an unlock dialog. */
const STORE_TIMEOUT_MS = 120_000;

// Unpinned, the library falls back silently to a kernel keyring that is lost at reboot. A store that fails
// throws, so a key is never replaced; a new one is read back, as another process may have stored its own.
const READ_OR_CREATE_KEY = `
  try {
    const { Entry } = require(process.argv[1]);
    const entry = new Entry('Oskavel', 'storage-key', { linux: { store: 'secret-service' } });
    if (entry.getPassword() === null) entry.setPassword(require('node:crypto').randomBytes(${KEY_BYTES}).toString('base64'));
    process.stdout.write(entry.getPassword());
  } catch (error) {
    process.stderr.write(error.message);
  }`;

/** Unavailable until `refresh` has found the key. */
export function createSecrets(): Secrets {
  let key: Buffer | undefined;
  let lookUp: Promise<void> | undefined;

  async function lookUpKey(): Promise<void> {
    try {
      key = await readOrCreateKey();
    } catch (error) {
      console.warn('[secrets] secret storage is unavailable:', (error as Error).message);
    }
  }

  function requireKey(): Buffer {
    if (!key) throw new Error('secret storage is unavailable');
    return key;
  }

  return {
    available: () => key !== undefined,
    async refresh() {
      if (key) return true;
      lookUp ??= lookUpKey().finally(() => {
        lookUp = undefined;
      });
      await Promise.race([lookUp, sleep(REFRESH_WAIT_MS, undefined, { ref: false })]);
      return key !== undefined;
    },
    encrypt: (text) => encrypt(requireKey(), text),
    decrypt: (data) => decrypt(requireKey(), data),
  };
}

async function readOrCreateKey(): Promise<Buffer> {
  // A page that loads asks again, and a process would be started each time to hear the same.
  if (process.platform === 'linux' && !mayHaveSessionBus()) throw new Error('there is no session bus');
  const library = createRequire(import.meta.url).resolve('@napi-rs/keyring');
  const asking = promisify(execFile)(process.execPath, ['-e', READ_OR_CREATE_KEY, library], {
    timeout: STORE_TIMEOUT_MS,
    windowsHide: true,
  });
  const giveUp = () => asking.child.kill();
  process.on('exit', giveUp);
  const { stdout, stderr } = await asking.catch(() => ({ stdout: '', stderr: 'the store did not answer' }));
  process.off('exit', giveUp);
  const key = Buffer.from(stdout, 'base64');
  if (key.length !== KEY_BYTES) throw new Error(stderr || 'the stored key is malformed');
  return key;
}

/** The nonce, the authentication tag, then the ciphertext. */
function encrypt(key: Buffer, text: string): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce);
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), ciphertext]);
}

function decrypt(key: Buffer, data: Buffer): string {
  const headerBytes = NONCE_BYTES + TAG_BYTES;
  const decipher = createDecipheriv(CIPHER, key, data.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
  decipher.setAuthTag(data.subarray(NONCE_BYTES, headerBytes));
  return Buffer.concat([decipher.update(data.subarray(headerBytes)), decipher.final()]).toString();
}
