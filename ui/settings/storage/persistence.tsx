/*
 * Shows the database files, the last checkpoint, the last integrity check and the backups, with
 * buttons to start each job, and places the encryption section below them. Everything hangs on one
 * storage object, which holds the loaded status and backup list, runs actions by label and keeps
 * the outcome shown in the banner on top. A value that is not loaded yet appears as a dash,
 * whereas a loaded status without a result gets words such as "never run".
 */
import type { BackupInfo, CheckpointResult, IpcResult } from '#bridge';
import { Banner, Disclosure, formatTimestamp, SettingsSection } from '#ui/kit';
import { restoreBackup } from '#ui/state';
import { LoadFailure, SettingsPage } from '../controls';
import { EncryptionSection } from './encryption';
import { formatBytes } from './format-bytes';
import { ActionButton, StatusRow } from './parts';
import styles from './storage.module.css';
import { type Storage, useStorage } from './use-storage';

export function PersistenceSettings() {
  const storage = useStorage();
  // One outcome serves the whole page, because the restore list and the encryption section work on
  // the same storage object.
  const { outcome } = storage;
  // Unset until loaded. An expression such as `status && 'none'` below then stays empty and the
  // row shows its dash, so the page does not claim that there is no backup before it knows.
  const status = storage.status.data;
  // The empty object lets the destructuring pass before the status is there; all three values are
  // then undefined.
  const { lastCheckpoint, lastIntegrity, latestBackup } = status ?? {};
  // Taken off their object and later called without it, so these bridge functions must not depend
  // on `this`.
  const { forceCheckpoint, runIntegrityCheck, createBackup } = window.api.persistence;

  // Builds the props of an action button. Using one label both to run the action and to look up
  // its state keeps the two from drifting apart. The label also reaches the user: "Create backup"
  // ends as "Create backup complete."
  const runs = (label: string, send: () => Promise<IpcResult<unknown>>) => ({
    storage,
    label,
    onClick: () => storage.run(label, send),
  });

  return (
    <SettingsPage title="Storage & Recovery">
      {outcome && (
        <div className={styles.outcome}>
          <Banner tone={outcome.ok ? 'success' : 'error'}>{outcome.text}</Banner>
        </div>
      )}
      {status?.openError && <Banner tone="error">The database cannot be opened: {status.openError}</Banner>}
      <LoadFailure of={storage.status} />

      <SettingsSection title="Database files">
        <div className="stack">
          <StatusRow label="Path">{status?.dbPath}</StatusRow>
          <StatusRow label="Main DB">{formatBytes(status?.dbBytes)}</StatusRow>
          <StatusRow label="WAL">{formatBytes(status?.walBytes)}</StatusRow>
          <StatusRow label="SHM">{formatBytes(status?.shmBytes)}</StatusRow>
        </div>
      </SettingsSection>

      <SettingsSection
        title="Last checkpoint"
        actions={
          <ActionButton {...runs('Force checkpoint', forceCheckpoint)} busyText="Checkpointing…">
            Force checkpoint now
          </ActionButton>
        }
      >
        <div className="stack">
          <StatusRow label="Result">
            {lastCheckpoint ? checkpointText(lastCheckpoint) : status && 'no checkpoint yet'}
          </StatusRow>
          <StatusRow label="Duration">{lastCheckpoint && `${lastCheckpoint.durationMs} ms`}</StatusRow>
        </div>
      </SettingsSection>

      <SettingsSection
        title="Last integrity check"
        actions={
          <ActionButton {...runs('Run integrity check', runIntegrityCheck)} busyText="Checking…">
            Run integrity check now
          </ActionButton>
        }
      >
        <div className="stack">
          <StatusRow label="Result" tone={lastIntegrity ? (lastIntegrity.ok ? 'success' : 'error') : undefined}>
            {lastIntegrity?.result ?? (status && 'never run')}
          </StatusRow>
          <StatusRow label="Ran at">{formatTimestamp(lastIntegrity?.ranAt)}</StatusRow>
          <StatusRow label="Duration">{lastIntegrity && `${lastIntegrity.durationMs} ms`}</StatusRow>
        </div>
      </SettingsSection>

      <SettingsSection
        title={`Backups — ${status?.backupCount ?? '…'} kept`}
        description="One backup is kept for each day. The next one of that day replaces it, also the automatic one after each start."
        actions={
          <ActionButton {...runs('Create backup', createBackup)} busyText="Backing up…">
            Create backup now
          </ActionButton>
        }
      >
        <div className="stack">
          <StatusRow label="Backup directory">{status?.backupDir}</StatusRow>
          <StatusRow label="Latest backup">
            {latestBackup ? `${latestBackup.name} (${formatBytes(latestBackup.bytes)})` : status && 'none'}
          </StatusRow>
          <StatusRow label="Latest backup time">{formatTimestamp(latestBackup?.mtime)}</StatusRow>
        </div>
        <RestoreList storage={storage} backups={storage.backups.data ?? []} />
      </SettingsSection>

      <EncryptionSection storage={storage} />
    </SettingsPage>
  );
}

/**
 * With `ok` and 12 of 15 pages moved, the text is "ok — 12 of 15 pages moved". Otherwise the
 * counts are left out.
 */
function checkpointText({ ok, pagesCheckpointed, pagesInWal }: CheckpointResult): string {
  return ok ? `ok — ${pagesCheckpointed} of ${pagesInWal} pages moved` : 'busy (no pages moved)';
}

/**
 * Renders nothing for an empty list, which is also what the page passes while the backups are not
 * loaded. The file name is part of each action label, so the rows have separate busy states and
 * the outcome says which backup was meant. The path identifies the row and is what gets restored;
 * the name is for reading.
 */
function RestoreList({ storage, backups }: { storage: Storage; backups: BackupInfo[] }) {
  if (backups.length === 0) return null;
  return (
    <Disclosure className={`stack ${styles.restore}`} label={`Restore from backup (${backups.length} available)`}>
      {backups.map(({ path, name, bytes, mtime }) => (
        <div key={path} className="inline">
          <div className="grow">
            <p className="mono">{name}</p>
            <p className="caption">
              ({formatBytes(bytes)} · {formatTimestamp(mtime)})
            </p>
          </div>
          <ActionButton
            storage={storage}
            label={`Restore ${name}`}
            tone="warning"
            aria-label={`Restore, ${name}`}
            onClick={() => storage.run(`Restore ${name}`, () => restoreBackup(path))}
          >
            Restore
          </ActionButton>
        </div>
      ))}
    </Disclosure>
  );
}
