/*
 * Checks that a handler still running when its page disconnects replies through that page's own
 * transmit function, while the call waiting on that page rejects and the page connected next is
 * sent nothing.
 */
import { expect, test, vi } from 'vitest';
import { createLink, linkCall } from './link';

test('a page that goes away fails what it was asked, and its successor gets none of its answers', async () => {
  const slow = linkCall<[], string>('slow');
  const { link, connect, receive, disconnect } = createLink();
  const [firstPage, secondPage] = [vi.fn(), vi.fn()];
  link.answer(slow, async () => 'late');

  connect(firstPage);
  const asked = link.call(slow);
  receive(JSON.stringify({ id: 1, name: 'slow', args: [] }));
  disconnect();
  connect(secondPage);

  await expect(asked).rejects.toThrow('not connected');
  await expect.poll(() => firstPage.mock.lastCall?.[0]).toContain('late');
  expect(secondPage).not.toHaveBeenCalled();
});
