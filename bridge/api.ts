/*
 * Turns the declarations into the `api` object that the interface calls. `createApi` walks the
 * declared namespaces: a request becomes a function that packs its arguments and sends them
 * through the host, an event becomes a function that registers a callback and returns its
 * disposer. Pushed events come back through `deliver`, which shares one map of listeners per
 * channel with the subscriptions and `offAll`.
 */
import { type EventGroup, isDeclaration, type Namespace, type PushedEvent, type Request } from './declare';
import { exposed } from './exposed';
import type { IpcResult, Off } from './records/common';

type Exposed = typeof exposed;
type PayloadOf<Event> = Event extends PushedEvent<infer Payload> ? Payload : never;

/**
 * Mirrors at the type level what `build` does at run time, so a new kind of declaration needs a
 * branch in both.
 */
type Members<Declared> = { readonly [Name in keyof Declared]: Member<Declared[Name]> };
type Member<Declared> =
  Declared extends Request<infer Args, infer Data>
    ? (...args: Args) => Promise<IpcResult<Data>>
    : Declared extends PushedEvent<infer Payload>
      ? (callback: (payload: Payload) => void) => Off
      : Declared extends EventGroup<infer Events>
        ? (callback: (event: { channel: string; payload: PayloadOf<Events[keyof Events]> }) => void) => Off
        : Members<Declared>;

const TASK_EVENTS = ['onChunk', 'onReasoning', 'onDone', 'onRoundComplete', 'onUserMessage', 'onError'] as const;
type TaskCallbacks = {
  [Name in (typeof TASK_EVENTS)[number]]?: (payload: PayloadOf<Exposed['chat'][Name]>) => void;
};

interface OffAll {
  /** Silences every view that listens on these channels: a view cleans up with its own disposers instead. */
  offAll(): void;
}

/** The members that no declaration stands behind. */
interface Helpers {
  chat: OffAll & { subscribe(conversationId: string, callbacks: TaskCallbacks): Off };
  browser: OffAll;
  terminal: OffAll;
  /** The path of a dropped or chosen file, or "" when it has none. */
  files: { getPathForFile(file: File): string };
  app: { platform: string };
}

/** The interface's only road to the back end. */
export type Api = Members<Exposed> & Helpers;

declare global {
  interface Window {
    readonly api: Api;
  }
}

interface ApiHost {
  platform: string;
  send(channel: string, args: unknown[]): Promise<IpcResult>;
  getPathForFile(file: File): string;
}

type Callback = (payload?: unknown) => void;

/** The `api` object, and the function that hands it a pushed event. */
export function createApi(host: ApiHost): { api: Api; deliver(channel: string, payload: unknown): void } {
  // A channel's Set stays in the map once it is made; `offAll` empties it instead of replacing it,
  // so older disposers still act on the Set in use.
  const listeners = new Map<string, Set<Callback>>();

  function listen({ kind, channel }: PushedEvent, callback: Callback): Off {
    // A new function for each subscription: a callback registered twice is held twice, and each
    // disposer removes just its own entry.
    const adapter: Callback = (payload) => (kind === 'signal' ? callback() : callback(payload));
    const attached = listeners.get(channel) ?? new Set();
    listeners.set(channel, attached.add(adapter));
    return () => void attached.delete(adapter);
  }

  function deliver(channel: string, payload: unknown): void {
    const attached = listeners.get(channel) ?? new Set();
    // Goes through a copy, so a listener added during delivery waits for the next event. The `has`
    // test skips one that an earlier listener has just removed.
    for (const adapter of [...attached]) {
      try {
        if (attached.has(adapter)) adapter(payload);
      } catch (error) {
        // One broken view must not cost the others their event.
        console.error(`[bridge] a listener of ${channel} failed:`, error);
      }
    }
  }

  function listenToGroup({ events }: EventGroup, callback: Callback): Off {
    return offTogether(
      Object.values(events).map((event) => listen(event, (payload) => callback({ channel: event.channel, payload }))),
    );
  }

  // Callbacks missing at this moment get no listener. The others are looked up again at each
  // event, so replacing one on the same object takes effect.
  function subscribe(conversationId: string, callbacks: TaskCallbacks): Off {
    const isOwn = (payload: unknown) => (payload as { conversationId?: string })?.conversationId === conversationId;
    return offTogether(
      TASK_EVENTS.filter((name) => callbacks[name]).map((name) =>
        listen(exposed.chat[name], (payload) => isOwn(payload) && callbacks[name]?.(payload as never)),
      ),
    );
  }

  const offAllOf = (name: 'chat' | 'browser' | 'terminal') => () => {
    for (const { channel } of Object.values(exposed[name])) {
      // The prefix spares "async-event:received", which is declared under `chat` but is not a chat
      // channel.
      if (channel.startsWith(`${name}:`)) listeners.get(channel)?.clear();
    }
  };

  const helpers: Helpers = {
    chat: { subscribe, offAll: offAllOf('chat') },
    browser: { offAll: offAllOf('browser') },
    terminal: { offAll: offAllOf('terminal') },
    files: { getPathForFile: host.getPathForFile },
    app: { platform: host.platform },
  };

  function build(namespace: Namespace, additions: object = {}): object {
    const members = Object.entries(namespace).map(([name, member]) => {
      // A nested namespace takes along the helpers of the same name, which is how `subscribe` ends
      // up beside the declared members of `chat`.
      if (!isDeclaration(member)) return [name, build(member, Reflect.get(additions, name))];
      if (member.kind === 'request') return [name, (...args: never) => host.send(member.channel, member.pack(...args))];
      if (member.kind === 'group') return [name, (callback: Callback) => listenToGroup(member, callback)];
      return [name, (callback: Callback) => listen(member, callback)];
    });
    // On a clash of names the declared member wins.
    const added = Object.entries(additions).filter(([name]) => !(name in namespace));
    return Object.freeze(Object.fromEntries([...members, ...added]));
  }

  return { api: build(exposed, helpers) as Api, deliver };
}

function offTogether(disposers: Off[]): Off {
  return () => {
    for (const off of disposers) off();
  };
}
