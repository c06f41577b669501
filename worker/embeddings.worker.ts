// Turns texts into vectors. Unlike the other workers it is a child process.
// The runtime's version is pinned: later ones have no binary for Intel Macs, and the newest come with telemetry.

import { readFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Tokenizer } from '@huggingface/tokenizers';
import type { InferenceSession, Tensor } from 'onnxruntime-node';
import { cutText, type EmbeddingAnswer, type EmbeddingRequest, errorMessage } from '#bridge';

/** More than any model takes in. It spares the tokenizer the rest of a huge text. */
const MAX_TEXT_CHARS = 10_000;

interface Model {
  tokenizer: Tokenizer;
  session: InferenceSession;
  maxTokens: number;
  /** One input of the model. */
  row(values: number[]): Tensor;
}

/** By folder. */
const models = new Map<string, Promise<Model>>();

process.on('message', async (request: EmbeddingRequest) => process.send?.(await answer(request)));
process.on('disconnect', () => process.exit());

async function answer({ id, folder, texts }: EmbeddingRequest): Promise<EmbeddingAnswer> {
  try {
    const model = await modelIn(folder);
    const vectors: Float32Array[] = [];
    // One text at a time needs no padding, and lets a query through in the middle of a long batch.
    for (const text of texts) {
      await nextTurn();
      vectors.push(await embed(model, text));
    }
    return { id, vectors };
  } catch (error) {
    return { id, error: errorMessage(error) };
  }
}

function modelIn(folder: string): Promise<Model> {
  const model = models.get(folder) ?? load(folder);
  models.set(folder, model);
  model.catch(() => models.delete(folder));
  return model;
}

async function load(folder: string): Promise<Model> {
  const { InferenceSession, Tensor } = await import('onnxruntime-node').catch((error) => {
    throw new Error(`The embedding runtime does not run on this machine: ${errorMessage(error)}`);
  });
  const readJson = async (name: string) => JSON.parse(await readFile(join(folder, name), 'utf8'));
  // Half of the cores are left to the user.
  const options = { intraOpNumThreads: Math.ceil(availableParallelism() / 2) };
  try {
    return {
      tokenizer: new Tokenizer(await readJson('tokenizer.json'), await readJson('tokenizer_config.json')),
      maxTokens: (await readJson('config.json')).max_position_embeddings,
      session: await InferenceSession.create(join(folder, 'onnx', 'model_quantized.onnx'), options),
      row: (values) => new Tensor('int64', BigInt64Array.from(values, BigInt), [1, values.length]),
    };
  } catch (error) {
    throw new Error(`The model in ${folder} is damaged; delete the folder to get it anew: ${errorMessage(error)}`);
  }
}

/** The mean of the tokens' vectors, brought to unit length. */
async function embed({ tokenizer, session, maxTokens, row }: Model, text: string): Promise<Float32Array> {
  const { ids } = tokenizer.encode(cutText(text, MAX_TEXT_CHARS));
  // The last token marks the end, and stays.
  if (ids.length > maxTokens) ids.splice(maxTokens - 1, ids.length - maxTokens);
  const { last_hidden_state: tokens } = await session.run({
    input_ids: row(ids),
    attention_mask: row(ids.map(() => 1)),
    token_type_ids: row(ids.map(() => 0)),
  });
  if (!tokens) throw new Error('The model has no output "last_hidden_state"');

  const values = tokens.data as Float32Array;
  const sum = new Float32Array(values.length / ids.length).map((_, dimension, { length }) => {
    let total = 0;
    for (let at = dimension; at < values.length; at += length) total += values[at] ?? 0;
    return total;
  });
  const length = Math.hypot(...sum) || 1;
  return sum.map((value) => value / length);
}
