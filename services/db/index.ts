export { clearActiveWorkspace, getActiveWorkspace, setActiveWorkspace } from './active-workspace';
export { ARTIFACT_TYPES, inferArtifactType, legacyArtifactId, sandboxPolicyForType } from './artifact-kinds';
export { writeFileAtomic } from './atomic-file';
export { readJsonGuarded, writeJsonAtomic } from './atomic-json';
export { startBackupRunner } from './backups/runner';
export { startPeriodicCheckpoint } from './checkpoint';
export { closeDb, getDb, isPersistenceReadOnlyMode, setPersistenceReadOnlyMode } from './connection';
export { dbPath } from './db-path';
export { flushTrace, startDebugTrace, trace } from './debug-trace';
export { isDbUnavailableError, isFtsSyntaxError } from './errors';
export { dbEventRecorder } from './event-recorder';
export { FIXED_KEY_NAMES } from './key-names';
export {
  deleteKey,
  getKey,
  grantPlaintextConsent,
  hasKey,
  hasPlaintextConsent,
  PlaintextConsentRequiredError,
  setKey,
} from './key-store';
export { isEncryptionAvailable } from './keys-file';
export { databaseLoss } from './loss';
export { registerPersistenceHandlers } from './persistence-handlers';
export { patchSettings, readSettings, settingsPath, updateSettings, writeSettingsFile } from './settings-file';
export type { Db } from './sqlite';
export { transaction } from './transaction';
export { getVecLoadError, isVecAvailable } from './vec';
export { withWriteRetry } from './write-retry';
