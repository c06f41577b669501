// An embedding model of a few kilobytes, in the files and with the inputs of the real ones: a table of word vectors
// in which the words of one meaning share a vector. Every other word counts for nothing.

import { join } from 'node:path';
import proto from 'onnx-proto';
import { type Files, writeFiles } from './temp';

const DIMENSIONS = 384;
const SPECIAL_TOKENS = ['[UNK]', '[CLS]', '[SEP]'];
const MEANINGS = [
  ['car', 'automobile', 'vehicle'],
  ['dog', 'hound', 'puppy'],
  ['bridge', 'viaduct'],
  ['lighthouse', 'beacon'],
];

export const MODEL_REFS = ['Xenova/bge-small-en-v1.5', 'Xenova/all-MiniLM-L6-v2'] as const;

/** Stands in for both models of the catalog. They use different dimensions, so their vectors are never near. */
export function installTinyModel(userData: string): void {
  for (const [variant, modelRef] of MODEL_REFS.entries()) {
    writeFiles(join(userData, 'models', 'transformers', modelRef), tinyModelFiles(variant));
  }
}

/** Which of the two models made this vector. */
export function variantOf(vector: Float32Array): number {
  return Math.floor(vector.findIndex(Boolean) / (DIMENSIONS / 2));
}

export function tinyModelFiles(variant = 0): Files {
  const words = [...SPECIAL_TOKENS, ...MEANINGS.flat()];
  const table = new Float32Array(words.length * DIMENSIONS);
  for (const [id, word] of words.entries()) {
    const meaning = MEANINGS.findIndex((synonyms) => synonyms.includes(word)) + 1;
    // The marks of start and end weigh a little, so that a text without a known word has a direction too.
    const weight = meaning > 0 ? 1 : 0.01 * Math.sign(id);
    table[id * DIMENSIONS + (variant * DIMENSIONS) / 2 + meaning] = weight;
  }
  const tokenizer = {
    added_tokens: SPECIAL_TOKENS.map((content, id) => ({ id, content, special: true })),
    normalizer: { type: 'BertNormalizer', lowercase: true },
    pre_tokenizer: { type: 'BertPreTokenizer' },
    post_processor: { type: 'BertProcessing', cls: ['[CLS]', 1], sep: ['[SEP]', 2] },
    decoder: null,
    model: {
      type: 'WordPiece',
      unk_token: '[UNK]',
      continuing_subword_prefix: '##',
      vocab: Object.fromEntries(words.map((word, id) => [word, id])),
    },
  };
  return {
    'config.json': JSON.stringify({ max_position_embeddings: 512 }),
    'tokenizer.json': JSON.stringify(tokenizer),
    'tokenizer_config.json': '{}',
    'onnx/model_quantized.onnx': lookUpModel(table),
  };
}

function lookUpModel(table: Float32Array): Buffer {
  const { ModelProto, TensorProto } = proto.onnx;
  const { FLOAT, INT64 } = TensorProto.DataType;
  const tensor = (name: string, elemType: number) => ({ name, type: { tensorType: { elemType } } });
  const dims = [table.length / DIMENSIONS, DIMENSIONS];
  const graph = {
    name: 'word vectors',
    input: ['input_ids', 'attention_mask', 'token_type_ids'].map((name) => tensor(name, INT64)),
    output: [tensor('last_hidden_state', FLOAT)],
    initializer: [{ name: 'table', dataType: FLOAT, dims, rawData: new Uint8Array(table.buffer) }],
    node: [{ opType: 'Gather', input: ['table', 'input_ids'], output: ['last_hidden_state'] }],
  };
  return Buffer.from(ModelProto.encode({ irVersion: 8, opsetImport: [{ version: 13 }], graph }).finish());
}
