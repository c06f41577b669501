// The workflows that can be run by name: the built-in ones, and over them the user's. The folders are read once.

import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SavedWorkflow } from '#bridge';
import { perRun } from '#platform';
import { isDirectorySafe, resourcePath, userDataPath, writeFileAtomic } from '#services/base';
import { parseWorkflowScript } from '../script/parse';

/**
 * Counts before a device name is replaced or a number added, so a file name can be a little
 * longer.
 */
const MAX_SLUG_LENGTH = 100;
/** Windows takes these for devices, whatever ending they have. */
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)$/;

interface LibraryWorkflow extends SavedWorkflow {
  source: string;
}

type Library = Map<string, LibraryWorkflow>;

/**
 * Keeps the promise and not the finished map, so calls that come during the first load share it.
 */
const state = perRun<{ library?: Promise<Library> }>(() => ({}));

export async function getWorkflow(name: string): Promise<LibraryWorkflow | undefined> {
  return (await library()).get(name);
}

/**
 * Sorts a fresh array, so the order inside the map is left alone.
 */
export async function listWorkflows(): Promise<LibraryWorkflow[]> {
  return [...(await library()).values()].sort((a, b) => a.name.localeCompare(b.name));
}

/** Replaces the user's workflow of the same name, and no other file. */
export async function saveUserWorkflow(source: string): Promise<LibraryWorkflow> {
  // Load and parse come first: if either fails, nothing has been written. The map is the shared
  // one, so the entry set below is found by the next getWorkflow without reading the folders
  // again.
  const entries = await library();
  const { name, description } = (await parseWorkflowScript(source)).meta;
  // freeFilePath lists this folder and would throw if it were missing.
  mkdirSync(userFolder(), { recursive: true });
  const earlier = entries.get(name);
  // A built-in workflow of the same name keeps its file. The user's version gets a new one and
  // lies over it in the map.
  const filePath = earlier?.origin === 'user' ? earlier.filePath : freeFilePath(name);
  writeFileAtomic(filePath, source);
  const entry: LibraryWorkflow = { name, description, origin: 'user', filePath, source };
  entries.set(name, entry);
  return entry;
}

/** A load that failed is tried again by the next call. */
function library(): Promise<Library> {
  const current = state();
  // Assigned before anything is awaited, so two early calls cannot start two loads. The error is
  // thrown on, so those already waiting see the failure while the next call starts afresh.
  current.library ??= initializeWorkflowLibrary().catch((error) => {
    current.library = undefined;
    throw error;
  });
  return current.library;
}

async function initializeWorkflowLibrary(): Promise<Library> {
  const builtIn = await scanDir(resourcePath('workflows'), 'builtin');
  mkdirSync(userFolder(), { recursive: true });
  // In a Map the later entry wins, so the user's must follow the built-in ones. Of two user files
  // with the same name, the one read last counts.
  const entries = new Map([...builtIn, ...(await scanDir(userFolder(), 'user'))].map((entry) => [entry.name, entry]));
  console.log(`[workflow-library] loaded ${entries.size} workflows`);
  return entries;
}

async function scanDir(dir: string, origin: LibraryWorkflow['origin']): Promise<LibraryWorkflow[]> {
  const entries: LibraryWorkflow[] = [];
  // A folder that does not exist counts as empty.
  for (const file of isDirectorySafe(dir) ? readdirSync(dir, { withFileTypes: true }) : []) {
    if (!file.isFile() || !/\.js$/i.test(file.name)) continue;
    const filePath = join(dir, file.name);
    try {
      // A byte order mark in front of the first line would keep the parser from finding a
      // declaration there.
      const source = readFileSync(filePath, 'utf8').replace(/^\uFEFF/, '');
      const { name, description } = (await parseWorkflowScript(source)).meta;
      entries.push({ name, description, origin, filePath, source });
    } catch (error) {
      // Caught for each file, so one that cannot be read or parsed costs only itself.
      console.error(`[workflow-library] failed to load ${filePath}:`, error);
    }
  }
  return entries;
}

function freeFilePath(name: string): string {
  // "Fix bugs!" becomes "fix-bugs". A name without any Latin letter or digit becomes "workflow".
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? ['workflow'];
  const slug = words.join('-').slice(0, MAX_SLUG_LENGTH).replace(DEVICE_NAME, 'workflow-$&');
  // Read from the disk and not from the map, so files that failed to load are not overwritten
  // either. Lower case, because "Fix-Bugs.JS" and "fix-bugs.js" are one file where case does not
  // count.
  const taken = new Set(readdirSync(userFolder()).map((file) => file.toLowerCase()));
  for (let number = 1; ; number++) {
    const file = number === 1 ? `${slug}.js` : `${slug}-${number}.js`;
    if (!taken.has(file)) return join(userFolder(), file);
  }
}

function userFolder(): string {
  return userDataPath('workflows', 'scripts');
}
