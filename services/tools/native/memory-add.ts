import { memory } from '#bridge';
import { nativeTool } from '#services/base';
import { addMemory, emitChatEvent } from '#services/conversations';
import { objectSchema } from './schema';

export const memoryAddTool = nativeTool<{ content: unknown }>(
  {
    name: 'memory_add',
    title: 'Memory: Add',
    description: 'Save a fact about the user to persistent memory.',
    inputSchema: objectSchema({ content: { type: 'string', description: 'The fact to remember.' } }, ['content']),
    risks: ['write'],
    requiresApproval: false,
  },
  ({ content }, { conversationId }) => {
    if (typeof content !== 'string') throw new Error('memory_add requires a string `content`.');
    emitChatEvent(memory.onAdded, addMemory(content, conversationId));
    return 'Saved to memory.';
  },
);
