// A model is four files in the data folder. The user may put them there; those that are missing are downloaded.

import { createWriteStream, existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { errorMessage, renameWithRetry, userDataPath } from '#services/base';
import { PINNED_REVISIONS } from './catalog';

const HUB = 'https://huggingface.co';
const MODEL_FILES = ['config.json', 'tokenizer.json', 'tokenizer_config.json', 'onnx/model_quantized.onnx'];

export function modelFolder(modelRef: string): string {
  return userDataPath('models', 'transformers', modelRef);
}

export async function downloadMissingFiles(modelRef: string, signal: AbortSignal): Promise<void> {
  // The variable by which all clients of the hub are pointed at a mirror.
  const hub = process.env.HF_ENDPOINT?.replace(/\/$/, '') || HUB;
  const folder = modelFolder(modelRef);
  for (const name of MODEL_FILES.filter((name) => !existsSync(join(folder, name)))) {
    try {
      await download(`${hub}/${modelRef}/resolve/${PINNED_REVISIONS[modelRef]}/${name}`, join(folder, name), signal);
    } catch (cause) {
      const remedy = `To install it by hand, get ${MODEL_FILES.join(', ')} from ${HUB}/${modelRef} and put them, under these names, into ${folder}`;
      throw new Error(`Could not download ${name} of the embedding model (${errorMessage(cause)}). ${remedy}`, {
        cause,
      });
    }
  }
}

/** A file has its name only when it is whole. */
async function download(url: string, path: string, signal: AbortSignal): Promise<void> {
  const partial = `${path}.part`;
  await mkdir(dirname(path), { recursive: true });
  const { ok, status, body } = await fetch(url, { signal });
  if (!ok || !body) {
    await body?.cancel();
    throw new Error(`HTTP ${status}`);
  }
  const file = createWriteStream(partial, { flush: true });
  try {
    await pipeline(body, file);
    renameWithRetry(partial, path);
  } finally {
    await new Promise((closed) => file.close(closed));
    await rm(partial, { force: true });
  }
}
