// The whole program, which on a number from standard input streams that many replies at once into the window.

import { once } from 'node:events';
import { chat } from '#bridge';
import { push } from '#services/base';
import { type ChatStreamCallbacks, chatStream } from '#services/providers';
import { startApplication } from '../../app/start';
import { measure } from '../bench/figures';
import { MODEL_ID } from '../provider/server';

function relay(conversationId: string): Promise<void> {
  const callbacks: ChatStreamCallbacks = {
    onChunk: (content) => push(chat.onChunk, { conversationId, content }),
    onVitals: (vitals) => push(chat.onStreamingVitals, { conversationId, ...vitals }),
    onDone: () => {},
    onError: (error) => console.error(error),
  };
  const messages = [{ role: 'user' as const, content: 'Count.' }];
  return chatStream(messages, MODEL_ID, undefined, callbacks, undefined, undefined, { conversationId });
}

await startApplication();
/**
 * Attaching this listener starts the reading, so a number sent during startup waits in the pipe.
 * It must arrive whole in the first chunk; a trailing newline is harmless, since "3\n" converts to
 * 3.
 */
const [streams] = await once(process.stdin, 'data');

const before = process.memoryUsage.rss();
/**
 * All the streams start in the same turn, and the index serves as conversation id: 3 gives "0",
 * "1" and "2", which keeps their chunks apart.
 */
const pauses = await measure(() => Promise.all(Array.from({ length: Number(streams) }, (_, n) => relay(String(n)))));
/**
 * Bytes to mebibytes. Resident memory can also shrink, so this may be negative.
 */
const grownMB = (process.memoryUsage.rss() - before) / 2 ** 20;
console.log(`figures: ${JSON.stringify({ ...pauses, grownMB })}`);
