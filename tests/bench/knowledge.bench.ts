// A library of 100,000 chunks, and what documents cost the event loop. The vectors come from the tiny model.
// With OSKAVEL_REAL_MODEL naming a folder with the real model's files, its speed is measured too.

import { cpSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DEFAULT_EMBEDDER_ID, type IngestProgress, type Request, rag } from '#bridge';
import { installDesktop } from '#platform';
import { errorMessage, parseInWorker } from '#services/base';
import { closeDb, dbPath } from '#services/db';
import { getEmbeddingsService, registerRagHandlers, startVectorBackfill } from '#services/knowledge';
import { hostileDocx, hostilePdf } from '../kit/documents';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { installTinyModel, MODEL_REFS } from '../kit/tiny-model';
import { figure, measure, round } from './figures';

const FILES = 4;
const CHUNKS_PER_FILE = 25_000;
const PAUSE_AIM = 'aim: 100 ms';

const userData = tempFolder();
const desktop = createFakeDesktop(userData);
installDesktop(desktop);
desktop.windows.create({ bridge: true, width: 1280, height: 800 });
installTinyModel(userData);
registerRagHandlers();

/**
 * Turns a failed answer into an exception, so that a step that did not work ends the benchmark
 * instead of being reported as a fast one.
 */
async function call<Args extends unknown[], Data>({ channel }: Request<Args, Data>, ...args: Args): Promise<Data> {
  const answer = await desktop.requests.dispatch(channel, args);
  if (!answer.success) throw new Error(answer.error);
  return answer.data as Data;
}

function write(name: string, content: string | Buffer): string {
  writeFileSync(join(userData, name), content);
  return join(userData, name);
}

/** Answers the error, if any. */
async function ingest(path: string): Promise<string | undefined> {
  // `id` is the collection created further down, so this can be called only once that line has
  // run.
  const { jobId } = await call(rag.document.ingest, id, [{ name: path, path }]);
  for (; ; await sleep(20)) {
    // Only the latest event is looked at. That is enough as long as one document is ingested at a
    // time; with two at once, the end of one could be covered by an event of the other.
    const last = desktop.pushed.at(-1)?.payload as IngestProgress | undefined;
    // The id of the job keeps the final event of the document before from being taken for this
    // one's.
    if (last?.jobId === jobId && (last.phase === 'ready' || last.phase === 'error')) return last.error;
  }
}

/** Almost a chunk's length: common words, and others of a vocabulary of 20,000. */
function paragraph(): string {
  // The third power favours small numbers, so some words are frequent and others rare: 0.5 becomes
  // 0.125 and gives 52500. The finished word is repeated, so it stands there twice.
  const words = () => `${(Math.random() ** 3 * 20_000 + 50_000).toFixed()} `.repeat(2);
  return `${Array.from({ length: 18 }, () => `the dog and a car of it ${words()}in`).join(' ')}\n\n`;
}

const { id } = await call(rag.collection.create, { name: 'Large', embedderId: DEFAULT_EMBEDDER_ID });
const paths = Array.from({ length: FILES }, (_, file) =>
  write(`${file}.txt`, Array.from({ length: CHUNKS_PER_FILE }, paragraph).join('')),
);
const ingesting = await measure(async () => {
  // One after the other, as `ingest` needs it. An error text counts as true and stops the run.
  for (const path of paths) if (await ingest(path)) throw new Error(`${path} was not indexed`);
});
/**
 * Summed from the stored documents, so the labels name the real number of chunks even if the
 * splitting differs from the plan.
 */
const chunks = (await call(rag.document.list, id)).reduce((sum, { chunkCount }) => sum + chunkCount, 0);
const library = `${chunks.toLocaleString('en')} chunks`;
figure(`ingest of ${library}`, ingesting.ms / 1000, 's', `${round(statSync(dbPath()).size / 1e6)} MB`);
figure(`ingest of ${library}, longest pause`, ingesting.longestPauseMs, 'ms', PAUSE_AIM);

// The first query shares no word with the texts, while the second stands literally in each of
// their sentences.
for (const query of ['automobile', 'the dog and a car of']) {
  const { ms } = await measure(() => call(rag.query.run, { query, collectionIds: [id] }));
  figure(`query "${query}" over ${library}`, ms, 'ms', 'aim: under 500 ms');
}
const looking = await measure(async () => {
  // If the search holds up the event loop, the sleep ends late too, so the pause falls within the
  // measurement although the stop is due after 5 ms.
  const stop = startVectorBackfill();
  await sleep(5);
  stop();
});
figure(`look for missing vectors among ${library}, longest pause`, looking.longestPauseMs, 'ms', PAUSE_AIM);

const [docx, pdf] = [write('hostile.docx', await hostileDocx()), write('hostile.pdf', hostilePdf())];
/**
 * 200,000 tags of five characters make 1 MB. None is closed, so taken as a tree they nest 200,000
 * deep.
 */
const page = { bytes: Buffer.from('<div>'.repeat(200_000)), contentType: 'text/html' };
/**
 * Functions, so that each input is parsed only when its turn comes. All of them answer with the
 * error's text instead of throwing, because a refusal is a result here and is printed with the
 * figure.
 */
const hostileInputs = {
  DOCX: () => ingest(docx),
  PDF: () => ingest(pdf),
  page: () => parseInWorker('page', page).then(() => undefined, errorMessage),
};
for (const [kind, parse] of Object.entries(hostileInputs)) {
  let error: string | undefined;
  const { ms, longestPauseMs } = await measure(async () => {
    error = await parse();
  });
  figure(`hostile ${kind}, longest pause`, longestPauseMs, 'ms', `${PAUSE_AIM}; after ${round(ms / 1000)} s: ${error}`);
}

const deleting = await measure(() => call(rag.collection.delete, id));
figure(`deletion of ${library}`, deleting.ms / 1000, 's');
figure(`deletion of ${library}, longest pause`, deleting.longestPauseMs, 'ms', PAUSE_AIM);

if (process.env.OSKAVEL_REAL_MODEL) {
  // Under the name of the model that is not loaded yet.
  cpSync(process.env.OSKAVEL_REAL_MODEL, join(userData, 'models', 'transformers', MODEL_REFS[1]), { recursive: true });
  await call(rag.embedder.setActive, 'all-MiniLM-L6-v2');
  // The thousand texts are made inside the measured function, so their making counts in the time.
  const { ms } = await measure(() => getEmbeddingsService().embed(Array.from({ length: 1000 }, paragraph)));
  figure('real model, 1,000 chunks', ms / 1000, 's');
} else process.stdout.write('skipped: real embedding model not present\n');

getEmbeddingsService().dispose();
closeDb();
