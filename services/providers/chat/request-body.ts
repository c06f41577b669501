// Every round of a turn sends all its images again. As one text, 10 MB of them are copied five times on their way to
// the socket, which holds up the back end for a quarter of a second. So each image is encoded once, and never copied.

import { randomUUID } from 'node:crypto';
import { ReadableStream } from 'node:stream/web';
import { isRecord } from '#services/base';

const encodedImages = new WeakMap<object, Buffer>();

/** The JSON of the request, as a body for `fetch`. An image in it must not be changed afterwards. */
export function encodeRequest(request: object): Blob {
  const gap = randomUUID();
  const images: Buffer[] = [];
  const json = JSON.stringify(request, (key, value) => {
    if (key !== 'image_url' || !isRecord(value)) return value;
    images.push(encodeImage(value));
    return gap;
  });
  return bodyOf(json.split(`"${gap}"`).flatMap((text, n) => [Buffer.from(text), ...images.slice(n, n + 1)]));
}

function encodeImage(image: object): Buffer {
  const encoded = encodedImages.get(image) ?? Buffer.from(JSON.stringify(image));
  encodedImages.set(image, encoded);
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
