import type { EventInput } from '#bridge';
import { slot } from './slot';

/** The event log stands above the settings and the database. It never fails because of storage. */
export const eventRecorder = slot<(event: EventInput) => void>('eventRecorder', () => {});

/** `recordEvent` for the domains below the event log. */
export function reportEvent(event: EventInput): void {
  eventRecorder.get()(event);
}
