// The embeddings worker is a process, not a thread: its runtime is native code, and ending a thread in the middle of
// a native call aborts the whole program.

import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { EmbeddingAnswer, EmbeddingRequest } from '#bridge';
import { workerPath } from '#services/base';

/** It starts with the first request, and again with the next one after it has died. */
export class EmbeddingsWorker {
  private child?: ChildProcess;
  private readonly pending = new Map<string, (answer: EmbeddingAnswer) => void>();

  /** Loads the folder's model first, unless the worker has it. */
  embed(folder: string, texts: string[]): Promise<Float32Array[]> {
    return new Promise((resolve, reject) => {
      const id = randomUUID();
      this.child ??= this.start();
      this.pending.set(id, (answer) => ('error' in answer ? reject(new Error(answer.error)) : resolve(answer.vectors)));
      this.child.send({ id, folder, texts } satisfies EmbeddingRequest);
    });
  }

  /** Fails every open request with this message. */
  end(error: string): void {
    this.child?.kill('SIGKILL');
    this.child = undefined;
    for (const id of this.pending.keys()) this.settle({ id, error });
  }

  private start(): ChildProcess {
    const child = fork(workerPath('embeddings'), { execArgv: [], serialization: 'advanced', stdio: 'ignore' });
    const died = (message: string) => this.child === child && this.end(message);
    return child
      .on('message', (answer: EmbeddingAnswer) => this.settle(answer))
      .on('error', (error) => died(`embeddings worker failed: ${error.message}`))
      .on('exit', (code, signal) => died(`embeddings worker exited with ${signal ?? `code ${code}`}`));
  }

  private settle(answer: EmbeddingAnswer): void {
    this.pending.get(answer.id)?.(answer);
    this.pending.delete(answer.id);
  }
}
