export { clearActiveWorkspace, getActiveWorkspace, setActiveWorkspace } from './active-workspace';
export {
  deleteKey,
  getKey,
  grantPlaintextConsent,
  hasKey,
  hasPlaintextConsent,
  PlaintextConsentRequiredError,
  setKey,
} from './key-store';
export {
  decodeEntry,
  encodeEntry,
  getKeysPath,
  isEncryptionAvailable,
  isPlainEntry,
  readKeys,
  writeKeys,
} from './keys-file';
export { readSetting } from './read-setting';
export {
  patchSettings,
  readSettings,
  settingsPath,
  storedSettings,
  updateSettings,
} from './settings-file';
export { registerStatusLineHandlers } from './status-line';
