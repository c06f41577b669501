// Plain JavaScript without dependencies, because the set-up script uses it before anything is installed.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

const COMMANDS = [
  'google-chrome',
  'google-chrome-stable',
  'chromium',
  'chromium-browser',
  'microsoft-edge',
  'brave-browser',
];
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PROGRAMS = [
  'Google/Chrome/Application/chrome.exe',
  'Chromium/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'BraveSoftware/Brave-Browser/Application/brave.exe',
];

/**
 * The browser that `OSKAVEL_BROWSER` names, or else the installed Chrome, Chromium, Edge or Brave.
 * @returns {string | undefined} the path of its executable
 */
export function findBrowser() {
  const named = process.env.OSKAVEL_BROWSER;
  return (named ? [named] : usualPlaces()).find((path) => existsSync(path));
}

function usualPlaces() {
  const { env, platform } = process;
  if (platform === 'win32')
    return within([env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA], WINDOWS_PROGRAMS);
  if (platform !== 'darwin') return within(env.PATH?.split(delimiter) ?? [], COMMANDS);
  const programs = MAC_APPLICATIONS.map((name) => `${name}.app/Contents/MacOS/${name}`);
  return within(['/Applications', join(homedir(), 'Applications')], programs);
}

/**
 * @param {(string | undefined)[]} folders
 * @param {string[]} names
 */
function within(folders, names) {
  return names.flatMap((name) => folders.flatMap((folder) => (folder ? [join(folder, name)] : [])));
}
