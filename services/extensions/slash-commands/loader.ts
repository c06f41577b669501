// Keeps the slash commands in memory, in step with the user's folder and the enabled plugins.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { type Off, type SlashCommand, slash } from '#bridge';
import { perRun } from '#platform';
import {
  copyMissingTree,
  type FolderChange,
  ifReadable,
  push,
  resourcePath,
  userDataPath,
  watchFolder,
} from '#services/base';
import { enabledPluginRoots, subscribeToPluginChanges } from '../plugins/loader';
import { LOG_TAG, parseSlashFile, readSlashFolder } from './command-files';

const FOLDER_NAME = 'slash-commands';
const WRITE_STABLE_MS = 150;

const loader = perRun(() => ({
  commands: new Map<string, SlashCommand>(),
  pluginCommands: new Map<string, SlashCommand>(),
  /** Empty while the loader is not running. */
  stoppers: [] as Off[],
}));

/** Installs the shipped commands that the user's folder lacks, loads the folder and follows it. */
export function initializeSlashCommandLoader(): void {
  const { commands, pluginCommands, stoppers } = loader();
  if (stoppers.length > 0) return;
  const folder = userDataPath(FOLDER_NAME);
  mkdirSync(folder, { recursive: true });
  copyMissingTree(resourcePath(FOLDER_NAME), folder, LOG_TAG);
  try {
    for (const command of readSlashFolder(folder)) commands.set(command.name, command);
  } catch (error) {
    console.error(`${LOG_TAG} initial scan failed:`, error);
  }
  const onReady = () =>
    console.log(`${LOG_TAG} watching ${folder} (${commands.size} user, ${pluginCommands.size} plugin)`);
  stoppers.push(
    watchFolder(folder, { logTag: LOG_TAG, stableMs: WRITE_STABLE_MS, onReady, onChange: followChange }),
    subscribeToPluginChanges(rescanPluginCommands),
  );
  rescanPluginCommands();
}

export function shutdownSlashCommandLoader(): void {
  const { commands, pluginCommands, stoppers } = loader();
  for (const stop of stoppers.splice(0)) stop();
  commands.clear();
  pluginCommands.clear();
}

/** By name, hidden ones included. */
export function listSlashCommands(): SlashCommand[] {
  const { commands, pluginCommands } = loader();
  return [...commands.values(), ...pluginCommands.values()].sort((a, b) => a.name.localeCompare(b.name));
}

/** In any letter case. The user's command goes before a plugin's of the same name. */
export function getSlashCommand(name: string): SlashCommand | undefined {
  const key = name.toLowerCase();
  return loader().commands.get(key) ?? loader().pluginCommands.get(key);
}

function followChange(change: FolderChange, path: string): void {
  if (change === 'unlink' && dropCommandsOf(path)) broadcast();
  if (change !== 'add' && change !== 'change') return;
  const command = parseSlashFile(path);
  // A file that is broken for the moment keeps the command it had.
  if (!command) return;
  dropCommandsOf(path);
  loader().commands.set(command.name, command);
  broadcast();
}

/** Answers whether there were any. */
function dropCommandsOf(path: string): boolean {
  const { commands } = loader();
  const dropped = [...commands.values()].filter(({ filePath }) => filePath === path);
  for (const { name } of dropped) commands.delete(name);
  return dropped.length > 0;
}

function rescanPluginCommands(): void {
  const { pluginCommands } = loader();
  pluginCommands.clear();
  for (const { pluginId, rootPath } of enabledPluginRoots()) {
    // Most plugins bring no commands, and have no such folder.
    for (const command of ifReadable(() => readSlashFolder(join(rootPath, FOLDER_NAME))) ?? []) {
      const name = `${pluginId}:${command.name}`;
      pluginCommands.set(name, { ...command, name, source: 'plugin', pluginId });
    }
  }
  broadcast();
}

function broadcast(): void {
  push(slash.onChanged, listSlashCommands());
}
