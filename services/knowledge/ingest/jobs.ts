// A job takes its files one after another. Jobs do not wait for each other.

import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { IngestFile, RagDocument } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { getCollection } from '../store/collections';
import { getDocument, settleInterruptedDocuments, updateDocument } from '../store/documents';
import { type IngestJob, runOneFile } from './one-file';

const jobs = perRun(() => new Map<string, { controller: AbortController; ended: Promise<void> }>());

/** Runs once: the first list of documents and the first ingest wait for it. */
export const recoverIngests = perRun(() =>
  settleInterruptedDocuments().catch((error) => {
    console.warn('[rag-ingest] interrupted documents are left as they are:', errorMessage(error));
  }),
);

/** Answers the job's id. */
export function submitIngest(collectionId: string, files: IngestFile[], replaces?: RagDocument): string {
  if (!getCollection(collectionId)) throw new Error(`submit: unknown collection "${collectionId}"`);
  const [jobId, controller, running] = [randomUUID(), new AbortController(), jobs()];
  const ended = runJob({ jobId, collectionId, signal: controller.signal, replaces }, files);
  running.set(jobId, { controller, ended: ended.finally(() => running.delete(jobId)) });
  return jobId;
}

export async function submitReingest(documentId: string): Promise<string> {
  await recoverIngests();
  const old = getDocument(documentId);
  if (!old) throw new Error('not found');
  const { collectionId, sourcePath: path, displayName: name, sourceKind, status } = old;
  if (!path) throw new Error('cannot reingest a paste-sourced document');
  if (status !== 'ready' && status !== 'error') throw new Error('the document is still being indexed');
  updateDocument(documentId, { status: 'queued', statusDetail: null, chunkCount: 0 });
  return submitIngest(collectionId, [{ path, name, sourceKind }], old);
}

/** False when the job is not running. */
export function cancelIngest(jobId: string): boolean {
  const job = jobs().get(jobId);
  job?.controller.abort(new Error('cancelled'));
  return job !== undefined;
}

/** For the quit. */
export async function interruptIngests(): Promise<void> {
  const running = [...jobs().values()];
  for (const { controller } of running) controller.abort(new Error('interrupted'));
  await Promise.all(running.map(({ ended }) => ended));
}

async function runJob(job: IngestJob, files: IngestFile[]): Promise<void> {
  await recoverIngests();
  for (const file of files) {
    // The answer with the job's id goes out first: the interface drops the progress of a job that it does not know.
    await nextTurn();
    await runOneFile(job, file);
    if (job.signal.aborted) return;
  }
}
