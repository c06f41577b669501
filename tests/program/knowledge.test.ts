// Documents in the real program, with the tiny model in place of the real one.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { conversation, DEFAULT_EMBEDDER_ID, type IngestFile, persistence, rag } from '#bridge';
import { notesOf } from '#tests/library';
import { installTinyModel } from '#tests/tiny-model';
import { useView } from '#tests/view';

const KILLS = 2;
const INGEST_WAIT = { timeout: 100_000 };

const view = useView({ page: new URL('./turns.test-page.tsx', import.meta.url) });
beforeAll(() => installTinyModel(view.userData));
beforeEach(() => view.open());

const newCollection = async () =>
  (await view.call(rag.collection.create, { name: 'Notes', embedderId: DEFAULT_EMBEDDER_ID })).id;
const documentsOf = (collectionId: string) => view.call(rag.document.list, collectionId);
const search = (collectionId: string, query: string) =>
  view.call(rag.query.run, { query, collectionIds: [collectionId] });
/**
 * The function runs in the back end and can't see variables of the test, so the statement is
 * passed along as an argument. Each row comes back as an array.
 */
const rowsOf = (sql: string) => view.inBackEnd(({ db }, sql) => db.getDb().prepare(sql).raw().all(), sql);

async function collectionOf(file: IngestFile): Promise<string> {
  const id = await newCollection();
  await view.call(rag.document.ingest, id, [file]);
  await expect.poll(() => documentsOf(id), INGEST_WAIT).toMatchObject([{ status: 'ready' }]);
  return id;
}

test('text is cut into chunks and found by its meaning, also in a restored backup', async () => {
  // A paragraph with its blank line has 295 characters, and five make 1475. Each chunk holds two
  // of them and starts one after the last, so neighbours overlap by a paragraph: 0-590, then
  // 295-885.
  const paragraphs = await collectionOf({ name: 'a.txt', text: `${'x'.repeat(293)}\n\n`.repeat(5) });
  const ranges = await rowsOf(`SELECT start_offset || '-' || end_offset FROM rag_chunks`);
  expect(ranges.join(' ')).toBe('0-590 295-885 590-1180 885-1475');

  const text = 'The automobile parked outside'.padEnd(60, ' and so on');
  const parked = await collectionOf({ name: 'b.txt', text });
  // The word "car" isn't in the text, so the word search finds nothing and the one hit must come
  // from the vectors.
  const found = { lexHits: 0, vecHits: 1, results: [{ text, scores: { fused: 1 / 61, vec: expect.closeTo(0, 3) } }] };
  expect(await search(parked, 'car')).toMatchObject(found);

  // The gap in the row ids must outlast the backup, since the vectors are tied to them.
  await view.call(rag.collection.delete, paragraphs);
  const backup = await view.call(persistence.createBackup);
  // Deleted after the backup was made, so the search below can succeed only if the restore brings
  // back the text and its vector.
  await view.call(rag.collection.delete, parked);
  await view.call(persistence.restoreFromBackup, backup.path);
  expect(await search(parked, 'car')).toMatchObject(found);
});

test('a large attachment reaches the model, for as long as any task has it', async () => {
  const odd = 'The keeper of the lighthouse hid the key under a turnip.';
  // A paragraph has 762 characters, so the filler has 304,800, and it stands on both sides of the
  // odd sentence. Cutting the file at either end would not keep that sentence, so it has to be
  // found by search.
  const filler = `${'Nothing of note happened on this day. '.repeat(20)}\n\n`.repeat(400);
  const filePath = join(view.workspace, 'diary.txt');
  writeFileSync(filePath, `${filler}${odd}\n\n${filler}`);
  const { model } = view.provider;
  const { id } = await view.call(conversation.create, model);

  /** Like the interface, it hears only of a job that it knows. */
  const attach = () =>
    view.page.evaluate(
      async (input) => {
        const answer = await window.api.rag.autoAttach(input);
        // The job's id is known only from the answer, so the listener is added after it and passes
        // over other jobs. An error also resolves, so that the comparison below shows the phase.
        return new Promise((resolve) =>
          window.api.rag.document.onProgress(({ jobId, phase }) => {
            if (answer.success && jobId === answer.data.jobId && /ready|error/.test(phase)) resolve(phase);
          }),
        );
      },
      { conversationId: id, filePath, displayName: 'diary.txt' },
    );
  async function systemPromptOf(conversationId: string) {
    view.provider.script('Under a turnip.');
    const request = { conversationId, model, content: 'Tell me where the keeper hid it.' };
    await view.page.evaluate((request) => window.api.chat.send(request), request);
    // The first message is the system prompt of the latest request, which is where the passages
    // found for the question are expected.
    return view.provider.chats.at(-1)?.messages[0]?.content;
  }

  // The second attachment of the same file to the same task must also end as ready.
  expect([await attach(), await attach()]).toEqual(['ready', 'ready']);
  expect(await systemPromptOf(id)).toContain(odd);

  // The fork shares the attachment. Deleting the first task must leave it in place, because the
  // fork still needs it.
  const { conversationId: fork } = await view.call(conversation.fork, id);
  await view.call(conversation.delete, id);
  expect(await systemPromptOf(fork)).toContain(odd);
  await view.call(conversation.delete, fork);
  // The collection keeps the id of the first task in its name, even while the fork is its last
  // holder. It may go some time after the deletion, hence the wait.
  await expect
    .poll(() => view.call(rag.collection.list), INGEST_WAIT)
    .not.toContainEqual(expect.objectContaining({ name: `__auto:${id}` }));
});

test('a kill in the middle of an ingest leaves a sound index', async () => {
  for (let kill = 0; kill < KILLS; kill++) {
    const id = await newCollection();
    await view.call(rag.document.ingest, id, [notesOf(2000)]);
    // The count comes back as a row within a list, such as [[750]], which Number reads through its
    // text as 750. Collections of earlier rounds stay, so it counts one collection.
    const stored = async () => Number(await rowsOf(`SELECT count(*) FROM rag_chunks WHERE collection_id = '${id}'`));
    // The first kill waits for more than 0 chunks and the second for more than 750, so they strike
    // at different depths of the 2000.
    await expect.poll(stored, INGEST_WAIT).toBeGreaterThan((1500 * kill) / KILLS);
    await view.restart('kill');

    // On a busy machine the ingest may have won the race.
    const outcome = [(await documentsOf(id)).map((held) => held.statusDetail ?? held.status).join(), await stored()];
    // An interrupted document must have no chunks left, and a finished one all 2000. Any count
    // between them would mean a half-stored document.
    expect([
      ['interrupted', 0],
      ['ready', 2000],
    ]).toContainEqual(outcome);
    const chunks = await rowsOf('SELECT rowid FROM rag_chunks ORDER BY 1');
    // Vectors are tied to chunks by row id alone, so both lists must match exactly, with no orphan
    // on either side.
    expect(await rowsOf('SELECT chunk_rowid FROM rag_chunk_vec ORDER BY 1')).toEqual(chunks);
    await view.inBackEnd(({ db }) => {
      // With rank 1, FTS5 also compares the index with the table it draws on, and the statement
      // fails if they differ.
      db.getDb().exec("INSERT INTO rag_chunks_fts (rag_chunks_fts, rank) VALUES ('integrity-check', 1)");
    });
  }
});
