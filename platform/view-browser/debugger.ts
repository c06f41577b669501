import type { Off } from '#bridge';
import { ignoreFailure, PAGE_CRASHED, type Pipe } from '../chromium/pipe';
import type { ProtocolDebugger } from '../contract';
import { createEmitter } from '../emitter';

const PROTOCOL_VERSION = '1.3';
const BEYOND_THE_PAGE = /^(Browser|Target|Storage|SystemInfo)\./;

/**
 * A protocol session beside the view's own. Attaching is synchronous, as commands wait for the session to open.
 * Detaching really ends it: a session that is merely ignored goes on sending, and replays the console only once.
 */
export function createDebugger(
  pipe: Pipe,
  target: Promise<string>,
  hasCrashed: () => boolean,
): ProtocolDebugger & { lose(): void } {
  const events = createEmitter<'message' | 'detach'>();
  let attached: Promise<string> | undefined;

  function attach(version = PROTOCOL_VERSION): void {
    if (version !== PROTOCOL_VERSION) throw new Error(`The browser has no protocol version ${version}`);
    if (attached) throw new Error('The debugger is attached already');
    const opening = target.then(async (targetId) => {
      const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true });
      pipe.onAny(sessionId, (method, params) => attached === opening && events.emit('message', method, params));
      return sessionId;
    });
    ignoreFailure(opening);
    attached = opening;
  }

  function detach(): void {
    if (attached) ignoreFailure(attached.then((sessionId) => pipe.send('Target.detachFromTarget', { sessionId })));
    attached = undefined;
  }

  async function send(method: string, params?: object): Promise<unknown> {
    if (!attached) throw new Error('The debugger is not attached');
    if (BEYOND_THE_PAGE.test(method)) throw new Error(`${method} is not allowed for a tab`);
    const sendAny = pipe.session(await attached).send as ProtocolDebugger['send'];
    if (hasCrashed()) throw new Error(PAGE_CRASHED);
    return sendAny(method, params);
  }

  return {
    attach,
    detach,
    send,
    isAttached: () => attached !== undefined,
    on: (event: 'message' | 'detach', listener: (...args: never[]) => void): Off => events.on(event, listener),
    /** The page is gone, and the session with it. */
    lose() {
      if (!attached) return;
      attached = undefined;
      events.emit('detach');
    },
  };
}
