import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { startBackEnd } from '#tests/back-end';
import { PROBED, probe } from '#tests/probe';
import { launchHeadless, openPage } from '#tests/program';
import { tempFolder } from '#tests/temp';
import { startDisplay, startWindowed } from '#tests/windowed';
import { startBarePage } from './bare-page';
import { figure, round } from './figures';

const ROUND_TRIPS = 2000;

await startInAddressMode();
if (process.platform === 'linux') await startInWindow();
await transport();

async function startInAddressMode(): Promise<void> {
  const browser = await launchHeadless();
  const backEnd = await startBackEnd();
  const address = await backEnd.nextAddress();
  const printed = Date.now() - backEnd.startedAt;
  const page = await openPage(browser, address);
  figure(
    'process start to first paint, address mode',
    (await firstPaint(page)) - backEnd.startedAt,
    'ms',
    `address printed after ${printed} ms`,
  );
  await Promise.all([backEnd.stop(), browser.close()]);
}

/** The second start counts: the first also creates the browser's profile and the database. */
async function startInWindow(): Promise<void> {
  const display = await startDisplay();
  const userData = tempFolder();
  const first = await startWindowed(display, { userData });
  await firstPaint((await first.attach()).page);
  await first.stop();

  const program = await startWindowed(display, { userData, entry: PROBED });
  // Attaching would slow the start, so the splash is kept open and asked afterwards.
  await probe(program, ({ windows }) => void windows.all()[0]!.on('close', (event) => event.preventDefault()));
  await probe(program, ({ main }) => new Promise<void>((resolve) => main().on('show', resolve)));
  const splash = await firstPaint((await program.attach(/oskavel-artifact/)).page);
  const { page } = await program.attach();
  await firstPaint(page);
  const loaded = await page.evaluate(
    () => performance.timeOrigin + performance.getEntriesByType('navigation')[0]!.duration,
  );
  figure('process start to first paint, window (splash)', splash - program.startedAt, 'ms');
  figure(
    'process start to main page loaded, window',
    loaded - program.startedAt,
    'ms',
    'shown when the splash ends, at 3000 ms',
  );
  const killedAt = performance.now();
  await program.kill();
  figure('back end killed to browser gone', performance.now() - killedAt, 'ms');
  display.stop();
}

/** In milliseconds since the epoch. */
function firstPaint(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const observer = new PerformanceObserver((list) =>
          resolve(performance.timeOrigin + list.getEntries()[0]!.startTime),
        );
        observer.observe({ type: 'paint', buffered: true });
      }),
  );
}

async function transport(): Promise<void> {
  const program = await startBarePage({ entry: 'tests/bench/desktop-entry.ts' });
  const time = (order: string, times = 1) =>
    program.evaluate(
      async ({ order, times }) => {
        const start = performance.now();
        for (let done = 0; done < times; done++) await window.api.clipboard.writeText(order);
        return (performance.now() - start) / times;
      },
      { order, times },
    );
  const kilobyte = 'x'.repeat(1024);
  await time(kilobyte, ROUND_TRIPS); // Warms both sides up.
  const roundTrip = await time(kilobyte, ROUND_TRIPS);
  figure('10,000 events', await time('10,000 events'), 'ms');
  figure('20 MB answer', await time('20 MB'), 'ms');
  figure(
    '1 KB request round trip',
    roundTrip,
    'ms',
    `raw WebSocket ${round(await rawRoundTrip(program, kilobyte))} ms`,
  );
  await program.stop();
}

async function rawRoundTrip(page: Awaited<ReturnType<typeof startBarePage>>, message: string): Promise<number> {
  const http = createServer((_, response) => response.end()).listen(0, '127.0.0.1');
  const server = new WebSocketServer({ server: http });
  server.on('connection', (socket) => socket.on('message', (data) => socket.send(String(data))));
  await once(http, 'listening');
  const { port } = http.address() as AddressInfo;
  // The interface's content policy allows no other socket.
  await page.session.send('Page.navigate', { url: `http://127.0.0.1:${port}/` });
  const ms = await page.evaluate(
    async ({ port, message, times }) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}`);
      await new Promise((resolve) => socket.addEventListener('open', resolve));
      const start = performance.now();
      for (let done = 0; done < times; done++) {
        socket.send(message);
        await new Promise((resolve) => socket.addEventListener('message', resolve, { once: true }));
      }
      return (performance.now() - start) / times;
    },
    { port, message, times: ROUND_TRIPS },
  );
  http.close();
  return ms;
}
