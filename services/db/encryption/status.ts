import type { EncryptionStatus } from '#bridge';
import { errorMessage } from '#services/base';
import { openSqlite } from '../sqlite';
import { isDatabaseEncrypted } from './marker';
import { readStoredPassphrase } from './passphrase';

let loadError: string | null | undefined;

/** Why the SQLite library, which also holds the ciphers, cannot be loaded; null when it can. Tried once a run. */
export function cipherLoadError(): string | null {
  if (loadError !== undefined) return loadError;
  try {
    openSqlite(':memory:').close();
    loadError = null;
  } catch (error) {
    loadError = errorMessage(error) || 'unknown';
  }
  return loadError;
}

export function getEncryptionStatus(): EncryptionStatus {
  const bindingError = cipherLoadError();
  return {
    bindingAvailable: bindingError === null,
    bindingError,
    databaseEncrypted: isDatabaseEncrypted(),
    passphraseStored: canReadPassphrase(),
  };
}

function canReadPassphrase(): boolean {
  try {
    return readStoredPassphrase() !== null;
  } catch {
    return false;
  }
}
