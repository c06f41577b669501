// OpenAI's images API. The other provider that can be chosen, Stability, has no client and is never configured.

import { ALLOWED_SIZES, type Fields } from '#bridge';
import { asString, cutText, errorMessage, fieldsOf, listOf, withinLimit } from '#services/base';
import { getKey } from '#services/settings';
import { discardBody } from '../net/guard';
import { hidingKey, redactKey } from '../net/hosted';
import { network } from '../net/network';
import { type GeneratedImage, readImageFile } from './files';
import { getImageGenSettings, imageKeyName } from './settings';

const API = 'https://api.openai.com/v1/images';
/** An image may take minutes, and is paid for whether or not we wait. Both limits end when the answer begins. */
const IMAGE_TIMEOUT_MS = 300_000;
/**
 * Counted for each image by itself, since every download goes through `send` with its own limit.
 */
const DOWNLOAD_TIMEOUT_MS = 60_000;
const EXCERPT_CHARS = 500;
/** No current model has an endpoint for variations, so they are edits. */
const VARIATION_PROMPT =
  'Create a variation of this image. Keep its subject, style and composition, and vary the details.';

/**
 * Never empty, so callers may take the first image without a check. `parseOpenAIImageResponse`
 * keeps this true by throwing when there is none.
 */
type Images = [GeneratedImage, ...GeneratedImage[]];

interface ImageRequest {
  /** Default: the stored one. */
  size?: string;
  signal?: AbortSignal;
}

/**
 * Key, model and stored size are read once, when the provider is made. Get a new one for each
 * call, as the tools do, or changed settings go unnoticed.
 */
export interface ImageGenProvider {
  id: string;
  model: string;
  generate(request: ImageRequest & { prompt: string; quality?: string }): Promise<Images>;
  edit(request: ImageRequest & { prompt: string; imagePath: string; maskPath?: string }): Promise<Images>;
  variation(request: ImageRequest & { imagePath: string; n: number }): Promise<Images>;
}

/** Null while none is configured. */
export function getImageGenProvider(): ImageGenProvider | null {
  const { provider: id, model, size: storedSize } = getImageGenSettings();
  // `false` for any provider but OpenAI, so a stored Stability key is not even looked up.
  const key = id === 'openai' && getKey(imageKeyName(id));
  if (!key) return null;

  // An empty string falls back to the stored size too. The stored size is checked as well, because
  // the settings hand it over as it was saved.
  function sizeOf(given?: string): string {
    const size = given || storedSize;
    if (ALLOWED_SIZES.includes(size)) return size;
    throw new Error(`invalid size "${size}" (allowed: ${ALLOWED_SIZES.join(', ')})`);
  }

  // Sends no content type of its own: `fetch` derives it from the form, with the boundary that the
  // receiver needs.
  async function editForm(prompt: string, size: string, n: number, imagePath: string, maskPath?: string) {
    const form = new FormData();
    for (const [name, value] of Object.entries({ model, prompt, size, n })) form.set(name, String(value));
    form.set('image', await readImageFile(imagePath));
    if (maskPath) form.set('mask', await readImageFile(maskPath));
    return form;
  }

  const post = (action: string, endpoint: string, { headers, ...init }: RequestInit) => {
    // `Authorization` comes last, so no header passed in can replace it.
    const request = { ...init, method: 'POST', headers: { ...headers, Authorization: `Bearer ${key}` } };
    const images = send(`${API}/${endpoint}`, request, IMAGE_TIMEOUT_MS, `OpenAI image ${action} request failed`).then(
      (response) => parseOpenAIImageResponse(response, key, init.signal),
    );
    // Wraps the whole chain, so an error from sending and one from reading the answer both pass
    // through here.
    return hidingKey(key, images);
  };

  return {
    id,
    model,
    async generate({ prompt, size, quality, signal }) {
      // `JSON.stringify` drops an undefined `quality`, which leaves the choice to the API.
      const body = JSON.stringify({ model, prompt, size: sizeOf(size), n: 1, quality });
      return post('generation', 'generations', { headers: { 'Content-Type': 'application/json' }, body, signal });
    },
    async edit({ prompt, size, imagePath, maskPath, signal }) {
      // `sizeOf` runs before `editForm` is entered, so a wrong size fails before any file is read.
      return post('edit', 'edits', { body: await editForm(prompt, sizeOf(size), 1, imagePath, maskPath), signal });
    },
    async variation({ size, n, imagePath, signal }) {
      return post('variation', 'edits', { body: await editForm(VARIATION_PROMPT, sizeOf(size), n, imagePath), signal });
    },
  };
}

/**
 * Images given by address are downloaded side by side and keep the order of the reply. One that
 * fails makes the whole call fail, even if others have arrived.
 */
async function parseOpenAIImageResponse(response: Response, key: string, signal?: AbortSignal | null): Promise<Images> {
  if (!response.ok) {
    // The key goes before the cut, which could leave a part of it.
    const excerpt = cutText(redactKey(await response.text().catch(() => ''), key), EXCERPT_CHARS);
    throw new Error(`OpenAI image API ${response.status} ${response.statusText}: ${excerpt}`);
  }
  const reply = await response.json().catch((error) => {
    throw new Error(`OpenAI image API returned non-JSON body: ${errorMessage(error)}`);
  });
  const entries = listOf(fieldsOf(reply).data);
  const [first, ...others] = await Promise.all(entries.map((entry) => imageOf(fieldsOf(entry), signal)));
  if (!first) throw new Error('OpenAI image API returned no image data');
  return [first, ...others];
}

async function imageOf(entry: Fields, signal?: AbortSignal | null): Promise<GeneratedImage> {
  const [encoded, url] = [asString(entry.b64_json), asString(entry.url)];
  // Inline data wins over an address, and is labelled PNG without looking at the bytes.
  if (encoded) return { bytes: Buffer.from(encoded, 'base64'), mimeType: 'image/png' };
  if (!url) throw new Error('OpenAI image API returned a data entry without b64_json or url');
  // The image lies on another host, which must not see the key.
  const response = await send(url, { signal }, DOWNLOAD_TIMEOUT_MS, 'failed to fetch generated image url');
  if (!response.ok) {
    discardBody(response);
    throw new Error(`image url fetch failed: ${response.status} ${response.statusText}`);
  }
  // The host's own type is kept, since the tool's file name depends on it: `image/jpeg` is saved
  // as `.jpg`.
  const mimeType = response.headers.get('content-type') ?? 'image/png';
  return { bytes: Buffer.from(await response.arrayBuffer()), mimeType };
}

/**
 * Puts `failure` in front of whatever went wrong, as in "OpenAI image generation request failed:
 * No answer within 300000 ms". An HTTP error status is not a failure here, so callers must check
 * `response.ok`.
 */
async function send(url: string, init: RequestInit, limitMs: number, failure: string): Promise<Response> {
  try {
    // The `await` is needed: a promise returned as it is would reject outside this `try` and lose
    // the prefix.
    return await withinLimit(limitMs, init.signal ?? undefined, (signal) => network.fetch(url, { ...init, signal }));
  } catch (error) {
    throw new Error(`${failure}: ${errorMessage(error)}`);
  }
}
