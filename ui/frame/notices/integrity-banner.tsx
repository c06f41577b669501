/*
 * Asks the back end for the persistence status and turns trouble into an error banner. A failed
 * request yields a banner with a retry. A successful answer that reports an open error or a failed
 * integrity check yields one with the findings, the latest backup and the ways out. Restoring and
 * going read-only are requests too, and their failures come back as a notice in that same banner.
 */
import { type ComponentProps, useEffect, useState } from 'react';
import type { BackupInfo, IntegrityResult, PersistenceStatus } from '#bridge';
import { Banner, Button, classes, formatTimestamp } from '#ui/kit';
import { request, restoreBackup, useUiStore } from '#ui/state';
import styles from './integrity-banner.module.css';
import { useCheck } from './use-check';

/** Shows while the database is damaged or cannot be opened, and offers the ways out. */
export function IntegrityBanner() {
  const { answer, check } = useCheck(window.api.persistence.getStatus);
  // Nothing sets this back to false, so later damaged results stay hidden while this component is
  // mounted. An open error is shown regardless.
  const [choseReadOnly, setChoseReadOnly] = useState(false);

  // The back end checks the database after the window has opened, and a notice is its only sign of trouble.
  useEffect(() => window.api.app.onError(check), [check]);
  useEffect(() => window.api.app.onWarning(check), [check]);

  // Besides the first request, this covers a retry after a failure: the check drops the failed
  // answer, so the banner goes away until the new one arrives.
  if (!answer) return null;
  if (!answer.success) {
    const actions = (
      <>
        <Action onClick={check}>Retry integrity check</Action>
        <StorageAction />
      </>
    );
    return (
      <Banner tone="error" actions={actions}>
        {answer.error || 'Database integrity status is unavailable.'}
      </Banner>
    );
  }
  const { openError, lastIntegrity } = answer.data;
  // The comparison with false matters: when there is no integrity result yet, the value is
  // undefined and does not count as damage.
  const damaged = lastIntegrity?.ok === false && !choseReadOnly;
  return (openError || damaged) && <Trouble status={answer.data} onReadOnly={() => setChoseReadOnly(true)} />;
}

function Trouble({ status, onReadOnly }: { status: PersistenceStatus; onReadOnly(): void }) {
  const { openError, lastIntegrity, latestBackup } = status;
  const [restoring, setRestoring] = useState(false);
  const [notice, setNotice] = useState('');

  async function restore({ path }: BackupInfo) {
    setRestoring(true);
    setNotice('');
    const restored = await restoreBackup(path);
    if (!restored.success) {
      // Only a failure enables the buttons again. After a success they stay disabled, so no second
      // restore can start before the reload.
      setRestoring(false);
      return setNotice(restored.error || 'Restore failed.');
    }
    setNotice('Restore complete. Reloading…');
  }

  async function continueReadOnly() {
    const entered = await request(window.api.persistence.setReadOnlyMode(true));
    if (entered.success) onReadOnly();
    else setNotice(entered.error || 'Could not enter read-only mode.');
  }

  // An open error takes the place of the integrity findings and also removes the read-only choice.
  return (
    <Banner tone="error">
      {openError ? (
        <p className="label">The database cannot be opened: {openError}</p>
      ) : (
        lastIntegrity && <Findings {...lastIntegrity} />
      )}
      <p>
        {latestBackup
          ? `Most recent backup: ${latestBackup.name} (${formatTimestamp(latestBackup.mtime)})`
          : 'No backups available. Open Settings → Advanced → Storage & Recovery to create one before restoring.'}
      </p>
      {notice && (
        <p className="label toned" data-tone="warning">
          {notice}
        </p>
      )}
      <div className={classes('inline wrap', styles.waysOut)} data-gap="4">
        <StorageAction />
        <Action disabled={restoring || !latestBackup} onClick={() => latestBackup && restore(latestBackup)}>
          {restoring ? 'Restoring…' : 'Restore from backup'}
        </Action>
        {!openError && (
          <Action disabled={restoring} onClick={continueReadOnly}>
            Continue read-only
          </Action>
        )}
      </div>
    </Banner>
  );
}

function Findings({ ranAt, result }: IntegrityResult) {
  // Shows at most two lines of the result: "a\nb\nc" becomes "a • b • …", while "a\nb" gets no
  // ellipsis.
  const lines = result.split('\n');
  return (
    <>
      <p className="label">Database integrity issue detected ({formatTimestamp(ranAt)})</p>
      <p>
        {lines.slice(0, 2).join(' • ')}
        {lines.length > 2 && ' • …'}
      </p>
    </>
  );
}

function StorageAction() {
  return <Action onClick={() => useUiStore.getState().openSettings('persistence')}>Storage and recovery</Action>;
}

function Action(props: ComponentProps<typeof Button>) {
  // The props are spread last, so a caller can override the variant and the size.
  return <Button variant="secondary" size="sm" {...props} />;
}
