// The tray icon is drawn by the program that comes with `systray2`, which reads and writes lines of JSON. Tried on
// Linux only. The package's own wrapper is not used: it prefers a ./traybin in the working directory to its own, and
// the working directory is a workspace, where a sandboxed command could put one.

import { chmod, readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Tray, TrayEntry, Windows } from './contract';
import { type Helper, startHelper } from './helper-process';
import { hasTrayHost } from './session-bus';

const PROGRAMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'tray_darwin_release',
  win32: 'tray_windows_release.exe',
};

export function createTray(windows: Windows): Tray {
  let helper: Helper | undefined;
  /** Absent while no icon is wanted. */
  let menu: TrayEntry[] | undefined;

  function onLine(line: string): void {
    const { type, __id } = JSON.parse(line);
    const entry = menu?.[__id - 1];
    if (type === 'clicked' && typeof entry === 'object') entry.click();
  }

  return {
    async create({ icon, tooltip, menu: first }) {
      if (!windows.canOpen()) throw new Error('the program has no window of its own');
      menu = first;
      if (process.platform === 'linux' && !(await hasTrayHost())) throw new Error('this desktop has no tray');
      const image = await readIcon(icon);
      helper = await startHelper(await trayProgram(), [], onLine);
      // The menu may have changed meanwhile, or the icon been destroyed.
      if (menu) helper.write(JSON.stringify({ icon: image, title: '', tooltip, items: menu.map(toItem) }));
      else helper.stop();
    },
    exists: () => helper?.isRunning() ?? false,
    setMenu(next) {
      menu &&= next;
      for (const [index, entry] of next.entries()) {
        if (entry === 'separator') continue;
        helper?.write(JSON.stringify({ type: 'update-item', item: toItem(entry, index), seq_id: -1 }));
      }
    },
    destroy() {
      menu = undefined;
      helper?.write(JSON.stringify({ type: 'exit' }));
      helper?.stop();
    },
  };
}

function toItem(entry: TrayEntry, index: number) {
  if (entry === 'separator') return { __id: index + 1, title: '<SEPARATOR>' };
  return { __id: index + 1, title: entry.hint ? `${entry.label} (${entry.hint})` : entry.label, enabled: true };
}

async function trayProgram(): Promise<string> {
  const name = PROGRAMS[process.platform] ?? 'tray_linux_release';
  const path = createRequire(import.meta.url).resolve(`systray2/traybin/${name}`);
  // It is published without the right to run. Where that cannot be changed, starting it gives the reason.
  await chmod(path, 0o755).catch(() => {});
  return path;
}

/** In base64. The tray scales the image itself. */
async function readIcon(path: string): Promise<string> {
  const png = await readFile(path).catch(() => Buffer.alloc(0));
  return (process.platform === 'win32' ? toIco(png) : png).toString('base64');
}

/** An icon file of one 256 by 256 image, which may be a PNG as it stands. */
function toIco(png: Buffer): Buffer {
  const header = Buffer.from([0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 1, 0, 32, 0, 0, 0, 0, 0, 22, 0, 0, 0]);
  header.writeUInt32LE(png.length, 14);
  return Buffer.concat([header, png]);
}
