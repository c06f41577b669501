// The settings as the interface sees them: the defaults, with the stored record on top.

import { type AppSettings, DEFAULT_APP_SETTINGS, type Fields } from '#bridge';
import { fieldsOf, isRecord } from '#services/base';
import { recordEvent } from '#services/event-log';
import { storedSettings, updateSettings } from '#services/settings';

const SENSITIVE_SETTING_KEYS = new Set(['apiKey']);
const POLLUTION_KEYS = new Set(['__proto__', 'constructor', 'prototype']);
const MAX_NESTING_DEPTH = 16;

/** Fails when the file cannot be read: the interface would take the defaults for the truth and write them back. */
export function readLayeredSettings(): AppSettings {
  return { ...DEFAULT_APP_SETTINGS, ...storedSettings() };
}

/** Each member of `submitted` replaces the current one whole. */
export function changeSettings(submitted: unknown): void {
  const partial = sanitizeSettingsPartial(submitted);
  let before: Fields = {};
  updateSettings((stored) => {
    before = { ...DEFAULT_APP_SETTINGS, ...stored };
    return { ...before, ...partial };
  });
  emitSettingsUpdated(before, partial);
}

function sanitizeSettingsPartial(submitted: unknown): Fields {
  const stripped = stripPollutionKeys(submitted, 0);
  return fieldsOf(stripped);
}

function stripPollutionKeys(value: unknown, depth: number): unknown {
  if (depth > MAX_NESTING_DEPTH) return undefined;
  if (Array.isArray(value)) return value.map((item) => stripPollutionKeys(item, depth + 1));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !POLLUTION_KEYS.has(name))
      .map(([name, member]) => [name, stripPollutionKeys(member, depth + 1)]),
  );
}

/** Names the changed keys, never their values. */
function emitSettingsUpdated(before: Fields, partial: Fields): void {
  const after = { ...before, ...partial };
  const changedKeys = Object.keys(after).filter((key) => JSON.stringify(before[key]) !== JSON.stringify(after[key]));
  if (changedKeys.length === 0) return;
  const sensitiveChanged = changedKeys.filter((key) => SENSITIVE_SETTING_KEYS.has(key));
  recordEvent({
    type: 'settings.updated',
    actorKind: 'user',
    severity: 'info',
    payload: { changedKeys, sensitiveChanged, partialKeys: Object.keys(partial) },
  });
}
