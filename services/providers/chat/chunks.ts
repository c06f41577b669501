import type { OpenAI } from 'openai';
import { Stream } from 'openai/streaming';

const DONE_LINE = /[\r\n]data: ?\[DONE\]/;
/** Enough to find that line when it is split between two reads. */
const OVERLAP_CHARS = 16;

/**
 * The parsed chunks of a streamed answer. The client's parser has two gaps that are closed here: it does not tell
 * whether the closing "[DONE]" came, and it drops a last event that no blank line follows.
 */
export function readChunks({ body }: Response, controller: AbortController, client: OpenAI) {
  let recentText = '\n';
  let sawDone = false;
  const watched = new TransformStream<Uint8Array>({
    transform(bytes, stream) {
      recentText = recentText.slice(-OVERLAP_CHARS) + Buffer.from(bytes).toString('latin1');
      sawDone ||= DONE_LINE.test(recentText);
      stream.enqueue(bytes);
    },
    flush: (stream) => stream.enqueue(Buffer.from('\n\n')),
  });
  const chunks = Stream.fromSSEResponse<unknown>(new Response(body?.pipeThrough(watched)), controller, client);
  return { chunks, sawDone: () => sawDone };
}
