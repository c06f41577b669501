export { registerEventsHandlers } from './handlers';
export { boundedJsonPreview } from './payload';
export { getEvent, listEvents, listTimeline } from './read';
export { recordEvent } from './record';
