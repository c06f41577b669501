import { expect, onTestFinished, test, vi } from 'vitest';
import { killAfterTest } from '#tests/running';
import { startDisplay, startWindowed } from '#tests/windowed';
import { connectToX, type XConnection } from '../../platform/x11';

const VIEWABLE = 2;
const PIXELS = 2;

test.runIf(process.platform === 'linux')(
  'a start shows a window in the size and colour of the splash, and never a light one or another title',
  { timeout: 120_000 },
  async () => {
    const display = await startDisplay();
    onTestFinished(display.stop);
    vi.stubEnv('DISPLAY', display.env.DISPLAY);
    const x = await connectToX();
    onTestFinished(x.close);
    killAfterTest(await startWindowed(display));

    // Until the splash has gone and the main window stands alone.
    const seen = [];
    for (let done = false; !done; ) {
      const ids = await windowIds(x);
      const shown = (await Promise.all(ids.map((id) => lookAt(x, id).catch(() => [])))).flat();
      seen.push(...shown);
      done = shown.length > 0 && !ids.includes(seen[0]!.id);
    }
    console.log([...new Set(seen.map((s) => JSON.stringify(s)))].join('\n'));

    expect(seen[0]).toMatchObject({ size: '540x540', colour: [0x0f, 0x11, 0x15] });
    expect(new Set(seen.map(({ title }) => title))).toEqual(new Set(['Oskavel']));
    expect(Math.max(...seen.flatMap(({ colour }) => colour))).toBeLessThan(0x50);
  },
);

async function property({ request }: XConnection, window: number, name: string): Promise<Buffer> {
  const atom = await request('InternAtom', false, name);
  return (await request<{ data: Buffer }>('GetProperty', 0, window, atom, 0, 0, 1000)).data;
}

async function windowIds(x: XConnection): Promise<number[]> {
  const list = await property(x, x.root, '_NET_CLIENT_LIST');
  return Array.from({ length: list.length / 4 }, (_, index) => list.readUInt32LE(index * 4));
}

/** The colour is that of a pixel near the top left corner. Answers nothing for a window that is not on the screen. */
async function lookAt(x: XConnection, id: number) {
  const { mapState } = await x.request<{ mapState: number }>('GetWindowAttributes', id);
  if (mapState !== VIEWABLE) return [];
  const { width, height } = await x.request<{ width: number; height: number }>('GetGeometry', id);
  const { data } = await x.request<{ data: Buffer }>('GetImage', PIXELS, id, 4, 4, 1, 1, 0xffffff);
  const title = String(await property(x, id, '_NET_WM_NAME'));
  return [{ id, title, size: `${width}x${height}`, colour: [...data.subarray(0, 3)].reverse() }];
}
