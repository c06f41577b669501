/*
 * Keeps one handler for each channel in a map and passes requests on to it by name.
 */
import type { IpcResult } from '#bridge';
import type { RequestHandler, Requests } from './contract';

export interface RequestTable extends Requests {
  /** Rejects when the channel has no handler. */
  dispatch(channel: string, args: unknown[]): Promise<IpcResult>;
  channels(): string[];
}

export function createRequestTable(): RequestTable {
  const handlers = new Map<string, RequestHandler>();
  return {
    handle(channel, handler) {
      // A second handler is refused and the first stays in place.
      if (handlers.has(channel)) throw new Error(`${channel} has a handler already`);
      handlers.set(channel, handler);
    },
    channels: () => [...handlers.keys()],
    // Being `async`, it turns a missing handler or one that throws at once into a rejection.
    async dispatch(channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for ${channel}`);
      return handler(...args);
    },
  };
}
