import { confirmAction } from '#ui/kit';
import { request } from '#ui/state';

const PLAINTEXT_CONSENT_PROMPT =
  'Encryption is unavailable on this system. Your key will be stored as plaintext on disk (userData/keys.json). ' +
  'Once you grant consent it applies for the rest of this Oskavel session. Continue?';

/** Every view runs this before it stores a secret, and gives up without a message when the answer is false. */
export async function ensurePlaintextConsentIfNeeded(): Promise<boolean> {
  const { settings } = window.api;
  const encryption = await request(settings.isEncryptionAvailable());
  if (encryption.success && encryption.data) return true;
  const consent = await request(settings.hasPlaintextConsent());
  if (consent.success && consent.data) return true;
  if (!(await confirmAction(PLAINTEXT_CONSENT_PROMPT))) return false;
  return (await request(settings.grantPlaintextConsent())).success;
}
