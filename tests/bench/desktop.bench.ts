/*
 * Times the program from outside: its start and end in a window, a headless run through the
 * launcher, and the transport between page and back end. The three parts run one after the other
 * and share no state; each makes its own folder or program. Whatever happens once only, such as
 * creating a profile or building, is done in an unmeasured pass first. The transport part relies
 * on the entry in desktop-entry.ts, which answers "clipboard:writeText" with the load that the
 * text names.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocketServer } from 'ws';
import { installDesktop } from '#platform';
import { createConversation, saveMessage } from '#services/conversations';
import { closeDb } from '#services/db';
import { patchSettings } from '#services/settings';
import { createFakeDesktop } from '#tests/fakes/desktop';
import { runLauncher } from '#tests/launcher';
import { PROBED, probe } from '#tests/probe';
import { tempFolder } from '#tests/temp';
import { startDisplay, startWindowed } from '#tests/windowed';
import { startScriptedProvider } from '../provider/server';
import { startBarePage } from './bare-page';
import { figure, round } from './figures';
import { firstPaint } from './first-paint';

const ROUND_TRIPS = 2000;

// The windowed part needs a display of its own and runs on Linux alone.
if (process.platform === 'linux') await startInWindow();
await headlessRun();
await transport();

/** The second start counts: the first also creates the browser's profile and the database. */
async function startInWindow(): Promise<void> {
  const display = await startDisplay();
  const userData = tempFolder();
  const first = await startWindowed(display, { userData });
  // Waits until the window has painted, so that the quit below is that of a program at rest.
  await firstPaint((await first.attach()).page);
  figure('idle quit, window', await msUntil(first.stop), 'ms', 'until the browser and the process are gone');

  const program = await startWindowed(display, { userData, entry: PROBED });
  // Attaching would slow the start, so the splash is kept open and asked afterwards.
  await probe(program, ({ windows }) => void windows.all()[0]!.on('close', (event) => event.preventDefault()));
  // Waits inside the program for the main window to show. Nothing is attached before that, so the
  // start runs undisturbed.
  await probe(program, ({ main }) => new Promise<void>((resolve) => main().on('show', resolve)));
  // The splash is a data: page and is picked by that address; attaching without a pattern gives
  // the main page.
  const splash = await firstPaint((await program.attach(/^data:/)).page);
  const { page } = await program.attach();
  await firstPaint(page);
  // timeOrigin is the wall clock time at which the navigation began, and the entry's duration runs
  // to the end of the load event. Their sum can therefore be held against startedAt, which was
  // taken in another process.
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
  figure('back end killed to browser gone', await msUntil(program.kill), 'ms');
  display.stop();
}

/** From the launcher's start to its end, with a model that answers at once. */
async function headlessRun(): Promise<void> {
  const userData = tempFolder();
  const provider = await startScriptedProvider();
  provider.otherwise('Done.');
  // The task is written by the services in this process, into the same folder that the launcher is
  // given below.
  installDesktop(createFakeDesktop(userData));
  patchSettings(provider.settings);
  const { id } = createConversation(provider.model);
  saveMessage({ id: 'request', conversationId: id, role: 'user', content: 'Go on.' });
  // The launcher opens this database from a process of its own, so this one lets go of it first.
  closeDb();
  async function run() {
    const { status, stderr } = await runLauncher(userData, ['run', '--conv', id]);
    // A run that failed would otherwise count as a quick one.
    if (status !== 0) throw new Error(stderr);
  }
  await run(); // Builds what is stale.
  figure('headless run', await msUntil(run), 'ms');
  await provider.close();
}

async function msUntil(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function transport(): Promise<void> {
  const program = await startBarePage({ entry: 'tests/bench/desktop-entry.ts' });
  // The clock runs inside the page, so the cost of `evaluate` itself stays out. Each request waits
  // for the one before, and the result is the mean of them all.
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
  // These two texts are orders to desktop-entry.ts. The kilobyte is none, so it comes back as it
  // is and travels both ways.
  figure('10,000 events', await time('10,000 events'), 'ms');
  figure('20 MB answer', await time('20 MB'), 'ms');
  // rawRoundTrip leads the page away from the interface, so it has to come after every measurement
  // that uses window.api.
  figure(
    '1 KB request round trip',
    roundTrip,
    'ms',
    `raw WebSocket ${round(await rawRoundTrip(program, kilobyte))} ms`,
  );
  await program.stop();
}

async function rawRoundTrip(page: Awaited<ReturnType<typeof startBarePage>>, message: string): Promise<number> {
  // Port 0 lets the system choose a free one, which is read once the server listens. The empty
  // answer is enough for a blank page to connect from.
  const http = createServer((_, response) => response.end()).listen(0, '127.0.0.1');
  const server = new WebSocketServer({ server: http });
  // The data arrives as a buffer. As a string it goes back in a text frame, of the same kind as
  // the one that came.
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
        // Listening after sending loses nothing: the page delivers no event until the script
        // pauses at this await. `once` keeps the listeners from piling up over 2,000 rounds.
        await new Promise((resolve) => socket.addEventListener('message', resolve, { once: true }));
      }
      return (performance.now() - start) / times;
    },
    { port, message, times: ROUND_TRIPS },
  );
  http.close();
  return ms;
}
