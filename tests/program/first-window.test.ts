import { expect, onTestFinished, test, vi } from 'vitest';
import { killAfterTest } from '#tests/running';
import { startDisplay, startWindowed } from '#tests/windowed';
import { connectToX, type XConnection } from '../../platform/x11';

const VIEWABLE = 2;
const PIXELS = 2;

type Look = NonNullable<Awaited<ReturnType<typeof lookAt>>>;

test.runIf(process.platform === 'linux')(
  'the splash and the main window are dark and titled Oskavel from their first moment, and then show their pages',
  async () => {
    const display = await startDisplay();
    onTestFinished(display.stop);
    vi.stubEnv('DISPLAY', display.env.DISPLAY);
    const x = await connectToX();
    onTestFinished(x.close);
    killAfterTest(await startWindowed(display));

    const looks: Look[] = [];
    for (let isMainAlone = false; !isMainAlone; ) {
      const list = await property(x, x.root, '_NET_CLIENT_LIST');
      const ids = Array.from({ length: list.length / 4 }, (_, index) => list.readUInt32LE(index * 4));
      for (const id of ids) {
        const look = await lookAt(x, id).catch(() => undefined);
        if (look) looks.push(look);
      }
      // The splash may go a moment before the main window shows.
      isMainAlone = looks.some(({ id }) => !ids.includes(id)) && looks.some(({ id }) => ids.includes(id));
    }
    expect(looks[0]?.size).toBe('540x540');
    // A page that loads slowly has its address for a title until we have noticed, so only the first titles count.
    const firstLooks = looks.filter((look) => look === looks.find(({ id }) => id === look.id));
    expect(firstLooks.map(({ title }) => title)).toEqual(['Oskavel', 'Oskavel']);
    // Not only the splash's colour: the browser's own dark grey may follow it.
    expect(looks.find(({ brightness }) => brightness > 0x50)).toBeUndefined();

    // Nothing of ours is left lying over the page.
    const main = firstLooks[1]!.id;
    const shades = async () => new Set(await pixels(x, main, 600).catch(() => [])).size;
    await expect.poll(shades, { timeout: 10_000 }).toBeGreaterThan(10);
  },
);

async function property({ request }: XConnection, window: number, name: string): Promise<Buffer> {
  const atom = await request('InternAtom', false, name);
  return (await request<{ data: Buffer }>('GetProperty', 0, window, atom, 0, 0, 1000)).data;
}

/** A square near the top left corner, below the title bar. */
async function pixels({ request }: XConnection, window: number, size: number): Promise<Buffer> {
  return (await request<{ data: Buffer }>('GetImage', PIXELS, window, 10, 60, size, size, 0xffffff)).data;
}

/** Answers nothing for a window that is not on the screen. */
async function lookAt(x: XConnection, id: number) {
  const { mapState } = await x.request<{ mapState: number }>('GetWindowAttributes', id);
  if (mapState !== VIEWABLE) return undefined;
  const { width, height } = await x.request<{ width: number; height: number }>('GetGeometry', id);
  const brightness = Math.max(...(await pixels(x, id, 1)).subarray(0, 3));
  return { id, title: String(await property(x, id, '_NET_WM_NAME')), size: `${width}x${height}`, brightness };
}
