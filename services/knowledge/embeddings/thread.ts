import { randomUUID } from 'node:crypto';
import { Worker } from 'node:worker_threads';
import type { EmbeddingAnswer, EmbeddingRequest } from '#bridge';
import { workerPath } from '#services/base';

/** The embeddings worker. It starts with the first request, and again with the next one after it has died. */
export class EmbeddingsThread {
  private worker?: Worker;
  private readonly pending = new Map<string, (answer: EmbeddingAnswer) => void>();

  /** Loads the folder's model first, unless the worker has it. */
  embed(folder: string, texts: string[]): Promise<Float32Array[]> {
    return new Promise((resolve, reject) => {
      const id = randomUUID();
      this.worker ??= this.start();
      this.pending.set(id, (answer) => ('error' in answer ? reject(new Error(answer.error)) : resolve(answer.vectors)));
      this.worker.postMessage({ id, folder, texts } satisfies EmbeddingRequest);
    });
  }

  /** Fails every open request with this message. */
  async end(error: string): Promise<void> {
    const { worker } = this;
    this.worker = undefined;
    for (const id of this.pending.keys()) this.settle({ id, error });
    await worker?.terminate();
  }

  private start(): Worker {
    const worker = new Worker(workerPath('embeddings'), { execArgv: [] });
    const died = (message: string) => this.worker === worker && void this.end(message);
    return worker
      .on('message', (answer) => this.settle(answer))
      .on('error', (error) => died(error.message))
      .on('exit', (code) => died(`embeddings worker exited with code ${code}`));
  }

  private settle(answer: EmbeddingAnswer): void {
    this.pending.get(answer.id)?.(answer);
    this.pending.delete(answer.id);
  }
}
