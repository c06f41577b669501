import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { join } from 'node:path';

/** Below the ports that systems hand to outgoing connections, so that the chosen one is free again next time. */
const PORT_RANGE = [20_000, 32_000] as const;
const ATTEMPTS = 20;

/** Listens on the same port at every start, because the interface's local storage belongs to the port. */
export async function listenOnKeptPort(server: Server, userData: string): Promise<number> {
  if (process.env.OSKAVEL_PORT) return listen(server, Number(process.env.OSKAVEL_PORT));

  const file = join(userData, 'port.txt');
  const kept = Number(await readFile(file, 'utf8').catch(() => ''));
  if (kept) {
    return listen(server, kept).catch(() => {
      console.warn(`[main] Port ${kept} is taken: the interface starts without its saved layout this time.`);
      return listenOnFreePort(server);
    });
  }
  const port = await listenOnFreePort(server);
  await writeFile(file, `${port}\n`).catch((error) => console.warn('[main] Cannot keep the port:', error.message));
  return port;
}

async function listenOnFreePort(server: Server): Promise<number> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await listen(server, randomInt(...PORT_RANGE));
    } catch (error) {
      if (attempt === ATTEMPTS) throw error;
    }
  }
}

async function listen(server: Server, port: number): Promise<number> {
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const taken = (server.address() as AddressInfo).port;
  // A browser tries this address first for our host names, so whoever listened there would be taken for us.
  const ipv6 = createServer((socket) => server.emit('connection', socket));
  try {
    await once(ipv6.listen(taken, '::1'), 'listening');
    server.once('close', () => ipv6.close());
  } catch (error) {
    // Any other failure means that the machine has no such address.
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') {
      server.close();
      throw error;
    }
  }
  return taken;
}
