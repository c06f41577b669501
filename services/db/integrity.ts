/*
 * Runs SQLite's integrity check on the open database, keeps the outcome in dbState for later
 * reading and reports it as an event.
 */
import type { IntegrityResult } from '#bridge';
import { cutText, errorMessage, reportEvent } from '#services/base';
import type { Db } from './sqlite';
import { dbState } from './state';

/**
 * Caps the event's text; the returned and stored results stay whole.
 */
const EVENT_PREVIEW_CHARS = 512;

/** Damage is a result, never an exception. Does not open the database. */
export function runIntegrityCheck(): IntegrityResult {
  const { db } = dbState();
  // This outcome is neither stored nor reported, so the last check that really ran stays readable.
  if (!db) return { ok: false, result: 'no database handle available', ranAt: Date.now(), durationMs: 0 };
  const start = performance.now();
  const result = integrityReport(db);
  const durationMs = Math.round(performance.now() - start);
  const ok = result === 'ok';
  const outcome = { ok, result, ranAt: Date.now(), durationMs };
  dbState().lastIntegrity = outcome;
  reportEvent({
    type: 'persistence.integrity',
    actorKind: 'system',
    severity: ok ? 'info' : 'error',
    payload: { ok, result: cutText(result, EVENT_PREVIEW_CHARS), durationMs },
    redaction: ok ? 'metadata' : 'preview',
  });
  return outcome;
}

function integrityReport(db: Db): string {
  try {
    // A healthy database gives the single row "ok". Damage gives rows that describe it, so the
    // joined text differs from "ok".
    return db.prepare('PRAGMA integrity_check').pluck().all().filter(Boolean).join('\n');
  } catch (error) {
    return `integrity_check threw: ${errorMessage(error)}`;
  }
}

export function getLastIntegrityResult(): IntegrityResult | null {
  return dbState().lastIntegrity;
}
