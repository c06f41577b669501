// What the back end may ask of the desktop. `platform/desktop` does it with the user's browser,
// `tests/kit/fakes` in memory.

import type { Bounds, Fields, IpcResult, Off } from '#bridge';
import type { FileFilter, MessageOptions } from './dialogs/calls';

export type { FileFilter, MessageOptions };

export interface Desktop {
  app: App;
  windows: Windows;
  views: Views;
  requests: Requests;
  dialogs: Dialogs;
  secrets: Secrets;
  notifications: Notifications;
  clipboard: Clipboard;
  opener: Opener;
  displays: Displays;
  network: Network;
  tray: Tray;
  shortcuts: Shortcuts;
  updater: Updater;
}

export interface Preventable {
  preventDefault(): void;
}

export interface App {
  readonly name: string;
  readonly version: string;
  readonly runtimeVersion: string;
  /** False when the program runs from its sources. */
  readonly isPackaged: boolean;
  /** Secrets and displays are known when it resolves. Without `interactive` there is no browser and no server. */
  start(options: { interactive: boolean }): Promise<void>;
  /** False when another instance uses this user-data folder; that one gets `second-instance`. */
  singleInstance(): Promise<boolean>;
  /** `uploads` holds this run's copies of files dropped in the address mode, and exists from the first one on. */
  path(name: 'userData' | 'temp' | 'uploads' | 'resources' | 'app' | 'exe'): string;
  /** Emits `before-quit`, closes every window (one refused close ends the quit), then emits `will-quit`. */
  quit(): void;
  /** Ends the process at once, without quit events. */
  exit(code: number): never;
  on(event: 'activate' | 'window-all-closed' | 'before-quit', listener: () => void): Off;
  /** When this is prevented, the other launch waits for the end of this process, and takes its place. */
  on(event: 'second-instance', listener: (event: Preventable) => void): Off;
  /** Every listener runs, in order, even when an earlier one prevented the quit. */
  on(event: 'will-quit', listener: (event: Preventable) => void): Off;
}

export interface Windows {
  /** The handle exists at once; the window follows when something is loaded into it. */
  create(options: WindowOptions): AppWindow;
  /** Oldest first, hidden ones included. */
  all(): AppWindow[];
  /** The oldest open window with a bridge: never the splash or an artifact's window. */
  main(): AppWindow | null;
  /** False in the address mode, which has the main window alone: `create` throws for any other. */
  canOpen(): boolean;
  /** `page-started` of whichever window is the main one, now or later. */
  onPageStarted(listener: () => void): Off;
}

export interface WindowOptions {
  /** True for the main window alone. */
  bridge: boolean;
  width: number;
  height: number;
  /** Without x and y, the window opens in the middle of the primary display. */
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  show?: boolean;
}

export type WindowEvent =
  | 'ready-to-show'
  | 'closed'
  | 'move'
  | 'resize'
  | 'show'
  | 'hide'
  | 'minimize'
  | 'restore'
  | 'maximize'
  | 'unmaximize'
  /** A freshly loaded page has sent its first request: what waits for the user can be sent to it again. */
  | 'page-started';

export interface AppWindow {
  loadInterface(): void;
  /** Shows markup of our own in a window that has loaded nothing else. It has no bridge, and its scripts do not run. */
  loadHtml(html: string): void;
  /** Confined as in a `DocumentView`. The file is read at once, and may be replaced afterwards. */
  loadFile(path: string): void;
  reload(): void;
  toggleDevTools(): void;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  close(): void;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  /** Known for the main window only. */
  isFocused(): boolean;
  bounds(): Bounds;
  /** One order over all channels. Nothing happens without a bridge or once destroyed. */
  send(channel: string, payload?: unknown): void;
  /** The page asked for a new window, which is always refused. */
  onOpenRequest(listener: (url: string) => void): Off;
  /** The page tried to leave its origin, which is always cancelled. */
  onNavigate(listener: (url: string) => void): Off;
  /** While nobody listens, the user's close goes through without asking the back end. */
  on(event: 'close', listener: (event: Preventable) => void): Off;
  on(event: WindowEvent, listener: () => void): Off;
}

export interface Views {
  /** A sandboxed view laid over the main window: no bridge, no network, no new windows, no navigation. */
  document(): DocumentView;
  /** The same in a window of its own. In the address mode that is a pop-up, and this rejects when it is blocked. */
  documentWindow(path: string, options: { width: number; height: number; title: string }): Promise<void>;
  /** A page of the view browser, which starts with the first one. Throws the reason where no browser may run. */
  browser(): BrowserView;
}

export interface DocumentView {
  /** The file is read at once, and may be replaced afterwards. */
  show(path: string): void;
  /** In the main window's content coordinates. */
  setBounds(bounds: Bounds): void;
  /** Ends the document too: even out of sight, its scripts could take the keyboard from the interface. */
  hide(): void;
}

/** What each event tells its listener stands behind it. History and address are up to date by then. */
export type BrowserViewEvent =
  | 'loading'
  | 'stopped'
  /** A new document: its address, or for the browser's error page the one that could not be reached. */
  | 'navigated'
  /** The new address of the same document. */
  | 'navigated-in-page'
  /** The title, which may be empty. The browser's error page reports none. */
  | 'title'
  /** Why there is an error page, or a crashed one, in place of a document. */
  | 'failed'
  /** The address that the page wanted in a new window, which is always refused. */
  | 'open-request'
  /** The page has closed itself, or its browser has ended. With a reason: it could not even be opened. */
  | 'closed';

