// The session bus of a Linux desktop.

import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { MessageBus } from 'dbus-native';

const ANSWER_TIMEOUT_MS = 10_000;
const TRAY_WATCHER = 'org.kde.StatusNotifierWatcher';

/** Tells for certain only that there is none: no socket lies where the environment says, and no display could have one. */
export function mayHaveSessionBus(): boolean {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR, DISPLAY } = process.env;
  const address = DBUS_SESSION_BUS_ADDRESS || (DISPLAY ? 'autolaunch:' : `unix:path=${XDG_RUNTIME_DIR}/bus`);
  const [, socket] = /^unix:path=([^,;%]+)(?:,[^;]*)?$/.exec(address) ?? [];
  return socket === undefined || existsSync(socket);
}

/** Rejects when there is no bus. The caller closes the connection. */
export async function connectSessionBus(): Promise<MessageBus> {
  const { default: dbus } = await import('dbus-native');
  const bus = dbus.sessionBus({ plainValues: true, timeout: ANSWER_TIMEOUT_MS });
  // A connection that breaks later fails the calls that are under way.
  bus.connection.on('error', () => {});
  await once(bus.connection, 'connect');
  return bus;
}

/** Whether a panel is there to show tray icons. */
export async function hasTrayHost(): Promise<boolean> {
  let bus: MessageBus | undefined;
  try {
    bus = await connectSessionBus();
    return await bus.invoke<boolean>({
      destination: TRAY_WATCHER,
      path: '/StatusNotifierWatcher',
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [TRAY_WATCHER, 'IsStatusNotifierHostRegistered'],
    });
  } catch {
    return false;
  } finally {
    bus?.connection.end();
  }
}
