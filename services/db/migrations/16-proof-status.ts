/*
 * Adds a nullable column to messages. It has no CHECK, so its writers must keep to the listed
 * values.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const proofStatus: Migration = {
  version: 16,
  description:
    "WC-4 messages.proof_status — persisted proof gate trust state (NULL = not-applicable | 'trusted' | " +
    "'untrusted' | 'blocked' | 'waived')",
  up: (db) => safeAddColumn(db, 'messages', 'proof_status TEXT'),
};
