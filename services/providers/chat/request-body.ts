// Every round of a turn sends all its images and tools again. As one text, 10 MB of images are copied five times on
// their way to the socket, which holds up the back end for a quarter of a second. So each of them, and the list of the
// tools, is encoded once and never copied.

import { randomUUID } from 'node:crypto';
import { ReadableStream } from 'node:stream/web';

const ENCODED_ONCE = ['image_url', 'tools'];
const encodedParts = new WeakMap<object, Buffer>();

/** The JSON of the request, as a body for `fetch`. Its images and tools must not be changed afterwards. */
export function encodeRequest(request: object): Blob {
  const gap = randomUUID();
  const parts: Buffer[] = [];
  const json = JSON.stringify(request, (key, value) => {
    if (!ENCODED_ONCE.includes(key) || !(value instanceof Object)) return value;
    parts.push(encodeOnce(value));
    return gap;
  });
  return bodyOf(json.split(`"${gap}"`).flatMap((text, n) => [Buffer.from(text), ...parts.slice(n, n + 1)]));
}

function encodeOnce(part: object): Buffer {
  const encoded = encodedParts.get(part) ?? Buffer.from(JSON.stringify(part));
  encodedParts.set(part, encoded);
  return encoded;
}

/**
 * `fetch` asks a blob only for its type, its size and a stream, and for another stream after a redirect. A real blob
 * would copy the pieces, and a bare stream could not follow the redirect.
 */
function bodyOf(pieces: Buffer[]): Blob {
  return Object.defineProperties(new Blob([], { type: 'application/json' }), {
    size: { value: pieces.reduce((sum, { length }) => sum + length, 0) },
    stream: { value: () => ReadableStream.from(pieces) },
  });
}
