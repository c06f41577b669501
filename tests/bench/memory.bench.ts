// Every operation on memories scans their files first: what that costs with 500 of them.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installDesktop } from '#platform';
import { serializeFrontMatter, userDataPath } from '#services/base';
import { addMemory, buildMemoryBlock, listMemoryFiles } from '#services/conversations';
import { closeDb, getDb } from '#services/db';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';

installDesktop(createFakeDesktop(tempFolder()));
// Opens the database ahead of time, so that this does not count in the first listing.
getDb();
const folder = userDataPath('oskavel-memory', '__global__');
mkdirSync(folder, { recursive: true });
for (let i = 0; i < 500; i++) {
  // The name goes into both the front matter and the file's name, so the two agree.
  const data = { name: `fact_${i}`, description: `Fact ${i}`, metadata: { type: 'user' } };
  writeFileSync(join(folder, `${data.name}.md`), serializeFrontMatter(data, `Some words on fact ${i}. `.repeat(12)));
}

// The order matters: the first listing must have no earlier one to profit from, and the addition
// comes last because it would change the number of files for the others.
figure('first listing of 500 memories', (await measure(listMemoryFiles)).ms, 'ms');
figure('prompt block of 500 memories', (await measure(buildMemoryBlock)).ms, 'ms');
figure('adding to 500 memories', (await measure(() => addMemory('One more'))).ms, 'ms');
closeDb();
