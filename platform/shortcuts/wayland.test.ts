/*
 * Plays the desktop portal on a session bus started for the test, and runs bindOnWayland against
 * it three times: with no portal there, with one that grants, and with one that refuses.
 */
import dbus from 'dbus-native';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startSessionBus } from '#tests/session-bus';
import { bindOnWayland } from './wayland';

const NAME = 'org.freedesktop.portal.GlobalShortcuts';
const PATH = '/org/freedesktop/portal/desktop';

test.runIf(process.platform === 'linux')('speaks to a portal that behaves as documented', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', (await startSessionBus()).env.DBUS_SESSION_BUS_ADDRESS);
  const onPress = vi.fn();
  await expect(bindOnWayland('L', onPress)).rejects.toThrow();

  const portal = dbus.sessionBus({ plainValues: true });
  onTestFinished(() => void portal.connection.end());
  await portal.requestName('org.freedesktop.portal.Desktop', 0);
  const bound: unknown[] = [];
  let usersChoice = 0;
  // The signal waits for a later turn, so the handler returns the request path first.
  const respond = (status: number, results: object) => {
    setImmediate(() =>
      portal.sendSignal(PATH, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [status, results]),
    );
    return PATH;
  };
  portal.setMethodCallHandler(PATH, NAME, 'CreateSession', [() => respond(0, { session_handle: '/session' }), 'o']);
  // push returns the new length, at least 1, so respond follows each time and reads usersChoice
  // afresh.
  portal.setMethodCallHandler(PATH, NAME, 'BindShortcuts', [
    (...args) => bound.push(args.slice(0, 4)) && respond(usersChoice, {}),
    'o',
  ]);

  onTestFinished(await bindOnWayland('L', onPress));
  expect(bound).toMatchObject([['/session', [['oskavel_L', { preferred_trigger: 'CTRL+SHIFT+l' }]], '', {}]]);
  // Two signals must give one press, as the binding compares body[1] with its own id.
  for (const id of ['other', 'oskavel_L'])
    portal.sendSignal(PATH, NAME, 'Activated', 'osta{sv}', ['/session', id, 1, {}]);
  await expect.poll(() => onPress).toHaveBeenCalledOnce();

  // CreateSession still answers 0, so the refusal comes from BindShortcuts.
  usersChoice = 1;
  await expect(bindOnWayland('C', onPress)).rejects.toThrow('refused');
});
