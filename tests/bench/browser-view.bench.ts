// A browser tab as the user sees it in the main window, through the built program.

import { setTimeout as sleep } from 'node:timers/promises';
import { browser } from '#bridge';
import { FRAME, keylessUserData, startProgram } from '../kit/program';
import { startSite } from '../kit/site';
import { figure } from './figures';

const SCROLL_MS = 4000;
const SIZES = [
  { width: 800, height: 700 },
  { width: 1280, height: 900 },
];

const paragraph = `<p>${'The quick brown fox jumps over the lazy dog. '.repeat(12)}</p>`;
/**
 * Each press switches the text between red and its own colour, so that a click is sure to change
 * the picture. The 1,000 paragraphs leave enough page to scroll through.
 */
const site = await startSite({
  '/': `<body onmousedown="this.style.color = this.style.color ? '' : 'red'">${paragraph.repeat(1000)}`,
});
const program = await startProgram({ userData: keylessUserData(), env: { OSKAVEL_NO_SANDBOX: '1' } });
const { page, call } = program;

/** Runs in the main window: notes when the mouse goes down, and when a frame is drawn. */
function recordTimes(): void {
  // The original is kept so that the replacement can still draw. The mark is set after it, when
  // the picture of the tab is on the canvas.
  const { drawImage } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.drawImage = function (...args: unknown[]) {
    Reflect.apply(drawImage, this, args);
    performance.mark('frame');
  };
  // Listens in the capture phase, so the press is noted before handlers further down can spend
  // time on it or stop it.
  addEventListener('mousedown', () => performance.mark('press'), true);
}

/** The times of the marks of this name that were made during `work`. */
async function marksDuring(work: () => Promise<unknown>): Promise<{ press: number[]; frame: number[] }> {
  // Marks pile up in the page, so those of earlier work are cleared first.
  await page.evaluate(() => performance.clearMarks());
  await work();
  const timesOf = (name: string) =>
    page.evaluate((name) => performance.getEntriesByName(name).map((mark) => mark.startTime), name);
  return { press: await timesOf('press'), frame: await timesOf('frame') };
}

async function clickToFrame(): Promise<number> {
  const delays: number[] = [];
  for (let click = 0; click < 15; click++) {
    const { press, frame } = await marksDuring(() => page.mouse.click(100 + click * 20, 300).then(() => sleep(600)));
    // Takes the first frame after the press, as earlier ones cannot show its effect. Without a
    // frame within the 600 ms the delay is `Infinity`, which sorts to the end and leaves the
    // median usable.
    delays.push((frame.find((at) => at > press[0]!) ?? Infinity) - press[0]!);
  }
  // Index 7 is the middle of 15 sorted delays.
  return delays.sort((a, b) => a - b)[7]!;
}

async function scroll(): Promise<void> {
  // One turn of the wheel every 16 ms, about 60 a second. They are not awaited, so a slow answer
  // does not hold back the next.
  const wheel = setInterval(() => void page.mouse.wheel(0, 30), 16);
  await sleep(SCROLL_MS);
  clearInterval(wheel);
}

try {
  await page.setViewportSize({ width: 1300, height: 920 });
  await page.waitForSelector(FRAME);
  // Has to run before the tab opens, so that its frames go through the replaced `drawImage`.
  await page.evaluate(recordTimes);
  const start = performance.now();
  await call(browser.newTab, { url: site.origin });
  figure('browser tab, the first one until it has loaded', performance.now() - start, 'ms');
  await call(browser.setVisible, { visible: true });

  for (const size of SIZES) {
    const name = `browser tab of ${size.width} x ${size.height}`;
    await call(browser.setBounds, { x: 0, y: 0, ...size });
    // Lets the frames caused by the new size pass, so that they are not taken for the answer to a
    // click.
    await sleep(1500);
    figure(`${name}, click to frame`, await clickToFrame(), 'ms', 'median');
    figure(`${name}, scrolling`, (await marksDuring(scroll)).frame.length / (SCROLL_MS / 1000), 'frames a second');
    // Scrolling may still be running out here; its last frames would otherwise count as frames at
    // rest.
    await sleep(2000);
    figure(`${name}, at rest for 2 s`, (await marksDuring(() => sleep(2000))).frame.length, 'frames');
  }
} finally {
  await program.stop();
  site.close();
}
