import type { Off } from '#bridge';
import type { Shortcuts, Windows } from '../contract';
import { isX11Session } from '../x11';
import { bindOnMacOs } from './macos';
import { bindOnWayland } from './wayland';
import { bindOnWindows } from './windows';
import { bindOnX11 } from './x11';

/** Binds a capital letter with Shift and Control (Command on macOS). Rejects when the system refuses. */
type Bind = (letter: string, onPress: () => void) => Promise<Off>;

export function createShortcuts(windows: Windows): Shortcuts {
  const bindings: Promise<Off | undefined>[] = [];
  return {
    async register(accelerator, onPress) {
      const letter = /\+([A-Z])$/.exec(accelerator)?.[1];
      // In the address mode we could not show or hide the page, and would take the keys from others for nothing.
      if (!letter || !windows.canOpen()) return false;
      const binding = systemBind()(letter, onPress).catch(() => undefined);
      bindings.push(binding);
      return (await binding) !== undefined;
    },
    unregisterAll() {
      for (const binding of bindings.splice(0)) void binding.then((unbind) => unbind?.());
    },
  };
}

function systemBind(): Bind {
  if (process.platform === 'win32') return bindOnWindows;
  if (process.platform === 'darwin') return bindOnMacOs;
  return isX11Session() ? bindOnX11 : bindOnWayland;
}
