/*
 * Adds active_ms to a loops table that was created without it, where existing loops start at 0;
 * the schema of version 17 already includes it.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const loopActiveTime: Migration = {
  version: 18,
  description:
    'JM-6 loops.active_ms — cumulative in-turn time per loop, so the max-wallclock ceiling counts work instead of' +
    ' calendar time (a paused or slow-cadence loop no longer dies of idle age)',
  up: (db) => safeAddColumn(db, 'loops', 'active_ms INTEGER NOT NULL DEFAULT 0'),
};
