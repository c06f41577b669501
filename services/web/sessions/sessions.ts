// The one owner of DevTools protocol sessions: at most one for each tab, shared by all who use it. A session follows
// the signal of the latest attach that brought one, and ends for everybody when that fires.

import type { CdpSessionSnapshot, Off } from '#bridge';
import { type ProtocolDebugger, type ProtocolListener, perRun } from '#platform';
import { errorMessage, untilAborted } from '#services/base';
import { assertDeveloperMode } from './site-policy';

/** Tried in this order. No version means the browser's newest. */
const DEFAULT_CDP_PROTOCOL_VERSIONS = ['1.3', undefined];

interface CdpTarget {
  /** The tab's id. */
  id: string;
  /**
   * Compared by identity to tell whether a tab and a session belong together.
   */
  debugger: ProtocolDebugger;
}

interface CdpSession {
  targetId: string;
  debugger: ProtocolDebugger;
  protocolVersion: string;
  subscribers: Set<ProtocolListener>;
  /**
   * Undo the message and detach listeners that were put on the debugger when the session opened.
   */
  debuggerListeners: Off[];
  /**
   * Set only once an attach has brought a signal.
   */
  unbindAbort?: Off;
}

const sessions = perRun(() => new Map<string, CdpSession>());
const endListeners = perRun(() => new Set<(targetId: string) => void>());

export const browserCdpSessions = {
  attach,
  subscribe,
  sendCommand,
  detach,
  detachAll(): void {
    // The ids are copied first, so a session that an end listener opens meanwhile is not closed as
    // well.
    for (const targetId of [...sessions().keys()]) detach(targetId);
  },
  get(targetId: string): CdpSessionSnapshot | null {
    const session = sessions().get(targetId);
    return session ? snapshot(session) : null;
  },
  /** Tells of every session that has ended, whatever ended it. */
  onSessionEnd(listener: (targetId: string) => void): Off {
    // Adding returns the set itself, so the undo function removes from the same set. A listener
    // added twice is held once, and either undo removes it.
    const listeners = endListeners().add(listener);
    return () => void listeners.delete(listener);
  },
};

/**
 * Joins the tab's session or opens one. Only the mode is checked here; the site's permission is
 * judged by the adapter before it calls this.
 */
function attach(target: CdpTarget, { signal }: { signal?: AbortSignal } = {}): CdpSessionSnapshot {
  assertDeveloperMode();
  // A signal that has already fired will not fire again, so a session bound to it would never be
  // ended by it.
  if (signal?.aborted) throw sessionAbortError();
  const existing = sessions().get(target.id);
  if (existing && existing.debugger !== target.debugger) {
    throw new Error(`CDP target ${target.id} already has a different owner`);
  }
  const session = existing ?? openSession(target);
  // Without a signal, the binding from an earlier attach stays in force.
  if (signal) bindAbort(session, signal);
  return { ...snapshot(session), reattached: existing !== undefined };
}

function openSession(target: CdpTarget): CdpSession {
  // The map is keyed by tab id, so finding a debugger held under another id takes a search through
  // the sessions.
  const holder = [...sessions().values()].find((session) => session.debugger === target.debugger);
  if (holder) throw new Error(`CDP debugger is already owned by target ${holder.targetId}`);
  if (target.debugger.isAttached()) {
    throw new Error(`CDP target ${target.id} is already attached outside Oskavel's session service`);
  }
  const subscribers = new Set<ProtocolListener>();
  // The debugger attaches while this object is being built, before its listeners are added. If no
  // version works, the throw leaves neither a listener nor a map entry behind.
  const session: CdpSession = {
    targetId: target.id,
    debugger: target.debugger,
    protocolVersion: attachDebugger(target),
    subscribers,
    debuggerListeners: [
      target.debugger.on('message', (method, params) => {
        // Detaching empties this set, so if a subscriber ends the session, those after it no
        // longer get the message.
        for (const subscriber of subscribers) subscriber(method, params);
      }),
      target.debugger.on('detach', () => detach(target.id)),
    ],
  };
  sessions().set(target.id, session);
  return session;
}

/** Answers the version that worked. */
function attachDebugger(target: CdpTarget): string {
  let detail = '';
  for (const version of DEFAULT_CDP_PROTOCOL_VERSIONS) {
    try {
      target.debugger.attach(version);
      return version ?? 'latest';
    } catch (error) {
      // Only the last failure is kept for the final error.
      detail = errorMessage(error);
    }
  }
  throw new Error(`Unable to attach CDP target ${target.id}: ${detail || 'unknown error'}`);
}

/**
 * Unbinds the earlier signal first, so at most one can end the session. After attaches with
 * signals A and then B, only B counts.
 */
function bindAbort(session: CdpSession, signal: AbortSignal): void {
  session.unbindAbort?.();
  const onAbort = () => detach(session.targetId);
  signal.addEventListener('abort', onAbort);
  session.unbindAbort = () => signal.removeEventListener('abort', onAbort);
}

/**
 * Needs an open session. The subscription ends with it, since a later session for the same tab
 * starts with an empty set.
 */
function subscribe(targetId: string, listener: ProtocolListener): Off {
  const subscribers = requireSession(targetId).subscribers.add(listener);
  return () => void subscribers.delete(listener);
}

/** `Result` is what the caller knows the method to answer. An aborted command is not withdrawn: its outcome is dropped. */
async function sendCommand<Result = unknown>(
  targetId: string,
  method: string,
  params?: object,
  { signal }: { signal?: AbortSignal } = {},
): Promise<Result> {
  const session = requireSession(targetId);
  try {
    // Stands inside the try so that an early abort is turned into the same error as a late one.
    signal?.throwIfAborted();
    const command = session.debugger.send(method, params) as Promise<Result>;
    return await (signal ? untilAborted(command, signal) : command);
  } catch (error) {
    // Once the signal has fired, the abort error replaces whatever was thrown, so callers have one
    // error to recognise.
    throw signal?.aborted ? sessionAbortError() : error;
  }
}

/** Answers whether there was a session. */
function detach(targetId: string): boolean {
  const session = sessions().get(targetId);
  if (!session) return false;
  // The entry goes first, so a nested call for the same tab finds nothing and the end is told
  // once. The debugger's listeners come off before it is detached, and end listeners run last,
  // when the session can no longer be looked up.
  sessions().delete(targetId);
  session.unbindAbort?.();
  for (const off of session.debuggerListeners) off();
  session.subscribers.clear();
  session.debugger.detach();
  for (const listener of [...endListeners()]) listener(targetId);
  return true;
}

function requireSession(targetId: string): CdpSession {
  const session = sessions().get(targetId);
  if (!session) throw new Error(`No CDP session for target ${targetId}`);
  return session;
}

/**
 * Always says it was not reattached; attach puts its own answer over that.
 */
function snapshot({ targetId, protocolVersion, debugger: handle }: CdpSession): CdpSessionSnapshot {
  return { targetId, protocolVersion, attached: handle.isAttached(), reattached: false };
}

function sessionAbortError(): Error {
  return Object.assign(new Error('Browser CDP session cancelled'), { name: 'AbortError' });
}
