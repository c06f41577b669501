// The browser puts an app window on the screen before its page is there: in the light colour of the system's theme,
// and with a title made of its address. No flag changes either. On X11 we can set both in the moment between the
// window's creation and its appearance.

import type { Off } from '#bridge';
import { FIRST_WINDOW } from '../first-window';
import { connectToX, isX11Session, type XConnection } from '../x11';
import { plainPage } from './load';

const SUBSTRUCTURE_NOTIFY = 1 << 19;
const PROPERTY_CHANGE = 1 << 22;
const ANY_TYPE = 0;
const REPLACE = 0;

/** How the browser's title for one of our empty windows begins. */
const MADE_UP_TITLE = plainPage('').replace('data:', '_');

/** Gives our new windows their title and colour, until the answered function is called. */
export async function correctOpeningLook(): Promise<Off> {
  const x = isX11Session() ? await connectToX().catch(() => undefined) : undefined;
  if (!x) return () => {};
  await watchNewWindows(x);
  return x.close;
}

async function watchNewWindows({ root, request, onEvent }: XConnection): Promise<void> {
  const atom = (name: string) => request<number>('InternAtom', false, name);
  const [name, oldName, utf8] = await Promise.all([atom('_NET_WM_NAME'), atom('WM_NAME'), atom('UTF8_STRING')]);

  async function correct(window: number): Promise<void> {
    const { data } = await request<{ data: Buffer }>('GetProperty', 0, window, name, ANY_TYPE, 0, 1000);
    if (!String(data).startsWith(MADE_UP_TITLE)) return;
    await Promise.all([
      request('ChangeWindowAttributes', window, {
        backgroundPixel: Number(FIRST_WINDOW.background.replace('#', '0xff')),
      }),
      request('ClearArea', window, 0, 0, 0, 0, false),
      ...[name, oldName].map((property) =>
        request('ChangeProperty', REPLACE, window, property, utf8, 8, FIRST_WINDOW.title),
      ),
    ]);
  }

  // A window can be gone before we ask about it.
  const ignore = () => {};
  onEvent((event) => {
    const isNew = event.name === 'CreateNotify';
    if (isNew) request('ChangeWindowAttributes', event.wid, { eventMask: PROPERTY_CHANGE }).catch(ignore);
    if (isNew || (event.name === 'PropertyNotify' && event.atom === name)) correct(event.wid).catch(ignore);
  });
  await request('ChangeWindowAttributes', root, { eventMask: SUBSTRUCTURE_NOTIFY });
}
