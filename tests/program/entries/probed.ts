// The real program, which also runs what `probe` of tests/probe.ts writes to its standard input.
// With RECORD_REQUESTS set, every request is recorded and answered with null instead of being handled.
// INSTALL_FOLDER names another folder to serve the built interface from.

import { createInterface } from 'node:readline';
import { createDesktop } from '#platform/desktop';
import { network as webNetwork } from '#services/web';
import { startApplication } from '../../../app/start';
import type { Probed } from '../../kit/probe';

const desktop = createDesktop();
const probed: Probed = { ...desktop, main: () => desktop.windows.main()!, webNetwork, registered: [], notes: [] };

if (process.env.RECORD_REQUESTS) {
  const { handle } = desktop.requests;
  desktop.requests.handle = (channel) => {
    probed.registered.push(channel);
    handle(channel, async (...args) => {
      probed.notes.push([channel, ...args.map((value) => (value === undefined ? '<absent>' : value))]);
      return { success: true, data: null };
    });
  };
}

const { path } = desktop.app;
desktop.app.path = (name) => (name === 'app' && process.env.INSTALL_FOLDER) || path(name);

await startApplication(desktop);

createInterface(process.stdin).on('line', async (line) => {
  const { id, source, argument } = JSON.parse(line);
  try {
    const result = await new Function('__name', `return ${source}`)((wrapped: unknown) => wrapped)(probed, argument);
    console.log(id, JSON.stringify({ result }));
  } catch (error) {
    console.log(id, JSON.stringify({ error: String(error) }));
  }
});
