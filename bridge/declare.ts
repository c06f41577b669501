// A request or event is declared once, with these functions. The interface's `api` object, the types of
// both sides and the back end's registration all follow from that one line.

/** A request: the interface calls it with `Args`, the handler receives `Sent` and answers `Data`. */
export interface Request<Args extends unknown[] = never, Data = unknown, Sent extends unknown[] = unknown[]> {
  kind: 'request';
  channel: string;
  pack(...args: Args): Sent;
  /** Never set; it only carries the type. */
  answer?: Data;
}

/** An event that the back end pushes to the main window. */
export interface PushedEvent<Payload = unknown> {
  kind: 'event' | 'signal';
  channel: string;
  /** Never set; it only carries the type. */
  payload?: Payload;
}

/** Several events behind one subscription, whose callback is told the channel. */
export interface EventGroup<Events extends Record<string, PushedEvent> = Record<string, PushedEvent>> {
  kind: 'group';
  events: Events;
}

/**
 * Arguments beyond `arity` are not sent, so a method can serve as a click handler.
 * The compiler holds the number to the argument list.
 */
export function request<Args extends unknown[], Data>(
  channel: string,
  arity: Required<Args>['length'],
): Request<Args, Data, Args> {
  return packedRequest(channel, (...args: Args) => args.slice(0, arity) as Args);
}

/** A request whose handler receives its arguments in another shape than the interface gives them. */
export function packedRequest<Args extends unknown[], Sent extends unknown[], Data>(
  channel: string,
  pack: (...args: Args) => Sent,
): Request<Args, Data, Sent> {
  return { kind: 'request', channel, pack };
}

export function event<Payload>(channel: string): PushedEvent<Payload> {
  return { kind: 'event', channel };
}

/** An event whose callback is called without an argument. */
export function signal(channel: string): PushedEvent<void> {
  return { kind: 'signal', channel };
}

export function eventGroup<Events extends Record<string, PushedEvent>>(events: Events): EventGroup<Events> {
  return { kind: 'group', events };
}

type Declaration = Request | PushedEvent | EventGroup;
export type Namespace = { [name: string]: Declaration | Namespace };

export function isDeclaration(member: Declaration | Namespace): member is Declaration {
  return typeof member.kind === 'string';
}
