import type { Bounds, Fields } from '#bridge';
import type { BrowserView, BrowserViewEvent, ProtocolListener } from '#platform';
import { createEmitter } from '../../../platform/emitter';

export type FakeBrowserView = ReturnType<typeof createFakeBrowserView>;

/** A page whose loads go on until the test ends them. It runs no scripts: `#tests/view-browser` has real pages. */
export function createFakeBrowserView() {
  const { on, emit } = createEmitter<BrowserViewEvent>();
  let url = 'about:blank';
  let settleLoad: ((failure?: string) => void) | undefined;
  const nothing = () => {};
  const refuse = () => Promise.reject(new Error('The fake page runs nothing'));

  const view = {
    /** What the latest `load` asked for. */
    requested: '',
    visible: false,
    closed: false,
    bounds: undefined as Bounds | undefined,
    emit,
    /** A new document arrives, and goes on loading. */
    commit(title = '', address?: string) {
      url = address ?? view.requested;
      emit('navigated', url);
      emit('title', title);
    },
    /** Loading stops, with whatever document there is. */
    endLoad(failure?: string) {
      emit('stopped');
      settleLoad?.(failure);
    },
    load: (address: string) =>
      new Promise<void>((resolve, reject) => {
        view.requested = address;
        settleLoad = (failure) => (failure ? reject(new Error(failure)) : resolve());
        emit('loading');
      }),
    stop: (): void => view.endLoad('net::ERR_ABORTED'),
    reload: nothing,
    goBack: nothing,
    goForward: nothing,
    canGoBack: () => false,
    canGoForward: () => false,
    url: () => url,
    run: refuse,
    find: refuse,
    capturePng: refuse,
    setBounds(bounds: Bounds) {
      view.bounds = bounds;
    },
    setVisible(visible: boolean) {
      view.visible = visible;
    },
    close() {
      view.closed = true;
      settleLoad?.('The page is gone');
    },
    debugger: createFakeDebugger(),
    on,
  };
  return view satisfies BrowserView;
}

export function createFakeDebugger() {
  const events = createEmitter<'message' | 'detach'>();
  let attached = false;
  const fake = {
    /** The versions that `attach` refuses; "latest" stands for none. */
    lacking: [] as string[],
    sent: [] as [method: string, params?: object][],
    /** Replace it to script the page's answers. */
    answer: (_method: string, _params?: object): unknown => ({}),
    emitMessage: (method: string, params: Fields = {}) => events.emit('message', method, params),
    /** The session ends from outside. */
    lose() {
      attached = false;
      events.emit('detach');
    },
    attach(version = 'latest') {
      if (fake.lacking.includes(version)) throw new Error(`no version ${version}`);
      attached = true;
    },
    isAttached: () => attached,
    detach() {
      attached = false;
    },
    async send(method: string, params?: object): Promise<unknown> {
      fake.sent.push([method, params]);
      return fake.answer(method, params);
    },
    on: (event: 'message' | 'detach', listener: ProtocolListener) => events.on(event, listener),
  };
  return fake;
}
