// The DevTools protocol over the browser's descriptors 3 and 4: JSON texts, each ended by a zero byte.
// Unlike a debugging port, nobody else can reach it, and the browser ends when it closes.

import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { Fields, Off } from '#bridge';
import { createEmitter } from '../emitter';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** Talks to the browser as a whole, or to one of its pages. */
export interface Session {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>;
  on<Method extends keyof Events>(method: Method, listener: (params: Events[Method][0]) => void): Off;
}

export interface Pipe extends Session {
  session(sessionId: string): Session;
  /** Hears every event of that session. */
  onAny(sessionId: string, listener: (method: string, params: Fields) => void): Off;
}

export const PAGE_CRASHED = 'The page has crashed';
const ANY_EVENT = '*';
/** A page decides how long its answers are. A longer one is passed over, as if it had never come. */
const MAX_MESSAGE_LENGTH = 2 ** 28;
const OVERLONG = '(too long)';

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
}

export function connectPipe(toBrowser: Writable, fromBrowser: Readable): Pipe {
  /** By session, so that a page's listeners go with it. */
  const emitters = new Map<string | undefined, ReturnType<typeof createEmitter<string>>>();
  const waiting = new Map<number, { sessionId?: string; resolve(result: never): void; reject(error: Error): void }>();
  let lastId = 0;
  let partial = '';

  function dispatch({ id = 0, sessionId, method, params, result, error }: Message): void {
    if (method === 'Target.detachedFromTarget') {
      emitters.delete(params?.sessionId);
      abandon((asked) => asked === params?.sessionId, 'The page is gone');
    }
    // The browser would hold them back until the page is loaded again.
    if (method === 'Inspector.targetCrashed') abandon((asked) => asked === sessionId, PAGE_CRASHED);
    if (method) {
      emitters.get(sessionId)?.emit(method, params);
      emitters.get(sessionId)?.emit(ANY_EVENT, method, params);
    } else if (error) waiting.get(id)?.reject(new Error(error.message));
    else waiting.get(id)?.resolve(result as never);
    waiting.delete(id);
  }

  function eventsOf(sessionId?: string) {
    const events = emitters.get(sessionId) ?? createEmitter();
    emitters.set(sessionId, events);
    return events;
  }

  function abandon(isLost: (sessionId?: string) => boolean, reason: string): void {
    for (const [id, { sessionId, reject }] of waiting) {
      if (isLost(sessionId) && waiting.delete(id)) reject(new Error(reason));
    }
  }

  fromBrowser.setEncoding('utf8').on('data', (chunk: string) => {
    const texts = chunk.split('\0');
    texts[0] = partial + texts[0];
    partial = texts.pop() ?? '';
    if (partial.length > MAX_MESSAGE_LENGTH) partial = OVERLONG;
    for (const text of texts) if (!text.startsWith(OVERLONG)) dispatch(JSON.parse(text));
  });
  fromBrowser.on('close', () => abandon(() => true, 'The browser has ended'));
  // A broken pipe closes too, and that is where it is dealt with.
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => {});

  const session = (sessionId?: string): Session => ({
    send: (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (fromBrowser.destroyed) throw new Error('The browser has ended');
        waiting.set(++lastId, { sessionId, resolve, reject });
        toBrowser.write(`${JSON.stringify({ id: lastId, sessionId, method, params })}\0`);
      }),
    on: (method, listener) => eventsOf(sessionId).on(method, listener),
  });
  return { ...session(), session, onAny: (sessionId, listener) => eventsOf(sessionId).on(ANY_EVENT, listener) };
}

/** Stands in for a session that is still being opened, and keeps the order of all that is asked of it. */
export function awaitedSession(opening: Promise<Session>): Session {
  return {
    send: (method, ...params) => opening.then((session) => session.send(method, ...params)),
    on(method, listener) {
      const listening = opening.then((session) => session.on(method, listener));
      ignoreFailure(listening);
      return () => ignoreFailure(listening.then((off) => off()));
    },
  };
}

/** For a command whose page may be gone by the time it arrives, and whose failure then means nothing. */
export function ignoreFailure(command: Promise<unknown>): void {
  command.catch(() => {});
}
