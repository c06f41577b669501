// The steps of a backup or restore that take seconds on a large database. One thread does one job.

import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3-multiple-ciphers';
import type { BackupJob, BackupJobAnswer } from '#bridge';

/** An empty file passes SQLite's own check, so a backup must also have the tables of every Oskavel database. */
const BASELINE_TABLES = ['conversations', 'messages', 'events'];

function run(job: BackupJob): void {
  // A reader could not remove the sidecars it makes, so only the live database is opened as one.
  const db = new Database(job.path, { fileMustExist: true, readonly: job.kind === 'snapshot' });
  try {
    if (job.passphrase !== null) db.key(Buffer.from(job.passphrase));
    if (job.kind === 'snapshot') snapshot(db, job.target);
    else if (job.kind === 'rekey') rekey(db, job.newPassphrase);
    else if (!isSound(db)) throw new Error(job.failure);
  } finally {
    db.close();
  }
}

/** One read transaction, which writers neither wait for nor restart. The copy keeps the key and every rowid. */
function snapshot(db: Database.Database, target: string): void {
  // The copy is built afresh, so a damaged page of long text would come out as a sound page of garbage.
  if (db.pragma('quick_check(1)', { simple: true }) !== 'ok') throw new Error('Database integrity check failed');
  db.prepare('VACUUM INTO ?').run(target);
}

function rekey(db: Database.Database, passphrase: string | null): void {
  db.pragma('journal_mode = DELETE');
  db.rekey(Buffer.from(passphrase ?? ''));
}

function isSound(db: Database.Database): boolean {
  try {
    const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
    return (
      BASELINE_TABLES.every((table) => tables.includes(table)) &&
      db.pragma('integrity_check(1)', { simple: true }) === 'ok'
    );
  } catch {
    return false;
  }
}

const answer: BackupJobAnswer = {};
try {
  run(workerData);
} catch (error) {
  // Thrown out of the thread, an SQLite error would arrive without its message.
  answer.error = error instanceof Error ? error.message : String(error);
}
parentPort?.postMessage(answer);
