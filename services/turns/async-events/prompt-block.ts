import type { AsyncEvent } from '#bridge';
import { fitText, trimmedText } from '#services/base';

/** The result of work that a steer kept the model from waiting for. */
export const STRATEGY_COMPLETED = 'agent:strategy-completed';

const MAX_BODY_LENGTH = 280;

/** The first of these that holds a text is an event's body. */
const BODY_FIELDS = ['message', 'body', 'summary', 'resultText', 'error', 'prompt', 'tldr'];

const DEFAULT_TITLES = new Map([
  ['agent:run:notify', 'Background agent finished'],
  ['tasks:spawn-completed', 'Spawned task ready'],
]);

/** Empty when there are no events. */
export function buildTaskNotificationsBlock(events: AsyncEvent[]): string {
  if (events.length === 0) return '';
  return [
    '<task-notifications>',
    'Background activity completed since the last turn. Treat these as new context and decide whether to act on them.',
    ...events.map((event) => `- [${event.kind}] ${eventTitle(event)}: ${promptBody(event)}`),
    '</task-notifications>',
  ].join('\n');
}

/** The model learns a strategy's result nowhere else, so it gets all of it. */
function promptBody(event: AsyncEvent): string {
  const { kind, payload } = event;
  const whole = kind === STRATEGY_COMPLETED && (trimmedText(payload.resultText) || trimmedText(payload.error));
  return whole || eventBody(event);
}

export function eventTitle({ kind, payload }: AsyncEvent): string {
  return trimmedText(payload.title) || trimmedText(payload.label) || DEFAULT_TITLES.get(kind) || kind;
}

/** One short line. */
export function eventBody({ payload }: AsyncEvent): string {
  const text = BODY_FIELDS.map((field) => trimmedText(payload[field])).find(Boolean) ?? JSON.stringify(payload);
  return fitText(text.replace(/\s+/g, ' '), MAX_BODY_LENGTH);
}
