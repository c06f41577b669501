// The file behind the key store. Nothing here records an event, so it can be used while the database opens.

import type { Fields } from '#bridge';
import { desktop } from '#platform';
import { readJsonGuarded, userDataPath, writeJsonAtomic } from '#services/base';

const KEYS_FILE_MODE = 0o600;
const PLAIN_PREFIX = 'plain:';

export function getKeysPath(): string {
  return userDataPath('keys.json');
}

/** The entries by key name. Throws when the file is there but cannot be read. */
export function readKeys(): Fields {
  const { value, preservedAs } = readJsonGuarded(getKeysPath());
  if (preservedAs) {
    console.error(
      `[keychain] keys.json was corrupt — stored credentials preserved at ${preservedAs} - re-enter keys in Settings → API Keys`,
    );
  }
  return value ?? {};
}

export function writeKeys(keys: Fields): void {
  writeJsonAtomic(getKeysPath(), keys, { mode: KEYS_FILE_MODE });
}

export function isEncryptionAvailable(): boolean {
  return desktop().secrets.available();
}

export function isPlainEntry(entry: unknown): boolean {
  return typeof entry === 'string' && entry.startsWith(PLAIN_PREFIX);
}

/** Plain while there is no secret storage: the caller makes sure of the user's consent first. */
export function encodeEntry(secret: string): string {
  return isEncryptionAvailable() ? desktop().secrets.encrypt(secret).toString('base64') : PLAIN_PREFIX + secret;
}

/** Throws when the entry cannot be decrypted. */
export function decodeEntry(entry: string): string {
  if (isPlainEntry(entry)) return entry.slice(PLAIN_PREFIX.length);
  return desktop().secrets.decrypt(Buffer.from(entry, 'base64'));
}
