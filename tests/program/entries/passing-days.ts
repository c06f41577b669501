// The real program, in which a day passes with every line on its standard input: whatever repeats daily runs once.

import { createInterface } from 'node:readline';
import { startApplication } from '../../../app/start';

const DAY_MS = 86_400_000;
const lines = createInterface(process.stdin);
const repeat = setInterval;

globalThis.setInterval = ((work: () => void, ms?: number) => {
  if (ms === DAY_MS) lines.on('line', () => work());
  return repeat(work, ms);
}) as typeof setInterval;

await startApplication();
