/*
 * Stands in for a platform window by keeping what a real one would show in a plain `state` object.
 * The `AppWindow` methods go through `change`, which updates that state and then tells listeners,
 * while the queries read it back. Messages to the page end up in the `pushed` array that the
 * caller hands in. Tests use `emit` to raise what would come from outside, such as "navigate" or
 * "open-request".
 */
import type { AppWindow, WindowEvent, WindowOptions } from '#platform';
import { createEmitter } from '../../../platform/emitter';

export interface Pushed {
  channel: string;
  payload: unknown;
}

export type FakeWindow = ReturnType<typeof createFakeWindow>;

export function createFakeWindow(options: WindowOptions, pushed: Pushed[]) {
  const events = createEmitter<WindowEvent | 'close' | 'open-request' | 'navigate'>();
  const state = {
    /** "interface", the path of the file shown, or the document itself. */
    loaded: undefined as string | undefined,
    loads: 0,
    devTools: false,
    destroyed: false,
    visible: options.show ?? true,
    minimized: false,
    maximized: false,
    fullScreen: false,
    focused: false,
    bounds: { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height },
  };
  // The state changes before the event goes out, so a listener that asks the window already gets
  // the new values.
  const change = (next: Partial<typeof state>, event?: WindowEvent) => {
    Object.assign(state, next);
    if (event) events.emit(event);
  };
  const window: AppWindow = {
    loadInterface: () => change({ loaded: 'interface', loads: state.loads + 1 }),
    loadHtml: (html) => change({ loaded: html, loads: state.loads + 1 }),
    loadFile: (path) => change({ loaded: path, loads: state.loads + 1 }),
    reload: () => change({ loads: state.loads + 1 }),
    toggleDevTools: () => change({ devTools: !state.devTools }),
    show: () => change({ visible: true }, 'show'),
    hide: () => change({ visible: false, focused: false }, 'hide'),
    focus: () => change({ focused: true }),
    minimize: () => change({ minimized: true, focused: false }, 'minimize'),
    restore: () => change({ minimized: false }, 'restore'),
    maximize: () => change({ maximized: true }, 'maximize'),
    unmaximize: () => change({ maximized: false }, 'unmaximize'),
    close() {
      // A listener can prevent "close", and the window then stays as it is. Closing a destroyed
      // window does nothing, so "closed" comes once.
      if (!state.destroyed && !events.emitPreventable('close')) change({ destroyed: true }, 'closed');
    },
    isDestroyed: () => state.destroyed,
    isVisible: () => state.visible,
    isMinimized: () => state.minimized,
    isMaximized: () => state.maximized,
    isFullScreen: () => state.fullScreen,
    isFocused: () => state.focused,
    bounds: () => state.bounds,
    send(channel, payload) {
      // Without a bridge, or once destroyed, the message is dropped. The clone keeps the payload
      // as it was when sent, and throws for what cannot be cloned, such as a function.
      if (options.bridge && !state.destroyed) pushed.push({ channel, payload: structuredClone(payload) });
    },
    onOpenRequest: (listener) => events.on('open-request', listener),
    onNavigate: (listener) => events.on('navigate', listener),
    on: events.on,
  };
  return { ...window, options, state, emit: events.emit };
}
