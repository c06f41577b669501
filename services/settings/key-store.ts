/*
 * Stores, reads and deletes secrets by name in the keys file, and records changes and refusals as
 * security events without the secret itself. Changes start from a read that throws on failure, so
 * an unreadable file is not replaced; lookups use a forgiving read instead. Without encryption a
 * new secret is written only with consent, which is held in memory for the current run.
 */
import type { EventSeverity, Fields } from '#bridge';
import { perRun } from '#platform';
import { asString, errorMessage, reportEvent } from '#services/base';
import { decodeEntry, encodeEntry, isEncryptionAvailable, isPlainEntry, readKeys, writeKeys } from './keys-file';

interface KeychainDecisionPayload {
  action: 'key-created' | 'key-updated' | 'key-set-refused' | 'key-deleted' | 'plaintext-consent-granted';
  provider?: string;
  outcome: 'persisted' | 'refused-no-consent' | 'deleted' | 'granted';
  storageMode?: 'encrypted' | 'plaintext';
}

export class PlaintextConsentRequiredError extends Error {
  override name = 'PlaintextConsentRequiredError';
  /**
   * Keeps the name of the refused entry, so that a caller can tell which one needs consent.
   */
  constructor(readonly provider: string) {
    super(
      `Refusing to write '${provider}' key as plaintext: encryption is unavailable on this system and the caller has not recorded explicit plaintext-storage consent. Surface a confirm dialog and call settings.grantPlaintextConsent() first.`,
    );
  }
}

const plaintextConsent = perRun(() => ({ granted: false }));

/** Only the user's answer counts, and only until the program ends. */
export function grantPlaintextConsent(): void {
  if (hasPlaintextConsent()) return;
  plaintextConsent().granted = true;
  emitKeychainEvent({ action: 'plaintext-consent-granted', outcome: 'granted' });
}

export function hasPlaintextConsent(): boolean {
  return plaintextConsent().granted;
}

export function setKey(provider: string, key: string, { allowPlaintext = false } = {}): void {
  const keys = readKeys();
  const storageMode = isEncryptionAvailable() ? 'encrypted' : 'plaintext';
  if (storageMode === 'plaintext') {
    // An entry that is plain already was agreed to in an earlier run, and tokens are refreshed unattended.
    if (!allowPlaintext && !hasPlaintextConsent() && !isPlainEntry(keys[provider])) {
      emitKeychainEvent({ action: 'key-set-refused', provider, outcome: 'refused-no-consent' }, 'warning');
      throw new PlaintextConsentRequiredError(provider);
    }
    console.warn(`[keychain] storing the key for ${provider} as plaintext (consent recorded)`);
  }
  // `keys` still holds the entries from before the write, which is how the next line tells an
  // update from a creation. The event comes last, so a failed write is not recorded as persisted.
  writeKeys({ ...keys, [provider]: encodeEntry(key) });
  const action = Object.hasOwn(keys, provider) ? 'key-updated' : 'key-created';
  emitKeychainEvent({ action, provider, outcome: 'persisted', storageMode });
}

/** Null also for a key that cannot be read or decrypted just now; its entry stays. */
export function getKey(provider: string): string | null {
  const entry = asString(readableKeys()[provider]);
  if (!entry) return null;
  // Plain entries need no secret storage and stay readable without it.
  if (!isPlainEntry(entry) && !isEncryptionAvailable()) {
    console.warn(`[keychain] secret storage is unavailable: the key for ${provider} cannot be decrypted`);
    return null;
  }
  try {
    return decodeEntry(entry);
  } catch {
    console.error('[keychain] Failed to decrypt key for', provider);
    return null;
  }
}

/**
 * Tells only that an entry exists: it can be true while `getKey` answers null, for instance when
 * the secret storage is locked.
 */
export function hasKey(provider: string): boolean {
  return Object.hasOwn(readableKeys(), provider);
}

export function deleteKey(provider: string): void {
  const keys = readKeys();
  const existed = Object.hasOwn(keys, provider);
  delete keys[provider];
  // Writes even if there was no such entry; only the event depends on that.
  writeKeys(keys);
  if (existed) emitKeychainEvent({ action: 'key-deleted', provider, outcome: 'deleted' });
}

/** For looking only: written back, the empty answer of a failed read would erase every key. */
function readableKeys(): Fields {
  try {
    return readKeys();
  } catch (error) {
    console.error('[keychain] keys.json cannot be read:', errorMessage(error));
    return {};
  }
}

/**
 * The payload type has no member for the secret, so callers can pass on its name and storage mode
 * only.
 */
function emitKeychainEvent(payload: KeychainDecisionPayload, severity?: EventSeverity): void {
  reportEvent({
    type: 'security.decision',
    actorKind: 'user',
    entityKind: 'keychain',
    entityId: payload.provider,
    severity,
    payload,
  });
}
