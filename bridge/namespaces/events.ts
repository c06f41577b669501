/*
 * Declares the requests that read recorded events. `list()` sends `[{}]`, so its handler gets a
 * filter object even without one from the caller.
 */
import { packedRequest, request } from '../declare';
import type { EventFilter, EventRecord, TimelineFilter } from '../records/events';

export const events = {
  list: packedRequest<[filter?: EventFilter], [filter: EventFilter], EventRecord[]>('events:list', (filter) => [
    filter ?? {},
  ]),
  get: request<[id: string], EventRecord>('events:get', 1),
  timeline: request<[filter: TimelineFilter], EventRecord[]>('events:timeline', 1),
};
