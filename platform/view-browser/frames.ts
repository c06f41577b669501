// A page as a stream of pictures. Large ones come too slowly for movement, so while things move they are small and
// coarse, and at rest one sharp picture follows. An idle page sends nothing. The browser sends only a few frames
// ahead of our acknowledgements, and we give those when the main window has drawn.

import type { Protocol } from 'devtools-protocol';
import { ignoreFailure } from '../chromium/pipe';
import type { ShownPage } from './screen';

const MOVING_PIXELS = 800 * 700;
const MOVING_QUALITY = 55;
const SHARP_QUALITY = 92;
/** So many changes within this time are movement. A blinking caret is none. */
const MOVEMENT = { frames: 4, withinMs: 500 };
const REST_MS = 250;

export type FrameStream = ReturnType<typeof streamFrames>;

export function streamFrames(page: ShownPage, draw: (jpeg: Uint8Array) => Promise<void>) {
  const { session } = page;
  const waiting: Protocol.Page.ScreencastFrameEvent[] = [];
  let changedAt: number[] = [];
  let lastData = '';
  let moving = false;
  let drawing = false;
  let stopped = false;
  let rest: NodeJS.Timeout | undefined;

  function start(forMovement: boolean): void {
    moving = forMovement;
    changedAt = [];
    const { width, height } = page.bounds;
    const scale = Math.min(1, Math.sqrt(MOVING_PIXELS / (width * height)));
    const coarse = {
      quality: MOVING_QUALITY,
      maxWidth: Math.ceil(width * scale),
      maxHeight: Math.ceil(height * scale),
    };
    ignoreFailure(session.send('Page.stopScreencast'));
    ignoreFailure(
      session.send('Page.startScreencast', { format: 'jpeg', ...(moving ? coarse : { quality: SHARP_QUALITY }) }),
    );
  }

  function receive(frame: Protocol.Page.ScreencastFrameEvent): void {
    const now = performance.now();
    const isChange = frame.data !== lastData;
    if (isChange) changedAt = [...changedAt.filter((at) => now - at < MOVEMENT.withinMs), now];
    lastData = frame.data;
    waiting.push(frame);
    // Once frames queue up, the browser drops some, perhaps the last. The picture at rest makes up for it.
    if (isChange && !moving && (changedAt.length >= MOVEMENT.frames || waiting.length > 1)) start(true);
    if (!drawing) void drawWaiting();
  }

  async function drawWaiting(): Promise<void> {
    clearTimeout(rest);
    drawing = true;
    while (waiting.length > 0 && !stopped) {
      const frames = waiting.splice(0);
      await draw(Buffer.from(lastData, 'base64')).catch(() => {});
      for (const { sessionId } of frames) ignoreFailure(session.send('Page.screencastFrameAck', { sessionId }));
    }
    drawing = false;
    if (moving && !stopped) rest = setTimeout(start, REST_MS, false);
  }

  const stopListening = session.on('Page.screencastFrame', (frame) => stopped || receive(frame));
  start(false);

  return {
    /** Text must stay sharp, however fast it is typed. */
    noteTyping(): void {
      changedAt = [];
    },
    stop(): void {
      stopped = true;
      clearTimeout(rest);
      stopListening();
      ignoreFailure(session.send('Page.stopScreencast'));
    },
  };
}
