/*
 * Asks once at mount whether encryption is available and warns when the answer is no. A failed
 * request gets its own banner with a retry.
 */
import { useState } from 'react';
import { Banner, Button } from '#ui/kit';
import { useCheck } from './use-check';

/** Warns that the system offers no safe place for keys. */
export function SecurityBanner() {
  const { answer, check } = useCheck(window.api.settings.isEncryptionAvailable);
  const [dismissed, setDismissed] = useState(false);

  // Tested before the dismissal, so a failed check is shown even after the other warning was
  // dismissed.
  if (answer?.success === false) {
    const retry = (
      <Button variant="secondary" size="sm" onClick={check}>
        Retry secret storage check
      </Button>
    );
    return (
      <Banner tone="warning" role="alert" actions={retry}>
        {answer.error || 'Secret storage status is unavailable.'}
      </Banner>
    );
  }
  // While the answer is pending, data is undefined and nothing is shown.
  if (answer?.data !== false || dismissed) return null;
  return (
    <Banner tone="warning" onDismiss={() => setDismissed(true)}>
      OS-level secret storage is unavailable — API keys and OAuth tokens fall back to plaintext on disk. Install{' '}
      <code>libsecret</code> (Linux) or run on a host with a native keychain before storing real credentials.
    </Banner>
  );
}
