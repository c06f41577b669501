/*
 * Turns the input items of a user message into three views of the same list: the parts sent to the
 * model, the text that is stored and shown, and metadata that leaves out image URLs and local
 * paths. Items are prepared one after another, and the results are split into the views at the
 * end, so positions match across them. Local images are read from disk and embedded as data URLs,
 * whereas other images keep the URL they came with.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { ImageFacts, InputItem, InputMetadata } from '#bridge';
import { IMAGE_MIME_TYPES } from '#services/base';
import { type ApiContentPart, resolveModel } from '#services/providers';

/**
 * The limit is inclusive: a file of 104,857,600 bytes passes, one byte more is refused.
 */
const MAX_LOCAL_IMAGE_BYTES = 100 * 1024 * 1024;

const IMAGE_MIME_BY_EXTENSION: Record<string, string> = {
  ...IMAGE_MIME_TYPES,
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
};

export interface PreparedTurnInput {
  apiMessage: { role: 'user'; content: ApiContentPart[] };
  /** What is stored and shown as the user's message: the texts, and a placeholder for each image. */
  displayContent: string;
  inputMetadata: InputMetadata[];
}

interface PreparedItem {
  part: ApiContentPart;
  display: string;
  metadata: InputMetadata;
}

export class ImagesUnsupportedError extends Error {
  constructor() {
    super('This model does not support images. Choose a vision model or remove the images.');
  }
}

/** Makes a user message of the items. Fails when a local image cannot be read, or the model cannot see images. */
export async function prepareSteerInput(items: InputItem[], model: string): Promise<PreparedTurnInput> {
  // Whatever is not text counts as an image. Checking here means that a model without vision fails
  // the message before a file is read.
  const hasImage = items.some(({ type }) => type !== 'text');
  if (hasImage && !resolveModel(model).supportsVision) throw new ImagesUnsupportedError();
  const prepared: PreparedItem[] = [];
  // Awaiting each item keeps the order and loads one file at a time. The first failure rejects the
  // whole message.
  for (const item of items) prepared.push(await prepareItem(item));
  return {
    apiMessage: { role: 'user', content: prepared.map(({ part }) => part) },
    displayContent: prepared.map(({ display }) => display).join('\n\n'),
    inputMetadata: prepared.map(({ metadata }) => metadata),
  };
}

async function prepareItem(item: InputItem): Promise<PreparedItem> {
  if (item.type === 'text') return { part: item, display: item.text, metadata: { type: 'text' } };
  if (item.type === 'image') {
    // The URL may hold the entire image as base64, so it goes only into the part for the model.
    const { imageUrl, ...metadata } = item;
    return { part: imagePart(imageUrl), display: `[Image: ${item.name || 'image'}]`, metadata };
  }
  const { path, ...declared } = item;
  const { bytes, mimeType } = await loadLocalImage(path, declared);
  const name = declared.name || basename(path);
  return {
    part: imagePart(`data:${mimeType};base64,${bytes.toString('base64')}`),
    display: `[Local image: ${name}]`,
    metadata: { ...declared, name, mimeType, sizeBytes: declared.sizeBytes ?? bytes.length },
  };
}

async function loadLocalImage(path: string, declared: ImageFacts): Promise<{ bytes: Buffer; mimeType: string }> {
  const file = await stat(path);
  if (!file.isFile()) throw new Error('localImage path is not a file');
  // The size comes from `stat`, so an oversized file is refused before its bytes are loaded into
  // memory.
  if (file.size > MAX_LOCAL_IMAGE_BYTES) throw new Error('localImage exceeds the 100 MB input limit');
  // A declared type wins over the extension. Lower-casing lets `Shot.PNG` match `.png`.
  const mimeType = declared.mimeType ?? IMAGE_MIME_BY_EXTENSION[extname(path).toLowerCase()];
  if (!mimeType) throw new Error('localImage requires an image MIME type or recognized image extension');
  return { bytes: await readFile(path), mimeType };
}

function imagePart(url: string): ApiContentPart {
  return { type: 'image_url', image_url: { url, detail: 'auto' } };
}
