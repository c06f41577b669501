import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Bounds } from '#bridge';
import type {
  BrowserView,
  Desktop,
  DocumentView,
  Notifications,
  Tray,
  TrayEntry,
  WindowOptions,
  Windows,
} from '#platform';
import { createEmitter } from '../../../platform/emitter';
import { createRequestTable } from '../../../platform/requests';
import { createFakeBrowserView, type FakeBrowserView } from './browser-view';
import { createFakeWindow, type FakeWindow, type Pushed } from './window';

export const REPOSITORY = resolve(import.meta.dirname, '../../..');

/** Every group of the desktop layer in memory. Beside the contract, each shows what it was asked to do. */
export function createFakeDesktop(userData: string) {
  const pushed: Pushed[] = [];
  // The windows come first because quitting the app has to ask which are still open.
  const windows = fakeWindows(pushed);
  const app = fakeApp(userData, windows.all);
  const groups = {
    app,
    windows,
    views: fakeViews(windows),
    requests: createRequestTable(),
    dialogs: fakeDialogs(),
    secrets: fakeSecrets(),
    notifications: fakeNotifications(),
    clipboard: fakeClipboard(),
    opener: fakeOpener(),
    displays: fakeDisplays(),
    network: fakeNetwork(),
    tray: fakeTray(),
    shortcuts: fakeShortcuts(),
    updater: fakeUpdater(app.quit),
  };
  return { ...(groups satisfies Desktop), pushed };
}

function fakeApp(userData: string, openWindows: () => FakeWindow[]) {
  const events = createEmitter<'second-instance' | 'activate' | 'window-all-closed' | 'before-quit' | 'will-quit'>();
  const paths = {
    userData,
    temp: tmpdir(),
    uploads: join(userData, 'uploads'),
    resources: join(REPOSITORY, 'resources'),
    app: REPOSITORY,
    exe: process.execPath,
  };
  const app = {
    name: 'Oskavel',
    version: '0.0.0',
    runtimeVersion: process.version,
    isPackaged: false,
    paths,
    hasQuit: false,
    start: async () => {},
    singleInstance: async () => true,
    path: (name: keyof typeof paths) => paths[name],
    // Takes no `this`, so the updater can be handed the bare function.
    quit() {
      events.emit('before-quit');
      for (const window of openWindows()) window.close();
      // A window that is still open after its close stops the quit here, and `will-quit` is never
      // emitted. A listener that prevents `will-quit` leaves `hasQuit` false.
      if (openWindows().length === 0) app.hasQuit = !events.emitPreventable('will-quit');
    },
    exit(code: number): never {
      // Throwing keeps the caller from running on as if the process still lived, and shows the
      // code: `exit(1)` throws "exit 1".
      throw new Error(`exit ${code}`);
    },
    on: events.on,
    emit: events.emit,
  };
  return app;
}

function fakeWindows(pushed: Pushed[]) {
  const created: FakeWindow[] = [];
  const events = createEmitter<'page-started'>();
  // Destroyed windows stay in `created` and are filtered out at each call. The result is a new
  // array, so closing windows while looping over it skips none.
  const all = () => created.filter((window) => !window.isDestroyed());
  return {
    create(options: WindowOptions) {
      const window = createFakeWindow(options, pushed);
      window.on('page-started', () => events.emit('page-started'));
      created.push(window);
      return window;
    },
    all,
    // The oldest open window with a bridge, so a second one takes over once the first is
    // destroyed.
    main: () => all().find((window) => window.options.bridge) ?? null,
    canOpen: () => true,
    onPageStarted: (listener: () => void) => events.on('page-started', listener),
  };
}

function fakeViews(windows: Windows) {
  const documents: { path?: string; bounds?: Bounds; visible?: boolean }[] = [];
  const browsers: FakeBrowserView[] = [];
  return {
    documents,
    browsers,
    browser(): BrowserView {
      const view = createFakeBrowserView();
      browsers.push(view);
      return view;
    },
    // `bridge: false` comes after the spread and keeps this window from being taken for the main
    // one.
    documentWindow: async (path: string, options: Omit<WindowOptions, 'bridge'>) =>
      windows.create({ ...options, bridge: false }).loadFile(path),
    document(): DocumentView {
      const state = {};
      documents.push(state);
      return {
        // Each call merges into the object already in `documents`, so a test sees the current
        // state, and `hide` keeps the path and the bounds.
        show: (path) => void Object.assign(state, { path, visible: true }),
        setBounds: (bounds) => void Object.assign(state, { bounds }),
        hide: () => void Object.assign(state, { visible: false }),
      };
    },
  };
}

/** Gives the queued `answers` in order, and cancels when there is none. */
function fakeDialogs() {
  const asked: object[] = [];
  const answers: unknown[] = [];
  const ask = async <Answer>(options: object, cancelled: Answer) => {
    asked.push(options);
    // A queued null counts as no answer as well: for `openFiles` it gives an empty list.
    return (answers.shift() ?? cancelled) as Answer;
  };
  return {
    asked,
    answers,
    openFiles: (options: object) => ask<string[]>(options, []),
    openFolder: (options: object) => ask<string | null>(options, null),
    saveFile: (options: object) => ask<string | null>(options, null),
    // Cancelling a message box means answering with its own cancel button.
    message: (options: { cancelId: number }) => ask(options, options.cancelId),
  };
}

