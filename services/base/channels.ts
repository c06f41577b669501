import type { Failure, PushedEvent, Request } from '#bridge';
import { desktop, getMainWindow } from '#platform';
import { errorMessage } from './values';

/** A request that answers null may be handled by a function that returns nothing. */
// biome-ignore lint/suspicious/noConfusingVoidType: this is a return type
type Answer<Data> = [Data] extends [null] ? null | void : Data;

type FailureDetails = Omit<Failure, 'success' | 'error'>;

/** Thrown by a handler whose failed answer carries more than a text. */
export class RequestFailure extends Error {
  constructor(
    message: string,
    readonly details: FailureDetails,
  ) {
    super(message);
  }
}

/**
 * Answers a request with what `handler` returns, or with the failure form when it throws.
 * The bridge validates nothing: the argument types say what the interface should send, not what it did.
 */
export function handle<Sent extends unknown[], Data>(
  request: Request<never, Data, Sent>,
  handler: (...args: Sent) => NoInfer<Answer<Data> | Promise<Answer<Data>>>,
  describeFailure: (error: unknown) => string = errorMessage,
): void {
  desktop().requests.handle(request.channel, async (...args) => {
    try {
      return { success: true, data: (await handler(...(args as Sent))) ?? null };
    } catch (error) {
      if (error instanceof RequestFailure) return { success: false, error: error.message, ...error.details };
      return { success: false, error: describeFailure(error) || `${request.channel} failed` };
    }
  });
}

/** For `handle`: describes a failure by its message, or by `fallback` when it has none. */
export function messageOr(fallback: string): (error: unknown) => string {
  return (error) => errorMessage(error) || fallback;
}

/** Pushes an event to the main window, the only one that can listen. Dropped while there is none. */
export function push(event: PushedEvent<void>): void;
export function push<Payload>(event: PushedEvent<Payload>, payload: NoInfer<Payload>): void;
export function push(event: PushedEvent, payload?: unknown): void {
  getMainWindow()?.send(event.channel, payload);
}
