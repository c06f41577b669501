// Loaded before the built program, whose clock then stands still at START_TIME. Each message from the test is a new
// time, at which the timers of automations, wake-ups and loops tick once.

const TICK_PERIODS_MS = [5000, 30_000];
const NEVER_MS = 2 ** 31 - 1;

let now = Number(process.env.START_TIME);
const ticks = [];
const realSetInterval = setInterval;

// The program's own children keep the real clock.
delete process.env.NODE_OPTIONS;
Date.now = () => now;
globalThis.setInterval = (tick, periodMs, ...args) => {
  if (!TICK_PERIODS_MS.includes(periodMs)) return realSetInterval(tick, periodMs, ...args);
  ticks.push(tick);
  return realSetInterval(() => {}, NEVER_MS);
};
process.on('message', (time) => {
  now = time;
  for (const tick of ticks) tick();
  process.send('ticked');
});
