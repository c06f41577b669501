/*
 * Measures how many shell commands finish in a second with each entry of HOSTS, and how quickly a
 * program answers while a background command floods it with output. The first part calls
 * executeShellCommand in this process, so the stalls it reports are those of this event loop. The
 * second part starts a program and reaches it through requests. PATH belongs to the whole process:
 * each host replaces it, and it is put back before the figure for the user's own toolchains.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { shellBg } from '#bridge';
import { executeShellCommand } from '#services/exec';
import { HOSTS } from '#tests/commands';
import { startProgram } from '#tests/program';
import { tempFolder } from '#tests/temp';
import { figure, measure } from './figures';

const COMMANDS = 1500;
const AT_A_TIME = 32;
const OUTPUT_CHARS = 25_000;

const workspace = tempFolder();
const usersPath = process.env.PATH;

async function runMany(count: number, atATime: number): Promise<void> {
  // All workers draw on this one counter. Nothing can run between the test and the decrement, so
  // each command is started once, and a worker ends when it finds none left.
  let left = count;
  async function work(): Promise<void> {
    while (left-- > 0) {
      const { stdout } = await executeShellCommand({ command: `yes a | head -c ${OUTPUT_CHARS}` }, workspace);
      // Output that was cut short would make the rate look better than it is.
      if (stdout.length !== OUTPUT_CHARS) throw new Error(`a command gave ${stdout.length} characters`);
    }
  }
  await Promise.all(Array.from({ length: atATime }, work));
}

for (const { host, path } of HOSTS) {
  process.env.PATH = path();
  const { ms, longestPauseMs } = await measure(() => runMany(COMMANDS, AT_A_TIME));
  const load = `${COMMANDS} commands, ${AT_A_TIME} at a time, ${OUTPUT_CHARS} characters each, all complete`;
  figure(`commands ${host}`, COMMANDS / (ms / 1000), 'a second', load);
  figure(`longest stall of the event loop ${host}`, longestPauseMs, 'ms');
}

process.env.PATH = usersPath;
figure("one command with this user's toolchains", (await measure(() => runMany(20, 1))).ms / 20, 'ms');

const program = await startProgram();
try {
  const { id } = await program.call(shellBg.spawn, { command: String.raw`head -c 100000000 /dev/zero | tr '\0' a` });
  let slowestMs = 0;
  // Asks again 5 ms after each answer until the command has ended, and keeps the slowest answer.
  for (let running = true; running; await sleep(5)) {
    const start = performance.now();
    running = (await program.call(shellBg.get, id)).status === 'running';
    slowestMs = Math.max(slowestMs, performance.now() - start);
  }
  const { bytesWritten } = await program.call(shellBg.get, id);
  figure(`slowest request during ${bytesWritten / 1e6} MB without a line feed`, slowestMs, 'ms', 'aim: under 100');
} finally {
  await program.stop();
}
