import { once } from 'node:events';
import { open } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import type { BackupJob, BackupJobAnswer } from '#bridge';
import { workerPath } from '#services/base';

/** Runs the job in a thread of its own, and settles when that thread has closed the file. */
export async function runJob(job: BackupJob): Promise<void> {
  const worker = new Worker(workerPath('backup'), { workerData: job, execArgv: [] });
  const [{ error }] = (await once(worker, 'message')) as [BackupJobAnswer];
  if (error !== undefined) throw new Error(error);
}

/** Without it a power loss after the rename could leave an empty file in the place of a good one. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r+');
  await file.sync().finally(() => file.close());
}
