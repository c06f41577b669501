import dbus from 'dbus-native';
import { expect, onTestFinished } from 'vitest';
import { startSessionBus, stopDaemon } from './session-bus';
import type { Display } from './windowed';

const WATCHER = 'org.kde.StatusNotifierWatcher';

type MenuNode = [id: number, properties: { label?: string }, children: MenuNode[]];

/** A real panel with a tray in the display's top left corner, until the test ends. A program with `env` finds it. */
export async function startTrayHost(display: Display) {
  const { env, startDaemon } = await startSessionBus(display.env.DISPLAY);
  const bus = dbus.sessionBus({ busAddress: env.DBUS_SESSION_BUS_ADDRESS, plainValues: true });
  onTestFinished(() => void bus.connection.end());
  const watcher = () => bus.proxy(WATCHER, '/StatusNotifierWatcher');
  // The panel is not what is tested, and once in a long while it never comes up.
  await startPanel().catch(startPanel).catch(startPanel);

  async function startPanel(): Promise<void> {
    const panel = await startDaemon('gtk-sni-tray-standalone', ['--watcher', '--top', '--beginning', '--size', '30']);
    try {
      await expect.poll(async () => (await watcher()).$props.IsStatusNotifierHostRegistered).toBe(true);
    } catch (error) {
      await stopDaemon(panel);
      throw error;
    }
  }

  /** The labels of the one icon's menu, without separators. Empty while there is no icon. */
  async function labels(): Promise<string[]> {
    const [icon] = await (await watcher()).$props.RegisteredStatusNotifierItems;
    if (!icon) return [];
    const item = await bus.proxy(icon, await (await watcher()).GetObjectPathForItemName(icon));
    const menu = await bus.proxy(icon, await item.$props.Menu);
    const [, [, , entries]]: [number, MenuNode] = await menu.GetLayout(0, 1, []);
    return entries.filter(([, properties]) => !('type' in properties)).map(([, { label = '' }]) => label);
  }

  /** Opens the menu with the mouse, and chooses the entry with the keys. */
  async function choose(label: string): Promise<void> {
    await expect.poll(labels).toContain(label);
    const steps: string[] = Array((await labels()).indexOf(label)).fill('Down');
    const shown = () =>
      display.xdotool('search', '--onlyvisible', '--class', 'gtk-sni-tray').then((ids) => ids.split('\n').length);
    const before = await shown();
    await display.xdotool('mousemove', '15', '15', 'click', '3');
    await expect.poll(shown).toBeGreaterThan(before);
    await display.xdotool('key', 'Home', ...steps, 'Return');
  }

  return { env, labels, choose };
}
