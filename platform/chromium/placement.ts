// A window's place and state. The browser reports no changes, so they are polled; our own commands change the
// known state at once, and wait until the window manager has followed so that the next poll does not undo them.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Bounds } from '#bridge';
import type { WindowEvent, WindowOptions } from '../contract';
import { ignoreFailure, type Session } from './pipe';
import type { Target } from './targets';

const POLL_MS = 250;
const FOLLOW_POLL_MS = 20;
const FOLLOW_TIMEOUT_MS = 2000;

type BrowserState = Protocol.Browser.WindowState;
type State = Record<'hidden' | 'minimized' | 'maximized' | 'fullScreen', boolean>;

export function trackPlacement(
  browser: Session,
  opening: Promise<Target>,
  options: WindowOptions & Bounds,
  emit: (event: WindowEvent) => void,
) {
  const { x, y, width, height, minWidth = 0, minHeight = 0 } = options;
  const state: State = { hidden: options.show === false, minimized: false, maximized: false, fullScreen: false };
  let bounds: Bounds = { x, y, width, height };
  let queue: Promise<unknown> = opening;
  let queued = 0;
  let stopped = false;

  const read = async () => (await browser.send('Browser.getWindowBounds', { windowId: await windowId() })).bounds;
  const write = async (next: Protocol.Browser.Bounds) =>
    browser.send('Browser.setWindowBounds', { windowId: await windowId(), bounds: next });
  const windowId = async () => (await opening).windowId;

  function enqueue(command: () => Promise<unknown>): void {
    queued++;
    queue = queue
      .then(command)
      .catch(() => {})
      .finally(() => queued--);
  }

  function update(next: Partial<State>): void {
    const before = { ...state };
    Object.assign(state, next);
    if (state.hidden !== before.hidden) emit(state.hidden ? 'hide' : 'show');
    if (state.minimized !== before.minimized) emit(state.minimized ? 'minimize' : 'restore');
    if (state.maximized !== before.maximized) emit(state.maximized ? 'maximize' : 'unmaximize');
  }

  /** The browser knows no hidden windows: ours are minimized. */
  function wanted(): BrowserState {
    if (state.hidden || state.minimized) return 'minimized';
    if (state.fullScreen) return 'fullscreen';
    return state.maximized ? 'maximized' : 'normal';
  }

  async function apply(): Promise<void> {
    const goal = wanted();
    let actual = (await read()).windowState;
    // Some states can only be left by way of "normal", which may itself lead back to an earlier state.
    const mustLeave = actual === 'fullscreen' || actual === 'minimized';
    if (actual !== goal && mustLeave) actual = await request('normal', actual);
    if (actual !== goal) await request(goal, actual);
  }

  async function request(windowState: BrowserState, from?: BrowserState): Promise<BrowserState | undefined> {
    await write({ windowState });
    for (const deadline = Date.now() + FOLLOW_TIMEOUT_MS; ; await sleep(FOLLOW_POLL_MS)) {
      const actual = (await read()).windowState;
      if (actual !== from || Date.now() > deadline) return actual;
    }
  }

  async function poll(): Promise<void> {
    const asked = queue;
    const { windowState, left = 0, top = 0, width = 0, height = 0 } = await read();
    if (stopped || queue !== asked) return;
    if (windowState === 'minimized') return update({ minimized: state.minimized || !state.hidden });

    const fullScreen = windowState === 'fullscreen';
    const maximized = fullScreen ? state.maximized : windowState === 'maximized';
    update({ hidden: false, minimized: false, maximized, fullScreen });
    const before = bounds;
    bounds = { x: left, y: top, width, height };
    if (left !== before.x || top !== before.y) emit('move');
    if (width === before.width && height === before.height) return;
    emit('resize');
    if (windowState === 'normal' && (width < minWidth || height < minHeight)) {
      enqueue(() => write({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) }));
    }
  }

  enqueue(async () => {
    // The browser opens a window in the state in which the last one was closed.
    const { windowState } = await read();
    if (windowState !== 'normal') await request('normal', windowState);
    await write({ left: x, top: y, width, height });
    await apply();
  });
  const timer = setInterval(() => queued === 0 && ignoreFailure(poll()), POLL_MS);

  return {
    state,
    bounds: () => bounds,
    change(next: Partial<State>): void {
      if (stopped) return;
      enqueue(apply);
      update(next);
    },
    /** Runs `command` once the window has followed every change so far. */
    enqueue,
    stop(): void {
      stopped = true;
      clearInterval(timer);
    },
  };
}
