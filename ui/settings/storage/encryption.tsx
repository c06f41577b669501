/*
 * Shows whether the database is encrypted and offers the change that fits: encrypting a plain one
 * or decrypting an encrypted one. The forms run their change through `storage.run` and hand a
 * notice about what it leaves behind up to the section, which outlives them. Passphrases are held
 * in the forms' own state and go when a form is unmounted. Neither form is shown until the status
 * reports that the cipher binding is available.
 */
import { type ReactNode, useState } from 'react';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { Banner, SettingsSection, StateLine, TextField } from '#ui/kit';
import { LoadFailure } from '../controls';
import { ActionButton, StatusRow } from './parts';
import type { Storage } from './use-storage';

/**
 * The label of the first passphrase field states this number in its own text, so both must change
 * together. The check is inclusive: "eight ch" has 8 characters and passes.
 */
const MIN_PASSPHRASE_LENGTH = 8;

export function EncryptionSection({ storage }: { storage: Storage }) {
  // `data` is unset during the load. The banner about the binding compares with `false` for that
  // reason, so a status still on its way is not reported as a missing binding.
  const { data, loading } = storage.encryption;
  // What the last change has left behind.
  const [notice, setNotice] = useState<ReactNode>();
  // These are two component types, so when the flag flips React unmounts one form and mounts the
  // other, which discards what was typed. The notice survives because its state lives in this
  // section.
  const Form = data?.databaseEncrypted ? DecryptForm : EncryptForm;

  return (
    <SettingsSection title="Encryption" bare={!data?.bindingAvailable}>
      {loading && <StateLine state="loading">loading…</StateLine>}
      <LoadFailure of={storage.encryption} />
      {data?.bindingAvailable === false && (
        <Banner tone="warning">
          <p className="label">SQLCipher binding not installed</p>
          <p>
            Install <code>better-sqlite3-multiple-ciphers</code> to enable at-rest encryption. The toggle stays hidden
            until the binding is present.
          </p>
          {data.bindingError && <p className="mono break">{data.bindingError}</p>}
        </Banner>
      )}
      {data?.bindingAvailable && (
        <div className="stack">
          <StatusRow label="Status" tone={data.databaseEncrypted ? 'success' : undefined}>
            {data.databaseEncrypted ? 'encrypted' : 'plaintext'}
          </StatusRow>
          {notice && <Banner tone="warning">{notice}</Banner>}
          <Form storage={storage} onChanged={setNotice} />
        </div>
      )}
    </SettingsSection>
  );
}

interface FormProps {
  storage: Storage;
  /**
   * Replaces the notice shown in the warning banner above the form.
   */
  onChanged(notice: ReactNode): void;
}

/**
 * Asks for the passphrase twice and compares exactly: "eight ch" and "eight cH" keep the button
 * disabled.
 */
function EncryptForm({ storage, onChanged }: FormProps) {
  const [passphrase, setPassphrase] = useState('');
  const [repeated, setRepeated] = useState('');

  async function encrypt() {
    // The passphrase goes into the key store.
    if (!(await ensurePlaintextConsentIfNeeded())) return;
    // Reached only once consent is given. The last argument receives the result of the change,
    // whose `migratedFrom` is the path named in the notice.
    await storage.run(
      'Encrypt database',
      () => window.api.persistence.enableEncryption(passphrase),
      ({ migratedFrom }) =>
        onChanged(
          <>
            The backups of earlier days stay plain. A plain copy of the database stays behind until you delete it:{' '}
            <code className="break">{migratedFrom}</code>
          </>,
        ),
    );
  }

  return (
    <>
      <PassphraseField name="New passphrase (min 8 chars)" value={passphrase} onChange={setPassphrase} />
      <PassphraseField name="Confirm passphrase" value={repeated} onChange={setRepeated} />
      <div>
        <ActionButton
          storage={storage}
          label="Encrypt database"
          busyText="Encrypting…"
          variant="danger"
          disabled={passphrase.length < MIN_PASSPHRASE_LENGTH || repeated !== passphrase}
          onClick={encrypt}
        >
          Encrypt database
        </ActionButton>
      </div>
      <p className="hint">
        The plaintext file is moved aside as a timestamped backup so you can roll back manually if needed.
      </p>
    </>
  );
}

/**
 * Has no minimum length, unlike the form for encrypting: the passphrase exists already, so any
 * text is let through and the back end decides whether it fits.
 */
function DecryptForm({ storage, onChanged }: FormProps) {
  const [passphrase, setPassphrase] = useState('');

  const decrypt = () =>
    storage.run(
      'Decrypt database',
      () => window.api.persistence.disableEncryption(passphrase),
      () => onChanged('Backups made under the earlier passphrase can no longer be restored.'),
    );

  return (
    <>
      <PassphraseField name="Current passphrase" value={passphrase} onChange={setPassphrase} />
      <div>
        <ActionButton
          storage={storage}
          label="Decrypt database"
          busyText="Decrypting…"
          disabled={!passphrase}
          onClick={decrypt}
        >
          Decrypt database
        </ActionButton>
      </div>
    </>
  );
}

/**
 * The name is both placeholder and accessible label, because the placeholder vanishes once
 * something is typed.
 */
function PassphraseField({ name, ...field }: { name: string; value: string; onChange(value: string): void }) {
  return <TextField type="password" aria-label={name} placeholder={name} {...field} />;
}
