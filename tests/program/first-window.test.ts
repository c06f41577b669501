import { expect, onTestFinished, test, vi } from 'vitest';
import { killAfterTest } from '#tests/running';
import { startDisplay, startWindowed } from '#tests/windowed';
import { connectToX, type XConnection } from '../../platform/x11';

const VIEWABLE = 2;
const PIXELS = 2;

test.runIf(process.platform === 'linux')(
  'the first window is dark, in the size of the splash and titled Oskavel from its first moment',
  async () => {
    const display = await startDisplay();
    onTestFinished(display.stop);
    vi.stubEnv('DISPLAY', display.env.DISPLAY);
    const x = await connectToX();
    onTestFinished(x.close);
    killAfterTest(await startWindowed(display));

    let first: Awaited<ReturnType<typeof lookAt>>;
    while (!first) {
      const list = await property(x, x.root, '_NET_CLIENT_LIST');
      if (list.length > 0) first = await lookAt(x, list.readUInt32LE(0));
    }
    expect(first).toMatchObject({ title: 'Oskavel', size: '540x540' });
    // The splash's colour, or the browser's dark grey that follows it until the page is painted.
    expect(Math.max(...first.colour)).toBeLessThan(0x50);
  },
);

async function property({ request }: XConnection, window: number, name: string): Promise<Buffer> {
  const atom = await request('InternAtom', false, name);
  return (await request<{ data: Buffer }>('GetProperty', 0, window, atom, 0, 0, 1000)).data;
}

/** The colour is that of a pixel near the top left corner. Answers nothing for a window that is not on the screen. */
async function lookAt(x: XConnection, id: number) {
  const { mapState } = await x.request<{ mapState: number }>('GetWindowAttributes', id);
  if (mapState !== VIEWABLE) return undefined;
  const { width, height } = await x.request<{ width: number; height: number }>('GetGeometry', id);
  const { data } = await x.request<{ data: Buffer }>('GetImage', PIXELS, id, 4, 4, 1, 1, 0xffffff);
  const title = String(await property(x, id, '_NET_WM_NAME'));
  return { title, size: `${width}x${height}`, colour: [...data.subarray(0, 3)] };
}
