// What a first start pays for the schema, and what the foreign keys cost when a task is deleted.

import { installDesktop } from '#platform';
import { closeDb, getDb } from '#services/db';
import { createFakeDesktop } from '../fakes/desktop';
import { tempFolder } from '../temp';
import { figure, measure } from './figures';

installDesktop(createFakeDesktop(tempFolder()));
// The folder is new, so this first call has to create the database. The statements below then find
// it open.
figure('create a new database', (await measure(getDb)).ms, 'ms');

// The view yields 1 to 2,000 and, being temporary, exists only on this connection. Messages take
// the first 500 numbers, revisions all of them. The revisions belong to an artifact that is not
// tied to the task, so the figure shows what their mere presence costs: 2,000 times 20,000 hex
// digits, about 40 MB.
getDb().exec(`
  CREATE TEMP VIEW numbers AS
    WITH RECURSIVE up (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM up WHERE n < 2000) SELECT n FROM up;
  INSERT INTO conversations (id, model, created_at, updated_at) VALUES ('task', 'model', 0, 0);
  INSERT INTO messages (id, conversation_id, role, content, created_at)
    SELECT n, 'task', 'user', 'Some words.', n FROM numbers LIMIT 500;
  INSERT INTO artifacts (id, source_kind, artifact_type, title, sandbox_policy, created_at, updated_at)
    VALUES ('artifact', 'native', 'code', 'Large', 'text', 0, 0);
  INSERT INTO artifact_revisions (artifact_id, revision, content, content_sha256, size_bytes, actor_kind, created_at)
    SELECT 'artifact', n, hex(randomblob(10000)), hex(randomblob(32)), 20000, 'user', n FROM numbers;
`);
const deletion = await measure(() => getDb().exec("DELETE FROM conversations WHERE id = 'task'"));
figure('delete a task of 500 messages beside 2,000 revisions of 20 KB', deletion.ms, 'ms', 'aim: under 100 ms');
closeDb();
