/*
 * Runs swapDatabaseFile on real files in a temporary folder, then compares what the folder holds,
 * names and contents together. prepare writes the files of BEFORE and hands back the swap, a
 * reader of the folder and the undo spy. A test then makes one step fail and checks the way back.
 */
import * as fs from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import * as atomicFile from '#services/base';
import { tempFolder } from '#tests/temp';
import { swapDatabaseFile } from './file-swap';

// Keeps the real functions but lets a test replace one, which the exports of a built-in module do
// not otherwise allow.
vi.mock('node:fs', { spy: true });

const BEFORE = { db: 'old', 'db-wal': 'old log', 'db-shm': 'old index', staged: 'new' };

function prepare(finish: (path: string) => void = () => {}) {
  const folder = tempFolder();
  const at = (name: string) => join(folder, name);
  for (const [name, text] of Object.entries(BEFORE)) fs.writeFileSync(at(name), text);
  const names = { path: at('db'), staged: at('staged'), keptAs: at('kept'), rejectedAs: at('rejected') };
  const undo = vi.fn();
  return {
    undo,
    swap: () => swapDatabaseFile({ operation: 'Swap', ...names, finish: () => finish(names.path), undo }),
    files: () => Object.fromEntries(fs.readdirSync(folder).map((name) => [name, fs.readFileSync(at(name), 'utf8')])),
  };
}

function fail(): never {
  throw new Error('refused');
}

/**
 * Goes by the name a file is moved from, not its target. Other moves go through, so the way back
 * can still work.
 */
function failRenameOf(name: string) {
  vi.spyOn(atomicFile, 'renameWithRetry').mockImplementation((from, to) =>
    basename(from) === name ? fail() : fs.renameSync(from, to),
  );
}

test('the old file is kept with its sidecars, also where there are no hard links', () => {
  // One refused link is enough to send keepAs to its copy.
  vi.mocked(fs.linkSync).mockImplementationOnce(fail);
  const { swap, files } = prepare();
  swap();
  expect(files()).toEqual({ db: 'new', kept: 'old', 'kept-wal': 'old log', 'kept-shm': 'old index' });
});

test.each(['db-wal', 'db-shm', 'staged'])('when %s cannot be moved, everything is put back', (name) => {
  const { swap, files, undo } = prepare();
  failRenameOf(name);
  // The way back removes the kept name, so the message points at db itself.
  expect(swap).toThrow(/^Swap failed\. Original files retained at .*db: refused$/);
  expect(files()).toEqual(BEFORE);
  expect(undo).toHaveBeenCalledOnce();
});

test('a new file that is rejected leaves with its own log', () => {
  const { swap, files } = prepare((path) => {
    fs.writeFileSync(`${path}-wal`, 'new log');
    fail();
  });
  expect(swap).toThrow('refused');
  // toEqual treats undefined as absent, so this says the staged file is gone.
  expect(files()).toEqual({ ...BEFORE, staged: undefined, rejected: 'new', 'rejected-wal': 'new log' });
});

test('when the way back fails too, the old files stay together and the message says where', () => {
  const { swap, files, undo } = prepare(fail);
  failRenameOf('kept');
  expect(swap).toThrow(/retained at .*kept: refused$/);
  // A partial match, because the rejected name exists by now as well. The failed rename ends the
  // way back, so the sidecars stay beside kept.
  expect(files()).toMatchObject({ db: 'new', kept: 'old', 'kept-wal': 'old log' });
  expect(undo).not.toHaveBeenCalled();
});
