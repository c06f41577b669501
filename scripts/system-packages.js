// Installs the Linux packages that are missing where that is allowed, and otherwise says how.

import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { findBrowser } from '../platform/find-browser.js';
import { run } from './run.js';

const LIBRARY_CACHE = '/etc/ld.so.cache';

/** Debian package: the command or library by which we know that it is there. */
export const TO_COMPILE = { python3: 'python3', make: 'make', 'g++': 'g++' };
export const TO_RUN = {
  chromium: 'a browser',
  bubblewrap: 'bwrap',
  'libayatana-appindicator3-1': 'appindicator3.so.1',
};
export const TO_TEST = {
  ...TO_RUN,
  git: 'git',
  zsh: 'zsh',
  less: 'less',
  xvfb: 'Xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  procps: 'ps',
  dbus: 'dbus-daemon',
  'gnome-keyring': 'gnome-keyring-daemon',
  'haskell-gtk-sni-tray-utils': 'gtk-sni-tray-standalone',
};
/** The tests do without it, but take longer. Not every system has it, and one unknown name stops a whole installation. */
export const TO_TEST_QUICKLY = { 'chromium-headless-shell': 'chromium-headless-shell' };

/** @param {Record<string, string>} packages */
export async function installSystemPackages(packages) {
  const missing = Object.keys(packages).filter((name) => isMissing(name, packages[name]));
  if (missing.length === 0) return;
  if (process.getuid?.() === 0 && isOnPath('apt-get') && (await aptInstall(missing))) return;
  console.log(
    isOnPath('apt-get')
      ? `Some system packages are missing. Run: sudo apt-get install ${missing.join(' ')}`
      : `Some programs are missing. Install with your system's package manager: ${missing.join(' ')}`,
  );
}

function isMissing(name, command) {
  if (name === 'chromium') return !findBrowser();
  if (process.platform !== 'linux') return false;
  if (!command.includes('.so.')) return !isOnPath(command);
  return existsSync(LIBRARY_CACHE) && !readFileSync(LIBRARY_CACHE).includes(command);
}

function isOnPath(command) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, command)));
}

async function aptInstall(packages) {
  console.log(`Installing ${packages.join(', ')}…`);
  await run('apt-get', ['update', '-qq']);
  return run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', '-o=Dpkg::Use-Pty=0', ...packages], {
    DEBIAN_FRONTEND: 'noninteractive',
  });
}
