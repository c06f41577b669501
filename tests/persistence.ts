// Sample rows and ways of looking at database files, for the tests of backups, restores and encryption.

import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { closeDb, dbPath, getDb, transaction } from '#services/db';

export const SAMPLE_TEXT = 'the heron waits by the weir';

export function addTask(id: string, messages = 3, text = SAMPLE_TEXT): void {
  transaction((db) => {
    db.prepare("INSERT INTO conversations (id, model, created_at, updated_at) VALUES (?, 'm', 1, 1)").run(id);
    const insert = db.prepare(
      "INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES (?, ?, 'user', ?, ?)",
    );
    for (let index = 0; index < messages; index++) insert.run(`${id}-${index}`, id, text, index);
  });
}

export function taskIds(): string[] {
  return getDb().prepare<[], string>('SELECT id FROM conversations ORDER BY rowid').pluck().all();
}

/** Closes the database and overwrites the page at which the messages begin. */
export function damageDatabase(): void {
  const page = getDb().prepare<[], number>("SELECT rootpage FROM sqlite_master WHERE name = 'messages'").pluck().get()!;
  const size = getDb().pragma('page_size', { simple: true }) as number;
  closeDb();
  writeFileSync(dbPath(), readFileSync(dbPath()).fill(0xa5, (page - 1) * size, page * size));
}

/** The files below a folder, by relative path, with times and random ids in their names replaced by "*". */
export function filesIn(folder: string, containing = ''): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => statSync(join(folder, name)).isFile())
    .filter((name) => !containing || readFileSync(join(folder, name)).includes(containing))
    .map((name) => name.replace(/\d{4}-\d\d-\d\d(T[\d-]+Z(-\w{8})?)?|\w{8}(-\w{4}){3}-\w{12}/, '*'))
    .sort();
}
