export { registerEventsHandlers } from './handlers';
export { boundedJsonPreview } from './payload';
export { listEvents } from './read';
export { recordEvent } from './record';
