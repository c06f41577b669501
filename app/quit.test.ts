/*
 * Follows services through a quit by a shared list, in which each of their steps is noted as it is
 * called. Fake timers stand in for the stage limits of 3000 and 10000 ms, and the desktop of the
 * tests tells whether the quit went through in the end.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { update } from '#bridge';
import { useDesktop } from '#tests/desktop';
import { isQuitting, stopServicesAtQuit } from './quit';
import { type Service, startServices } from './service-life';
import { registerUpdateHandlers } from './updater';

const desktop = useDesktop();
let steps: string[];

const never = () => new Promise(() => {});

/** Notes each of its steps, and then does what `behaviour` says for it. */
function service(name: string, behaviour: Partial<Service> = {}): Service {
  // The push answers the new length, which is at least 1, so the behaviour behind it is reached
  // every time.
  const noted = (['start', 'drain', 'disconnect', 'stop'] as const).map((step) => [
    step,
    () => steps.push(`${step} ${name}`) && behaviour[step]?.(),
  ]);
  // The noting steps are spread last and replace the bare ones, while a flag such as opensDatabase
  // is kept.
  return { name, ...behaviour, ...Object.fromEntries(noted) };
}

beforeEach(() => {
  steps = [];
  vi.useFakeTimers();
  // Vitest calls the returned function after each test.
  return () => vi.useRealTimers();
});

test('the stages follow one another, and neither a failure nor a step that never ends holds up the quit', async () => {
  const logged = vi.spyOn(console, 'error');
  const failure = new Error('broken');
  const fail = () => Promise.reject(failure);
  stopServicesAtQuit([service('a', { drain: never, disconnect: fail }), service('b', { disconnect: never })]);
  desktop.app.quit();
  await vi.advanceTimersByTimeAsync(2999);
  expect(steps.splice(0)).toEqual(['drain a', 'drain b']);
  await vi.advanceTimersByTimeAsync(1);
  // The drain is over by now, so asking again shortens nothing: the disconnect still gets its full
  // 10000 ms.
  desktop.app.quit();
  await vi.advanceTimersByTimeAsync(9999);
  expect([steps.splice(0), desktop.app.hasQuit]).toEqual([['disconnect a', 'disconnect b'], false]);
  await vi.advanceTimersByTimeAsync(1);
  expect([steps, desktop.app.hasQuit]).toEqual([['stop a', 'stop b'], true]);
  expect(logged.mock.calls).toEqual([
    ['[main] Shutdown drain exceeded 3000 ms; unfinished operations will be interrupted by exit'],
    ['[main] a shutdown failed:', failure],
    ['[main] Shutdown disconnect exceeded 10000 ms; unfinished operations will be interrupted by exit'],
  ]);
});

test('a second quit does not wait for the drain', async () => {
  stopServicesAtQuit([service('a', { drain: never })]);
  desktop.app.quit();
  desktop.app.quit();
  await vi.advanceTimersByTimeAsync(0);
  expect([steps, desktop.app.hasQuit]).toEqual([['drain a', 'disconnect a', 'stop a'], true]);
});

test('a service that was still waiting to start does not start into the quit', async () => {
  const services = [service('late', { opensDatabase: true }), service('early')];
  stopServicesAtQuit(services);
  // Starts "early" and leaves "late" waiting for a page. By the time that wait runs out, the quit
  // has begun.
  await startServices(services, isQuitting);
  desktop.app.quit();
  await vi.runAllTimersAsync();
  expect(steps.filter((step) => step.startsWith('start'))).toEqual(['start early']);
});

test('the installer is called when the first two stages are over, and they are not repeated', async () => {
  desktop.app.isPackaged = true;
  registerUpdateHandlers();
  stopServicesAtQuit([service('a', { drain: never })]);
  desktop.app.on('before-quit', () => steps.push('quit'));
  // Not awaited, since it cannot get past the drain until the timers move.
  void desktop.call(update.restart);
  await vi.advanceTimersByTimeAsync(3000);
  // The first "quit" comes once both stages are over. It is cancelled while the service stops, and
  // the second one goes through.
  expect([steps, desktop.app.hasQuit]).toEqual([['drain a', 'disconnect a', 'quit', 'stop a', 'quit'], true]);
});
