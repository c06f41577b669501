// An opt-in log for developers, switched by the setting "debugTrace". It is called for every streamed chunk,
// so while it is off a call costs one look at the clock, and while it is on lines are written in batches.

import { appendFileSync, renameSync, statSync } from 'node:fs';
import type { Fields, Off } from '#bridge';
import { perRun } from '#platform';
import { userDataPath } from '#services/base';
import { readSetting } from '#services/settings';

const MAX_LOG_BYTES = 20 * 1024 * 1024;
const BUFFER_FLUSH_MS = 250;
const ENABLED_TTL_MS = 1500;

const tracing = perRun(() => ({ started: false, enabled: false, checkedAt: -Infinity }));
const unwritten = perRun<{ lines: string[]; flushTimer?: NodeJS.Timeout }>(() => ({ lines: [] }));

/** Nothing is traced before this call, which a headless run never makes. Stopping writes what is buffered. */
export function startDebugTrace(): Off {
  const state = tracing();
  state.started = true;
  return () => {
    state.started = false;
    flushTrace();
  };
}

/** Nothing is redacted or cut here: hand over ids, counts, durations and short previews. */
export function trace(tag: string, payload?: Fields): void {
  if (!isEnabled()) return;
  try {
    unwritten().lines.push(JSON.stringify({ ts: Date.now(), tag, ...payload }) + '\n');
  } catch {
    // A payload that is not JSON must not break the work it describes.
  }
  console.log('[trace]', tag, payload ?? '');
  unwritten().flushTimer ??= setTimeout(flushTrace, BUFFER_FLUSH_MS);
}

export function flushTrace(): void {
  const batch = unwritten();
  clearTimeout(batch.flushTimer);
  batch.flushTimer = undefined;
  const lines = batch.lines.splice(0).join('');
  if (!lines) return;
  try {
    const path = userDataPath('oskavel-debug.log');
    const bytes = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    if (bytes >= MAX_LOG_BYTES) renameSync(path, `${path}.prev`);
    appendFileSync(path, lines);
  } catch {
    // The lines are lost, and nothing else is.
  }
}

function isEnabled(): boolean {
  const state = tracing();
  if (!state.started) return false;
  if (performance.now() - state.checkedAt >= ENABLED_TTL_MS) {
    state.checkedAt = performance.now();
    state.enabled = readSetting('debugTrace');
  }
  return state.enabled;
}
