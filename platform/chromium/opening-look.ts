// The browser puts an app window on the screen before its page is there: in the light colour of the system's theme,
// then white for a frame, and with a title made of its address. No flag changes that. On X11 we use the moment between
// the window's creation and its appearance to set its title and to lay a dark window of our own inside it.

import { setTimeout as sleep } from 'node:timers/promises';
import { FIRST_WINDOW } from '../first-window';
import { connectToX, isX11Session, type XConnection } from '../x11';
import { plainPage } from './load';
import type { Session } from './pipe';

const SUBSTRUCTURE_NOTIFY = 1 << 19;
const PROPERTY_CHANGE = 1 << 22;
const ANY_TYPE = 0;
const REPLACE = 0;
const LIKE_PARENT = 0;
const ABOVE = 0;
/** Larger than any window, which clips it. */
const COVER_SIZE = 16_000;
/** A page that never paints must not stay covered. */
const COVER_LIMIT_MS = 15_000;
const RETRY_MS = 50;

/** How the browser's title for one of our empty windows begins. */
const MADE_UP_TITLE = plainPage('').replace('data:', '_');
/** The title of a page of ours that has not come to its own yet. */
const ADDRESS_TITLE = /^(_|data:)text\/html,|^\S+\.localhost:\d+/;

/** Keeps the window that `open` brings up dark and titled until its page has painted. */
export async function withOpeningLook<Opened extends { session: Session }>(open: () => Promise<Opened>) {
  const x = isX11Session() ? await connectToX().catch(() => undefined) : undefined;
  if (!x) return open();
  await watchNewWindows(x);
  const opening = open();
  // The cover ends with the connection.
  opening.then(({ session }) => whenPainted(session)).then(x.close, x.close);
  return opening;
}

/** A window that is minimized paints only once it is shown. A navigation cuts the wait short, and we ask again. */
async function whenPainted(session: Session): Promise<void> {
  // Not every page reports a first paint, and its first frame is ready well before the screen shows it.
  const expression = `new Promise((done) => {
    new PerformanceObserver(() => done()).observe({ type: 'paint', buffered: true });
    requestAnimationFrame(() => setTimeout(done, 1500));
  })`;
  const timeUp = sleep(COVER_LIMIT_MS, true, { ref: false });
  const ask = () => session.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => false);
  while (!(await Promise.race([timeUp, ask()]))) await sleep(RETRY_MS);
}

async function watchNewWindows({ root, request, onEvent, newId }: XConnection): Promise<void> {
  const atom = (name: string) => request<number>('InternAtom', false, name);
  const [name, oldName, utf8] = await Promise.all([atom('_NET_WM_NAME'), atom('WM_NAME'), atom('UTF8_STRING')]);
  const dark = { backgroundPixel: Number(FIRST_WINDOW.background.replace('#', '0xff')) };
  /** Our windows, each with its cover. */
  const covers = new Map<number, number>();
  // A window can be gone before we ask about it.
  const ignore = () => {};
  const tell = (...asked: Parameters<typeof request>) => void request(...asked).catch(ignore);

  function cover(window: number): void {
    const id = newId();
    covers.set(window, id);
    tell('ChangeWindowAttributes', window, { ...dark, eventMask: PROPERTY_CHANGE | SUBSTRUCTURE_NOTIFY });
    tell('CreateWindow', id, window, 0, 0, COVER_SIZE, COVER_SIZE, 0, LIKE_PARENT, LIKE_PARENT, LIKE_PARENT, dark);
    tell('MapWindow', id);
  }

  async function correct(window: number): Promise<void> {
    const { data } = await request<{ data: Buffer }>('GetProperty', 0, window, name, ANY_TYPE, 0, 1000);
    if (!covers.has(window) && String(data).startsWith(MADE_UP_TITLE)) cover(window);
    if (!covers.has(window) || !ADDRESS_TITLE.test(String(data))) return;
    for (const property of [name, oldName])
      tell('ChangeProperty', REPLACE, window, property, utf8, 8, FIRST_WINDOW.title);
  }

  onEvent((event) => {
    if (event.name === 'PropertyNotify' && event.atom === name) correct(event.wid).catch(ignore);
    if (event.name !== 'CreateNotify') return;
    // With a graphics card, the browser paints in a window inside its own, which begins above ours.
    const below = covers.get(event.parent);
    if (below) return tell('ConfigureWindow', below, { stackMode: ABOVE });
    tell('ChangeWindowAttributes', event.wid, { eventMask: PROPERTY_CHANGE });
    correct(event.wid).catch(ignore);
  });
  await request('ChangeWindowAttributes', root, { eventMask: SUBSTRUCTURE_NOTIFY });
}
