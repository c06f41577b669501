// What lets several people install and build in one checkout at the same time.

import { createHash, randomUUID } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ROOT } from './run.js';

const SIGN_OF_LIFE_MS = 10_000;

export function fingerprint(...inputs) {
  return inputs.reduce((hash, input) => hash.update(input), createHash('sha256')).digest('hex');
}

/** The text of a file, or "" when there is none. */
export function readIfThere(path) {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (error.code === 'ENOENT') return '';
    throw error;
  }
}

/** A reader finds the old content or the new, never a part of it. */
export function writeWhole(path, contents) {
  renameSync(writeBeside(path, contents), path);
}

function writeBeside(path, contents) {
  const draft = `${path}.${randomUUID()}`;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(draft, contents);
  return draft;
}

/** Says every few seconds that `work` is still going on. */
export async function showingLife(activity, work) {
  const start = Date.now();
  const report = () => console.log(`Still ${activity} (${Math.round((Date.now() - start) / 1000)} s)…`);
  const timer = setInterval(report, SIGN_OF_LIFE_MS);
  try {
    return await work();
  } finally {
    clearInterval(timer);
  }
}

/** Runs `work` while no other process runs work of that name. The lock of a process that has died is taken over. */
export async function alone(name, work) {
  const lock = join(ROOT, 'dist', `.${name}.lock`);
  await showingLife(`waiting for the ${name} that holds ${lock}`, async () => {
    while (!takeLock(lock)) await sleep(100);
  });
  try {
    return await work();
  } finally {
    rmSync(lock, { force: true });
  }
}

function takeLock(lock) {
  const holder = Number(readIfThere(lock));
  if (holder && isAlive(holder)) return false;
  // Read again: the holder may have ended in good order just now, and the lock be somebody else's already.
  if (holder && Number(readIfThere(lock)) === holder) rmSync(lock, { force: true });
  // A link is refused where the name is taken, and appears with its content.
  const draft = writeBeside(lock, String(process.pid));
  try {
    linkSync(draft, lock);
    return true;
  } catch (error) {
    if (error.code === 'EEXIST') return false;
    throw error;
  } finally {
    rmSync(draft);
  }
}

function isAlive(pid) {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return error.code === 'EPERM';
  }
}
