/*
 * Runs the embeddings service against a small model in a real child process and checks what comes
 * out: the order and batches of the vectors, their model, and what happens when the worker, the
 * download or the vector table fails. A request goes from the service through one shared load to
 * the worker, and the events and warnings it leaves are counted on the way. Several cases start
 * the backfill as well, then poll the stored vectors, because those arrive in the background after
 * an ingest has already ended.
 */
import { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { app, rag } from '#bridge';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import { notesOf, storedVectors, useLibrary } from '#tests/library';
import { installTinyModel, MODEL_REFS, tinyModelFiles, variantOf } from '#tests/tiny-model';
import { attachText } from '../attach-text';
import { SLICE_SIZE } from '../store/chunks';
import { startVectorBackfill } from './backfill';
import { modelFolder } from './model-files';
import { EmbeddingsService, getEmbeddingsService } from './service';
import { EmbeddingsWorker } from './worker-process';

const library = useLibrary();
/**
 * The catalog's second embedder. It has 384 dimensions like the default, so its vectors fit the
 * same table after a switch.
 */
const OTHER = 'all-MiniLM-L6-v2';
const embed = (...texts: string[]) => getEmbeddingsService().embed(texts);
/**
 * A plain dot product. It equals the cosine only because the vectors have unit length: 1 for the
 * same direction, near 0 for unrelated texts.
 */
const similarity = (a?: Float32Array, b?: Float32Array) => a!.reduce((sum, value, at) => sum + value * b![at]!, 0);
const removeModel = (variant: 0 | 1) => rmSync(modelFolder(MODEL_REFS[variant]), { recursive: true });
const countOf = (step: 'started' | 'completed' | 'failed') => listEvents({ type: `rag.model.download.${step}` }).length;

test('texts become unit vectors in their order, in batches, by a worker that is replaced when it dies', async () => {
  const asked = vi.spyOn(EmbeddingsWorker.prototype, 'embed');
  // The service keeps its child process private. Spying on `emit` records the process as the
  // call's context, which is how the kill further down gets hold of it.
  const heard = vi.spyOn(ChildProcess.prototype, 'emit');
  expect(await embed()).toEqual([]);
  const [vectors] = await Promise.all([embed(...Array(68).fill('a dog'), 'The CAR', 'an automobile'), embed('dog')]);
  // The 0 is the empty request that loads the model, and both callers wait for that one load. Then
  // their batches take turns: 70 texts make 32, 32 and 6, with the single text of the other caller
  // after the first 32. The call without texts never reaches the worker.
  expect(asked.mock.calls.map(([, texts]) => texts.length)).toEqual([0, 32, 1, 32, 6]);
  expect(vectors.map(({ length }) => length)).toEqual(Array(70).fill(384));
  expect(similarity(vectors[68], vectors[69])).toBeCloseTo(1, 5);
  expect(similarity(vectors[67], vectors[68])).toBeCloseTo(0, 2);
  // What lies beyond the model's window does not count.
  expect(await embed(`${'x '.repeat(509)}dog car`)).toEqual([vectors[0]]);
  expect([countOf('started'), countOf('completed')]).toEqual([1, 1]);

  // The service has not yet heard of the death, so the next request still goes to the dying child
  // and is rejected once the parent notices. The request after that forks a new child, which loads
  // the model from the folder named in the request.
  (heard.mock.contexts.at(-1) as ChildProcess).kill('SIGKILL');
  await expect(embed('car')).rejects.toThrow('embeddings worker');
  expect(await embed('car')).toEqual([vectors[68]]);

  const stop = new AbortController();
  // The call runs up to its first wait before `abort` is reached, so this covers an abort during
  // the work, not one that is found at the start.
  const stopped = getEmbeddingsService().embed(['car'], stop.signal);
  stop.abort();
  await expect(stopped).rejects.toThrow('embed: aborted');
});

test('a download that fails or breaks off leaves no file, and is taken up again', async () => {
  const files = tinyModelFiles();
  const asked: string[] = [];
  // Decides how the weights file is answered: with a 404, with 99 bytes under a header that
  // promises the full length, or whole. The three small files are served whole throughout.
  let trouble = 'missing';
  const hub = createServer(({ url }, response) => {
    // Matches only a path with a revision of forty hex digits, so a request for a branch name
    // would not get an answer.
    const name = /^\/Xenova\/bge-small-en-v1\.5\/resolve\/[0-9a-f]{40}\/(.+)$/.exec(url!)![1]!;
    const content = Buffer.from(files[name]!);
    asked.push(name);
    response.setHeader('connection', 'close');
    if (!trouble || !name.endsWith('.onnx')) response.end(content);
    else if (trouble === 'missing') response.writeHead(404).end('Not found');
    else response.setHeader('content-length', content.length).write(content.subarray(0, 99), () => response.destroy());
  });
  await once(hub.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => hub.close().closeAllConnections());
  vi.stubEnv('HF_ENDPOINT', `http://127.0.0.1:${(hub.address() as AddressInfo).port}`);
  removeModel(0);

  await expect(embed('car')).rejects.toThrow('(HTTP 404). To install it by hand, get config.json, ');
  trouble = 'broken';
  await expect(embed('car')).rejects.toThrow('Could not download onnx/model_quantized.onnx');
  // The folder exists because it is made before the fetch. Its being empty shows that the partial
  // file was removed too.
  expect(readdirSync(join(modelFolder(MODEL_REFS[0]), 'onnx'))).toEqual([]);
  trouble = '';
  expect(await embed('car')).toHaveLength(1);
  // The first attempt asks for four files and keeps three. The second and third ask only for the
  // weights, which makes 4 + 1 + 1 = 6.
  expect(asked).toHaveLength(6);
  // Two attempts failed, but the service warns once in its lifetime.
  expect(library.desktop.received(app.onWarning)).toEqual([
    { message: expect.stringContaining(`into ${modelFolder(MODEL_REFS[0])}`) },
  ]);
  expect([countOf('started'), countOf('failed'), countOf('completed')]).toEqual([3, 2, 1]);
});

test('a failed switch changes nothing; one in the middle of an ingest leaves vectors of one model', async () => {
  const { call } = library.desktop;
  onTestFinished(startVectorBackfill());
  await library.ingest(notesOf(2, 'car'));
  // The file exists, so nothing is downloaded and the failure comes from loading it. That is
  // before the stored vectors are touched, which is why the old model can go on.
  writeFileSync(join(modelFolder(MODEL_REFS[1]), 'onnx/model_quantized.onnx'), 'no model');
  await expect(call(rag.embedder.setActive, OTHER)).rejects.toThrow('is damaged; delete the folder');
  await expect(call(rag.embedder.setActive, 'x')).rejects.toThrow('setActive: unknown embedder "x"');
  expect(await call(rag.embedder.active)).toEqual({ id: 'bge-small-en-v1.5' });
  expect(await library.search('vehicle')).toMatchObject({ vecHits: 2 });

  installTinyModel(library.desktop.userData);
  const service = getEmbeddingsService();
  // Bound before the spy is set, since a later lookup would find the spy and call itself.
  const reallyEmbed = service.embed.bind(service);
  vi.spyOn(service, 'embed')
    .mockImplementationOnce(reallyEmbed)
    .mockImplementationOnce((texts) => reallyEmbed(texts).finally(() => service.setActive(OTHER)));
  // Makes three slices. The switch completes before the second slice's vectors are handed back, so
  // they belong to the old model when they are to be stored. With the two earlier notes, 2 *
  // SLICE_SIZE + 3 chunks must end up with vectors of the new one.
  await library.ingest(notesOf(2 * SLICE_SIZE + 1));
  await expect.poll(() => storedVectors().map(variantOf)).toEqual(Array(2 * SLICE_SIZE + 3).fill(1));
  // A new instance has made no choice of its own, so the id has to come from the stored vectors.
  expect(new EmbeddingsService().getActiveEmbedderId()).toBe(OTHER);
});

test('without a model, chunks are found by their words, and get their vectors once it is there', async () => {
  onTestFinished(startVectorBackfill());
  removeModel(0);
  expect(await library.ingest(notesOf(40))).toMatchObject([{ phase: 'ready', chunkCount: 40 }]);
  expect(await library.search('dog')).toMatchObject({ lexHits: 30, vecHits: 0 });

  installTinyModel(library.desktop.userData);
  // Each search tries to load the model again, and the load that succeeds wakes the backfill. No
  // note contains "hound", so these hits can only come from vectors.
  await expect.poll(() => library.search('hound')).toMatchObject({ lexHits: 0, vecHits: 30 });
  await expect.poll(storedVectors).toHaveLength(40);
  attachText('task', 'Seed', notesOf(1).text!);
  await expect.poll(storedVectors).toHaveLength(41);
});

test('on a machine that the runtime has no binary for, chunks are found by their words', async () => {
  // The forked worker inherits the environment and then refuses native addons. This process read
  // its options at its own start and is not affected.
  vi.stubEnv('NODE_OPTIONS', '--no-addons');
  await library.ingest(notesOf(2));
  expect(await library.search('dog')).toMatchObject({ lexHits: 2, vecHits: 0 });
  expect(library.desktop.received(app.onWarning)).toEqual([
    { message: expect.stringContaining('The embedding runtime does not run on this machine') },
  ]);
});

test('chunks that change while vectors are out of reach never inherit an old vector', async () => {
  const [car] = await library.ingest(notesOf(1, 'car'));
  // With the extension reported as absent, the deletion cannot reach the vector of the car note.
  // The dog note is then stored while that vector is still there.
  const noExtension = vi.spyOn(await import('#services/db'), 'isVecAvailable').mockReturnValue(false);
  await library.desktop.call(rag.document.delete, car!.documentId);
  await library.ingest(notesOf(1, 'dog'));
  noExtension.mockRestore();
  expect(await library.search('car')).toMatchObject({ lexHits: 0, vecHits: 0 });

  onTestFinished(startVectorBackfill());
  // The expected vector is computed once, before the polling starts. Exactly one stored vector may
  // remain, and it must be that of the dog note.
  await expect.poll(storedVectors).toEqual(await embed('dog'));
});

test('a missing vector table is not taken for a lost database', async () => {
  getDb().exec('DROP TABLE rag_chunk_vec');
  const [note] = await library.ingest(notesOf(1));
  expect(await library.search('dog')).toMatchObject({ vecHits: 0, results: [{ displayName: 'dog.md' }] });
  expect(await library.desktop.call(rag.document.delete, note!.documentId)).toBe(true);
  expect(getDb().prepare('SELECT * FROM rag_chunks').all()).toEqual([]);
});

test('the real model, from the folder that OSKAVEL_REAL_MODEL names', async ({ skip }) => {
  const folder = process.env.OSKAVEL_REAL_MODEL;
  if (!folder) return skip('skipped: real embedding model not present');
  // Overwrites the small model's files. This has to come before the first `embed`, because the
  // worker keeps a model that it has loaded.
  cpSync(folder, modelFolder(MODEL_REFS[0]), { recursive: true });
  const [car, automobile, soup] = await embed('The car is parked outside', 'An automobile waits', 'Salt the soup');
  expect(car).toHaveLength(384);
  expect(similarity(car, automobile)).toBeGreaterThan(similarity(car, soup));
});
