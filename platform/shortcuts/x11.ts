import type { Off } from '#bridge';
import { connectToX, type XConnection } from '../x11';

const SHIFT = 1;
const CAPS_LOCK = 2;
const CONTROL = 4;
const NUM_LOCK = 16;
/** The keyboard and the pointer go on as usual while the combination is held. */
const ASYNCHRONOUS = 1;

export async function bindOnX11(letter: string, onPress: () => void): Promise<Off> {
  const x = await connectToX();
  try {
    await grab(x, letter);
  } catch (error) {
    x.close();
    throw error;
  }

  // A key that is held down repeats as a release and a press of the same moment.
  let releasedAt: number | undefined;
  x.onEvent(({ name, time }) => {
    if (name === 'KeyRelease') releasedAt = time;
    if (name === 'KeyPress' && time !== releasedAt) onPress();
  });
  return x.close;
}

async function grab(x: XConnection, letter: string): Promise<void> {
  const { first, count } = x.keycodes;
  const symbolsByKey = await x.request<number[][]>('GetKeyboardMapping', first, count);
  const index = symbolsByKey.findIndex((symbols) => symbols.includes(letter.charCodeAt(0)));
  if (index < 0) throw new Error(`The keyboard has no ${letter}`);
  // To the server, the same keys with a lock switched on are another combination.
  for (const locks of [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK]) {
    await x.request('GrabKey', x.root, 0, CONTROL | SHIFT | locks, first + index, ASYNCHRONOUS, ASYNCHRONOUS);
  }
}
