import { beforeEach } from 'vitest';
import { eventRecorder } from '#services/base';
import { closeDb } from '#services/db';
import { recordEvent } from '#services/event-log';
import { type TestDesktop, useDesktop } from './desktop';

/**
 * `useDesktop` with the event log wired as in the program. Every test has a database of its own, opened at
 * first use; read-only mode, plaintext consent and the log's memory end with the test's desktop.
 */
export function useDatabase(): TestDesktop {
  const desktop = useDesktop();
  beforeEach(() => {
    const unwire = eventRecorder.fill(recordEvent);
    return () => {
      closeDb({ checkpoint: false });
      unwire();
    };
  });
  return desktop;
}
