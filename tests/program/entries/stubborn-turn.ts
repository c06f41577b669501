// The real program with a turn that ignores its abort, and with work that records an event after the last stage.

import { createConversation } from '#services/conversations';
import { recordEvent } from '#services/event-log';
import { turnRuntimeRegistry } from '#services/turns';
import { startApplication } from '../../../app/start';

await startApplication();

const turn = turnRuntimeRegistry.register({ conversationId: createConversation('model').id, correlationId: 'turn' });
turn.signal.addEventListener('abort', () => console.log('The turn goes on'));
process.on('exit', () => recordEvent({ type: 'chat.error', actorKind: 'system' }));
console.log('The turn runs');
