// A terminal as the page sees it, through the built program.

import { setTimeout as sleep } from 'node:timers/promises';
import { terminal } from '#bridge';
import { separateFolders } from '../kit/commands';
import { startProgram } from '../kit/program';
import { figure } from './figures';

const program = await startProgram({ env: separateFolders().env });
const id = 'bench';

/** Milliseconds from the input until the page has received `awaited`. */
function timeUntil(data: string, awaited: string): Promise<number> {
  // Runs and measures in the page, so the way between test and browser does not count.
  return program.page.evaluate(
    ({ id, data, awaited }) =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        let recent = '';
        const off = window.api.terminal.onData(({ chunk }) => {
          // Keeps just enough of the old output to find a text split over two chunks, such as
          // `rea` and `dy0`, without storing a million lines.
          recent = recent.slice(-awaited.length) + chunk;
          if (!recent.includes(awaited)) return;
          off();
          resolve(performance.now() - start);
        });
        // Written only once the listener is in place, or a quick answer could be missed.
        window.api.terminal.write({ id, data });
      }),
    { id, data, awaited },
  );
}

try {
  await program.call(terminal.spawn, { id });
  // The terminal echoes the typed `ready$?`, so only the output of the command can contain
  // `ready0`. The prompt set here is what the last figure waits for.
  await timeUntil('PS1=prompt:; echo ready$?\r', 'ready0');
  const echoes: number[] = [];
  for (let key = 0; key < 101; key++) echoes.push(await sleep(20).then(() => timeUntil('#', '#')));
  // Of 101 sorted values, index 50 has 50 on either side.
  figure('terminal, a key until its echo', echoes.sort((a, b) => a - b)[50]!, 'ms', 'median');
  // The first return ends the line of `#` signs, which the shell takes for a comment.
  figure('terminal, a million lines', await timeUntil('\rseq 1000000; echo done$?\r', 'done0'), 'ms');
  // `yes` floods the terminal from the background for 3 s, and `fg` then brings it to the front,
  // where Ctrl+C reaches it.
  await timeUntil('yes & sleep 3; echo flooding$?; fg\r', 'flooding0');
  figure('terminal, Ctrl+C after 3 s of `yes`', await timeUntil('\x03', 'prompt:'), 'ms');
} finally {
  await program.stop();
}
