/*
 * Holds the program's life from the instance lock to the exit. A quit passes the listeners, the
 * windows and the listeners again, and one refusal keeps the program running.
 */
import { version } from '../../package.json';
import type { App, AppWindow } from '../contract';
import { createEmitter } from '../emitter';
import { resolvePaths } from './paths';
import { takeInstanceLock } from './single-instance';

const NAME = 'Oskavel';

interface Lifecycle {
  start: App['start'];
  openWindows(): AppWindow[];
  /** The last thing that happens before the process ends. */
  stop(): Promise<void>;
}

export function createApp({ start, openWindows, stop }: Lifecycle): App & { allWindowsClosed(): void } {
  const paths = resolvePaths(NAME);
  const events = createEmitter<'second-instance' | 'activate' | 'window-all-closed' | 'before-quit' | 'will-quit'>();
  let quitting = false;

  function mayEnd(): boolean {
    events.emit('before-quit');
    // With three windows, a refusal by the second leaves the first closed and the third untouched.
    for (const window of openWindows()) {
      window.close();
      if (!window.isDestroyed()) return false;
    }
    return !events.emitPreventable('will-quit');
  }

  // During a quit the answer is false, as when a listener prevents the event.
  const onSecondLaunch = () => !quitting && !events.emitPreventable('second-instance');

  return {
    name: NAME,
    version,
    runtimeVersion: process.version,
    // No packaged build exists yet.
    isPackaged: false,
    start,
    singleInstance: () => takeInstanceLock(paths.userData, onSecondLaunch),
    path: (name) => paths[name],
    quit() {
      if (quitting) return;
      // Set before the windows close, so the last one emits no `window-all-closed`.
      quitting = true;
      let ending = false;
      try {
        ending = mayEnd();
      } finally {
        // A listener that throws also resets this, so quitting can be tried again.
        quitting = ending;
      }
      if (ending) void stop().finally(() => process.exit(0));
    },
    exit: (code) => process.exit(code),
    on: events.on,
    allWindowsClosed() {
      if (!quitting) events.emit('window-all-closed');
    },
  };
}
