// Written from the documentation of the GlobalShortcuts portal, and not tried on a real desktop.

import type { Message, MessageBus } from 'dbus-native';
import type { Off } from '#bridge';
import { connectSessionBus } from '../session-bus';

const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.GlobalShortcuts',
};
const GRANTED = 0;

/** The desktop asks the user first, who may choose other keys. The binding ends with the connection. */
export async function bindOnWayland(letter: string, onPress: () => void): Promise<Off> {
  const bus = await connectSessionBus();
  const close = () => void bus.connection.end();
  const id = `oskavel_${letter}`;
  try {
    await bus.addMatch(`type='signal',sender='${PORTAL.destination}'`);
    const { session_handle } = await ask(bus, 'CreateSession', 'a{sv}', [{ session_handle_token: id }]);
    const shortcut = {
      description: `Oskavel: Ctrl+Shift+${letter}`,
      preferred_trigger: `CTRL+SHIFT+${letter.toLowerCase()}`,
    };
    await ask(bus, 'BindShortcuts', 'oa(sa{sv})sa{sv}', [session_handle, [[id, shortcut]], '', {}]);
  } catch (error) {
    close();
    throw error;
  }
  bus.connection.on('message', ({ member, body }) => member === 'Activated' && body?.[1] === id && onPress());
  return close;
}

/** A portal answers a call at once, and sends its outcome later as a signal. We make one call at a time. */
function ask(bus: MessageBus, member: string, signature: string, body: unknown[]): Promise<Record<string, unknown>> {
  return new Promise((resolve, reject) => {
    bus.connection.on('message', function onOutcome(message: Message) {
      if (message.member !== 'Response') return;
      bus.connection.off('message', onOutcome);
      const [status, results] = message.body as [number, Record<string, unknown>];
      if (status === GRANTED) resolve(results);
      else reject(new Error('The desktop has refused the shortcut'));
    });
    bus.invoke({ ...PORTAL, member, signature, body }).catch(reject);
  });
}