/** Hides the text from a search of the file, and refuses foreign data, which is all a test needs. */
function fakeSecrets() {
  const SEAL = 'sealed:';
  // Flipping all bits twice restores them, so one function serves both ways: "s" is 0x73, becomes
  // 0x8c, and turns back into 0x73.
  const flip = (data: Buffer) => Buffer.from(data.map((byte) => byte ^ 0xff));
  const secrets = {
    unlocked: true,
    available: () => secrets.unlocked,
    refresh: async () => secrets.unlocked,
    encrypt(text: string) {
      if (!secrets.unlocked) throw new Error('secret storage is unavailable');
      return flip(Buffer.from(SEAL + text));
    },
    decrypt(data: Buffer) {
      const text = flip(data).toString();
      // Data that `encrypt` did not make lacks the seal after flipping, and fails with the same
      // error as locked storage.
      if (!secrets.unlocked || !text.startsWith(SEAL)) throw new Error('cannot decrypt');
      return text.slice(SEAL.length);
    },
  };
  return secrets;
}

function fakeNotifications() {
  type Shown = Parameters<Notifications['show']>[0];
  const shown: Shown[] = [];
  return { shown, supported: () => true, show: (options: Shown) => void shown.push(options) };
}

function fakeClipboard() {
  const written: string[] = [];
  return { written, writeText: async (text: string) => void written.push(text) };
}

function fakeOpener() {
  const opened: string[] = [];
  const open = async (target: string) => {
    // Read at each call, so a test can set and clear it midway. A refused target is not recorded
    // in `opened`.
    if (opener.failure) throw new Error(opener.failure);
    opened.push(target);
  };
  const opener = { opened, failure: '', url: open, path: open };
  return opener;
}

function fakeDisplays() {
  // The tuple type promises at least one display, which `primary` relies on. To change the
  // displays, a test edits this array in place.
  const workAreas: [Bounds, ...Bounds[]] = [{ x: 0, y: 0, width: 1920, height: 1040 }];
  return { workAreas, all: () => workAreas, primary: () => workAreas[0] };
}

function fakeNetwork() {
  const rules = new Map<string, Record<string, string>>();
  // A second call for the same `urlPart` replaces its headers instead of adding to them.
  return { rules, addHeaders: (urlPart: string, headers: Record<string, string>) => void rules.set(urlPart, headers) };
}

function fakeTray() {
  let menu: TrayEntry[] | undefined;
  const tray = {
    failure: '',
    async create(options: Parameters<Tray['create']>[0]) {
      // Thrown before the menu is stored, so `exists` stays false after a failed creation.
      if (tray.failure) throw new Error(tray.failure);
      menu = options.menu;
    },
    exists: () => menu !== undefined,
    setMenu(next: TrayEntry[]) {
      // Assigns only if there is a tray, so setting a menu cannot bring one into being. An empty
      // list is truthy and can still be replaced.
      menu &&= next;
    },
    destroy() {
      menu = undefined;
    },
    labels: () => menu?.map((entry) => (entry === 'separator' ? '-' : entry.label)),
    choose(label: string) {
      // Separators are plain strings without a label or a click, so they go first. Without a tray
      // nothing is found, and the error below is thrown.
      const entry = menu?.filter((entry) => entry !== 'separator').find((entry) => entry.label === label);
      if (!entry) throw new Error(`The tray has no entry "${label}"`);
      entry.click();
    },
  };
  return tray;
}

/** What is in `taken` belongs to another program. */
function fakeShortcuts() {
  const taken = new Set<string>();
  const registered = new Map<string, () => void>();
  return {
    taken,
    async register(accelerator: string, onPress: () => void) {
      // A taken accelerator is not entered, so registering it answers false. Registering a free
      // one again replaces its handler.
      if (!taken.has(accelerator)) registered.set(accelerator, onPress);
      return registered.has(accelerator);
    },
    unregisterAll: () => registered.clear(),
    press: (accelerator: string) => registered.get(accelerator)?.(),
  };
}

function fakeUpdater(quit: () => void) {
  const { on, emit } = createEmitter<'available' | 'downloaded' | 'error'>();
  const asked: unknown[] = [];
  const ask = async (what: unknown) => {
    // In an async function this rejects the promise, and the request is not recorded.
    if (updater.failure) throw new Error(updater.failure);
    asked.push(what);
  };
  const configure = (options: object) => void asked.push(options);
  const updater = {
    asked,
    failure: '',
    configure,
    check: ask,
    // `asked` gets "install" before the app quits. With `failure` set, the promise rejects and
    // `quit` is never called.
    quitAndInstall: () => ask('install').then(quit),
    on,
    emit,
  };
  return updater;
}
