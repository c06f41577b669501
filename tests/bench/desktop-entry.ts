// The real program with one request replaced: "clipboard:writeText" does what the benchmark's text asks for.

import { chat, clipboard } from '#bridge';
import { createDesktop } from '#platform/desktop';
import { push } from '#services/base';
import { startApplication } from '../../app/start';

/**
 * Text that is neither of the two orders comes back unchanged, which makes a plain round trip. The
 * events are all pushed before their request is answered.
 */
function work(order: string): string {
  if (order === '20 MB') return 'x'.repeat(20_000_000);
  if (order !== '10,000 events') return order;
  for (let index = 0; index < 10_000; index++)
    push(chat.onChunk, { conversationId: 'bench', content: `word ${index}` });
  return '';
}

const desktop = createDesktop();
/**
 * Kept before `handle` is replaced, or the wrapper would call itself without end. The replacement
 * in turn has to precede startApplication, so that it is there when the handlers are registered.
 */
const { handle } = desktop.requests;
desktop.requests.handle = (channel, handler) =>
  handle(
    channel,
    channel === clipboard.writeText.channel ? async (order) => ({ success: true, data: work(String(order)) }) : handler,
  );
await startApplication(desktop);
