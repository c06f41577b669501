// The passphrase lives in the key-store file, but does not go through `getKey` and `setKey`: they record
// events, which would open the database while it is still being opened or swapped.

import type { Fields } from '#bridge';
import { asString, errorCode, isRecord, readJsonFile } from '#services/base';
import {
  decodeEntry,
  encodeEntry,
  getKeysPath,
  isEncryptionAvailable,
  isPlainEntry,
  writeKeys,
} from '#services/settings';

export const ENCRYPTION_PROVIDER = 'encryption';
/** Holds a new passphrase from before the swap until after it, so that a crash between the two loses neither. */
const PENDING_ENTRY = 'encryption:pending';

export function readStoredPassphrase(): string | null {
  return readPassphrase(ENCRYPTION_PROVIDER);
}

export function readPendingPassphrase(): string | null {
  return readPassphrase(PENDING_ENTRY);
}

/** Without secret storage it is stored as plain text: the caller has checked the consent. */
export function writePendingPassphrase(passphrase: string): void {
  rewrite((entries) => ({ ...entries, [PENDING_ENTRY]: encodeEntry(passphrase) }));
}

export function promotePendingPassphrase(): void {
  rewrite(({ [PENDING_ENTRY]: pending, ...others }) =>
    pending ? { ...others, [ENCRYPTION_PROVIDER]: pending } : others,
  );
}

export function dropPendingPassphrase(): void {
  rewrite(({ [PENDING_ENTRY]: _pending, ...others }) => others);
}

export function clearStoredPassphrase(): void {
  rewrite(({ [ENCRYPTION_PROVIDER]: _stored, [PENDING_ENTRY]: _pending, ...others }) => others);
}

function readPassphrase(name: string): string | null {
  const entry = asString(readEntries()[name]);
  if (!entry) return null;
  if (isPlainEntry(entry) || isEncryptionAvailable()) return decodeEntry(entry);
  throw new Error('stored encryption passphrase requires OS keychain to decrypt');
}

function rewrite(change: (entries: Fields) => Fields): void {
  let entries: Fields;
  try {
    entries = readEntries();
  } catch (cause) {
    throw new Error('keys.json is unreadable; refusing to write passphrase', { cause });
  }
  writeKeys(change(entries));
}

/** Unlike `readKeys` it never moves a corrupt file aside: that file may hold the only way into the database. */
function readEntries(): Fields {
  let entries: unknown;
  try {
    entries = readJsonFile(getKeysPath());
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return {};
    // The parser's own message would quote the file, secrets included.
    if (!(error instanceof SyntaxError)) throw error;
  }
  if (!isRecord(entries)) throw new Error('keys.json is unreadable');
  return entries;
}
