/*
 * Feeds `connectPipe` from a stream that plays the browser, to see that it outlives an overlong
 * message.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { connectPipe } from './pipe';

test('a message that no string can hold is passed over, and the next is heard', async () => {
  const fromBrowser = new PassThrough();
  const pipe = connectPipe(new PassThrough(), fromBrowser);
  const heard: string[] = [];
  pipe.on('Target.targetDestroyed', ({ targetId }) => heard.push(targetId));
  const piece = Buffer.alloc(2 ** 24, 'x');
  // 32 pieces of 2^24 characters make 2^29; the zero byte that ends them comes only with the next
  // write.
  for (let length = 0; length < 2 ** 29; length += piece.length) fromBrowser.write(piece);
  fromBrowser.write('x\0{"method":"Target.targetDestroyed","params":{"targetId":"1"}}\0');
  await expect.poll(() => heard).toEqual(['1']);
});
