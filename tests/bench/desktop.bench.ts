import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { startBackEnd } from '#tests/back-end';
import { PROBED, probe } from '#tests/probe';
import { launchHeadless, openPage, startProgram } from '#tests/program';
import { tempFolder } from '#tests/temp';
import { processesUsing, startDisplay, startWindowed } from '#tests/windowed';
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
  while (processesUsing(userData).length > 0) await sleep(20);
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
  const program = await startProgram({ entry: 'tests/bench/desktop-entry.ts' });
  const time = (order: string, times = 1) =>
    program.page.evaluate(
      async ({ order, times }) => {
        const start = performance.now();
        for (let done = 0; done < times; done++) await window.api.clipboard.writeText(order);
        return (performance.now() - start) / times;
      },
      { order, times },
    );
  const kilobyte = 'x'.repeat(1024);
  await time(kilobyte, ROUND_TRIPS); // Warms both sides up.
  const raw = await rawRoundTrip(await program.page.context().newPage(), kilobyte);
  figure('1 KB request round trip', await time(kilobyte, ROUND_TRIPS), 'ms', `raw WebSocket ${round(raw)} ms`);
  figure('10,000 events', await time('10,000 events'), 'ms');
  figure('20 MB answer', await time('20 MB'), 'ms');
  await program.stop();
}

async function rawRoundTrip(page: Page, message: string): Promise<number> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket) => socket.on('message', (data) => socket.send(String(data))));
  await once(server, 'listening');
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
    { port: (server.address() as AddressInfo).port, message, times: ROUND_TRIPS },
  );
  await page.close();
  server.close();
  return ms;
}
