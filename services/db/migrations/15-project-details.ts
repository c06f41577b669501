/*
 * Adds four columns to projects. Existing rows get 0 as updated_at, since a NOT NULL column needs
 * a default, and NULL as description and last_opened_at.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const projectDetails: Migration = {
  version: 15,
  description: 'PRJ-2 project model extension — slug, description, updated_at, last_opened_at',
  up(db) {
    safeAddColumn(db, 'projects', "slug TEXT NOT NULL DEFAULT ''");
    safeAddColumn(db, 'projects', 'description TEXT');
    safeAddColumn(db, 'projects', 'updated_at INTEGER NOT NULL DEFAULT 0');
    safeAddColumn(db, 'projects', 'last_opened_at INTEGER');
  },
};
