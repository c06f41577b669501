import { chmodSync, existsSync, rmSync, writeFileSync } from 'node:fs';
import { userDataPath } from '#services/base';

const ENCRYPTION_FLAG_FILE = 'encryption.flag';
const FLAG_FILE_MODE = 0o600;

export function flagPath(): string {
  return userDataPath(ENCRYPTION_FLAG_FILE);
}

export function isDatabaseEncrypted(): boolean {
  return existsSync(flagPath());
}

function stampEncryptionFlag(): void {
  writeFileSync(flagPath(), '1', { mode: FLAG_FILE_MODE });
  try {
    chmodSync(flagPath(), FLAG_FILE_MODE);
  } catch {
    // Some file systems have no modes, and the marker holds no secret.
  }
}

/** Makes the marker say `encrypted`; writes nothing when it already does. */
export function markEncrypted(encrypted: boolean): void {
  if (encrypted === isDatabaseEncrypted()) return;
  if (encrypted) stampEncryptionFlag();
  else rmSync(flagPath(), { force: true });
}
