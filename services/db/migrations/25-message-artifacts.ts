/*
 * Adds a text column for artifacts to messages, which is null on the rows already there.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const messageArtifacts: Migration = {
  version: 25,
  description: 'VA-3 — persist visualization attachment identities on messages',
  up: (db) => safeAddColumn(db, 'messages', 'artifacts TEXT'),
};
