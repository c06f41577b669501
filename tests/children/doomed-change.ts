// Runs one request on a user-data folder and waits to be killed. Given a step, it kills itself just before
// that change to the folder: moments too short for a random kill to hit.

import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { installDesktop } from '#platform';
import { getDb, registerPersistenceHandlers } from '#services/db';
import { createFakeDesktop } from '../kit/fakes/desktop';

const { userData, channel, args, fatalStep } = JSON.parse(process.argv[2] ?? '');
const fake = createFakeDesktop(userData);
fake.app.paths.app = process.cwd();
installDesktop(fake);
registerPersistenceHandlers();
getDb();

let steps = 0;
for (const name of ['linkSync', 'renameSync', 'writeFileSync', 'rmSync'] as const) {
  const original = fs[name] as (...args: unknown[]) => void;
  fs[name] = (path: unknown, ...rest: unknown[]) => {
    const changesFolder = typeof path === 'string' && (name !== 'rmSync' || fs.existsSync(path));
    if (changesFolder && ++steps === fatalStep) process.kill(process.pid, 'SIGKILL');
    original(path, ...rest);
  };
}
syncBuiltinESMExports();

// The listener keeps the process alive for as long as the test is.
process.once('message', async () => {
  process.on('message', () => {});
  const start = performance.now();
  const answer = await fake.requests.dispatch(channel, args);
  process.send?.({ answer, steps, ms: performance.now() - start });
});
process.send?.('ready');
