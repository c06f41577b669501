// The interface asks for a task's turn state after every steer and every turn: what that costs in a long task.

import { turn } from '#bridge';
import { installDesktop } from '#platform';
import { createConversation } from '#services/conversations';
import { closeDb, getDb } from '#services/db';
import { registerTurnControlHandlers } from '#services/turns';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';

const fake = createFakeDesktop(tempFolder());
installDesktop(fake);
registerTurnControlHandlers();
const conversationId = createConversation('gpt-5.5').id;
/**
 * 700,000 base64 characters hold 525,000 bytes of image. With 200 of them, 140 MB of text passes
 * through the queue.
 */
const input = [{ type: 'image', imageUrl: `data:image/png;base64,${'A'.repeat(700_000)}` }];
for (let i = 0; i < 200; i++) {
  await fake.requests.dispatch(turn.queue.channel, [{ conversationId, deliveryMode: 'queue', input }]);
}
// No turn runs here to take the follow-ups, so one statement without a condition marks them all as
// delivered.
getDb().exec("UPDATE turn_followups SET status = 'delivered'");

let answer = '';
const { ms } = await measure(async () => {
  // Turning the answer into text is part of the measured time. The text is kept outside so that
  // its size can be reported afterwards.
  answer = JSON.stringify(await fake.requests.dispatch(turn.getState.channel, [conversationId]));
});
figure('turn state with 200 delivered images of 700 KB', ms, 'ms');
figure('its answer', Buffer.byteLength(answer) / 1000, 'KB');
closeDb();
