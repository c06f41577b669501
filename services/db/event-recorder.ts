import type { EventInput } from '#bridge';
import { slot } from '#services/base';

/** The event log stands above the database. It never fails because of storage, so no call needs a guard. */
export const dbEventRecorder = slot<(event: EventInput) => void>('dbEventRecorder', () => {});

export function recordDbEvent(event: EventInput): void {
  dbEventRecorder.get()(event);
}
