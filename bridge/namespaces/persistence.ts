import { request } from '../declare';

export const persistence = {
  getStatus: request<[]>('persistence:getStatus', 0),
  runIntegrityCheck: request<[]>('persistence:runIntegrityCheck', 0),
  forceCheckpoint: request<[]>('persistence:forceCheckpoint', 0),
  createBackup: request<[]>('persistence:createBackup', 0),
  listBackups: request<[]>('persistence:listBackups', 0),
  restoreFromBackup: request<[backupPath: string]>('persistence:restoreFromBackup', 1),
  getEncryptionStatus: request<[]>('persistence:getEncryptionStatus', 0),
  enableEncryption: request<[passphrase: string]>('persistence:enableEncryption', 1),
  disableEncryption: request<[passphrase: string]>('persistence:disableEncryption', 1),
  changePassphrase: request<[oldPassphrase: string, newPassphrase: string]>('persistence:changePassphrase', 2),
  setReadOnlyMode: request<[enabled: boolean]>('persistence:setReadOnlyMode', 1),
};