/** A web page, born hidden. Hidden views keep loading and working. Downloads and permissions are refused. */
export interface BrowserView {
  /** http, https and about:blank only. Settles when loading stops, and rejects with the browser's text. */
  load(url: string): Promise<void>;
  stop(): void;
  reload(): void;
  goBack(): void;
  goForward(): void;
  canGoBack(): boolean;
  canGoForward(): boolean;
  /** The address of the document that is in the page now, never that of one still to come. */
  url(): string;
  /** The script's value. When the time is up, a script that still runs is ended, and one that has not begun never will. */
  run(script: string, options: { userGesture: boolean; timeoutMs: number }): Promise<unknown>;
  /** Counts the matches, and leaves nothing selected. */
  find(text: string, options: { matchCase: boolean; timeoutMs: number }): Promise<number>;
  /** The visible viewport. */
  capturePng(options: { timeoutMs: number }): Promise<Uint8Array>;
  /** In the main window's content coordinates. The page takes this size. */
  setBounds(bounds: Bounds): void;
  /** One view is on screen at a time, and none after the main window has reloaded. */
  setVisible(visible: boolean): void;
  close(): void;
  readonly debugger: ProtocolDebugger;
  on(event: BrowserViewEvent, listener: (text: string) => void): Off;
}

/** A message of the DevTools protocol that answers no command. */
export type ProtocolListener = (method: string, params: Fields) => void;

/** The DevTools protocol for one page. Every attach begins a new protocol session, in which nothing is enabled. */
export interface ProtocolDebugger {
  /** Throws on a version that the browser lacks. Without one it takes the newest. */
  attach(version?: string): void;
  isAttached(): boolean;
  detach(): void;
  /** Refuses the domains that reach beyond the page. Rejects when the page crashes or the session ends meanwhile. */
  send(method: string, params?: object): Promise<unknown>;
  on(event: 'message', listener: ProtocolListener): Off;
  /** The session has ended without a call of `detach`. */
  on(event: 'detach', listener: () => void): Off;
}

export type RequestHandler = (...args: unknown[]) => Promise<IpcResult>;

export interface Requests {
  /** Throws when the channel has a handler already. */
  handle(channel: string, handler: RequestHandler): void;
}

/** Dialogs are drawn over the main window. Without one they count as cancelled. */
export interface Dialogs {
  openFiles(options: { filters?: FileFilter[] }): Promise<string[]>;
  openFolder(options: { title?: string; create?: boolean }): Promise<string | null>;
  saveFile(options: { name: string; filters: FileFilter[] }): Promise<string | null>;
  message(options: MessageOptions): Promise<number>;
}

export interface Secrets {
  available(): boolean;
  /** Asks the system's store again, for a keyring that was locked at start. */
  refresh(): Promise<boolean>;
  encrypt(text: string): Buffer;
  /** Throws when the data was not encrypted with this user's key. */
  decrypt(data: Buffer): string;
}

export interface Notifications {
  supported(): boolean;
  show(options: { title: string; body: string; click: () => void }): void;
}

interface Clipboard {
  writeText(text: string): Promise<void>;
}

/** Both reject with the system's reason. */
export interface Opener {
  /** http and https only. */
  url(url: string): Promise<void>;
  /** The caller confines the path. */
  path(path: string): Promise<void>;
}

/** Work areas, in the system's order. */
interface Displays {
  all(): Bounds[];
  primary(): Bounds;
}

export interface Network {
  /** Sets these headers on every served document whose address contains `urlPart`. */
  addHeaders(urlPart: string, headers: Record<string, string>): void;
}

/** `hint` names a key combination beside the label, and binds nothing. */
export type TrayEntry = { label: string; hint?: string; click(): void } | 'separator';

/** The icon in the system's tray. Clicks on it open its menu, and are not reported. */
export interface Tray {
  /** Rejects with the reason where no icon can be shown. `icon` is the path of a PNG file. */
  create(options: { icon: string; tooltip: string; menu: TrayEntry[] }): Promise<void>;
  exists(): boolean;
  /** Labels and actions can change, the order of entries and separators cannot. Does nothing without an icon. */
  setMenu(menu: TrayEntry[]): void;
  destroy(): void;
}

/** Key combinations that work whichever program has the focus. */
export interface Shortcuts {
  /** False when the system refuses the combination, or has no way to bind one. */
  register(accelerator: Accelerator, onPress: () => void): Promise<boolean>;
  unregisterAll(): void;
}

/** A capital letter with Shift and the Command key of macOS, which is the Control key elsewhere. */
export type Accelerator = `CommandOrControl+Shift+${string}`;

export interface Release {
  version?: string;
  releaseDate?: string;
  releaseNotes?: unknown;
}

/** For packaged builds. */
export interface Updater {
  configure(options: { autoDownload: boolean; installOnQuit: boolean }): void;
  /** With `notify`, the service itself tells the user when an update is ready. */
  check(options: { notify: boolean }): Promise<void>;
  quitAndInstall(): Promise<void>;
  on(event: 'available' | 'downloaded', listener: (release: Release) => void): Off;
  on(event: 'error', listener: (error: unknown) => void): Off;
}
