// Many fast streams at once, from the scripted provider through the real back end into the real page.

import { setTimeout as sleep } from 'node:timers/promises';
import { chat, settings } from '#bridge';
import { startProgram } from '../kit/program';
import { startScriptedProvider } from '../provider/server';
import { figure, round } from './figures';

const STREAMS = 20;
const CHUNKS_PER_SECOND = 200;
const SECONDS = 60;
const HEARTBEAT_MS = 2000;

/**
 * 12,000 numbered pieces, from `0 ` to `11999 `. As each piece is different, a lost, doubled or
 * swapped one changes the joined text.
 */
const words = Array.from({ length: CHUNKS_PER_SECOND * SECONDS }, (_, n) => `${n} `);
const provider = await startScriptedProvider();
// One piece every 5 ms, which makes 60 s for a whole answer.
provider.otherwise({ steps: words, paceMs: 1000 / CHUNKS_PER_SECOND });
const program = await startProgram({ entry: 'tests/children/relay-streams.ts' });

try {
  await program.call(settings.set, provider.settings);
  // Tells the child how many streams to run. Their conversation ids are expected to be the numbers
  // from 0 to 19 as strings.
  program.stdin.write(`${STREAMS}\n`);
  const { ms, p99PauseMs, longestPauseMs, grownMB } = await backEndFigures();
  // An answer travels behind every event that was pushed before it.
  await program.call(settings.get);

  const chunks = await program.received(chat.onChunk);
  const beats = await program.received(chat.onStreamingVitals);
  const drifts = Array.from({ length: STREAMS }, (_, stream) => {
    const isOwn = ({ conversationId }: { conversationId: string }) => conversationId === String(stream);
    const text = chunks.filter(isOwn).map(({ content }) => content);
    // Compares the joined text and not the single chunks, so pieces may arrive merged as long as
    // nothing is missing or out of order.
    if (text.join('') !== words.join('')) throw new Error(`Stream ${stream} arrived damaged:\n${program.output()}`);
    // The beat at index `n` is due after `n + 1` intervals. The third is due at 6,000 ms, so one
    // that reports 6,040 has drifted by 40.
    return beats.filter(isOwn).map((beat, n) => Math.abs(beat.attemptElapsedMs - (n + 1) * HEARTBEAT_MS));
  });

  const name = `${STREAMS} streams at once`;
  figure(`${name}, complete and in order`, chunks.length, 'chunks', `in ${round(ms / 1000)} s, sent over ${SECONDS} s`);
  figure(`${name}, event-loop delay p99`, p99PauseMs, 'ms', `aim: under 50; longest ${round(longestPauseMs)}`);
  figure(`${name}, memory growth`, grownMB, 'MB');
  figure(`${name}, heartbeat drift`, Math.max(...drifts.flat()), 'ms', 'aim: under 200');
} finally {
  await program.stop();
  await provider.close();
}

async function backEndFigures(): Promise<Record<'ms' | 'p99PauseMs' | 'longestPauseMs' | 'grownMB', number>> {
  // Looks once a second, up to 300 times, which is five times as long as the streams are meant to
  // take.
  for (let waited = 0; waited < 5 * SECONDS; waited++, await sleep(1000)) {
    // The pattern asks for the line break too, so a line that has arrived only in part is not
    // parsed as JSON.
    const printed = /^figures: (.+)\n/m.exec(program.output())?.[1];
    if (printed) return JSON.parse(printed);
  }
  throw new Error(`The streams did not end:\n${program.output()}`);
}
