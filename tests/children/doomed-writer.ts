// Saves messages with documents until it is killed, or kills itself in the middle of building the search index.

import { writeSync } from 'node:fs';
import { installDesktop } from '#platform';
import { backfillSessionsFts } from '#services/conversations';
import { getDb } from '#services/db';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { newDocument, newTask, say } from '../kit/transcripts';

const [userData = '', work] = process.argv.slice(2);
installDesktop(createFakeDesktop(userData));

if (work === 'rebuild') {
  // The rebuild trims each message, after it has indexed the titles.
  getDb().function('trim', { varargs: true }, () => process.kill(process.pid, 'SIGKILL'));
  backfillSessionsFts();
} else {
  const task = newTask();
  // Each saved id is reported on a pipe of its own. That fails once the test is gone, which ends the loop.
  for (;;) writeSync(3, `${say(task, 'Two documents', { documents: [newDocument(), newDocument()] }).id}\n`);
}
