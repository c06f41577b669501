/*
 * Connects the tool channels of the bridge to the one shared registry. Lookups answer from what is
 * registered and connected at the time of the call, and the wrong kind of names, query or
 * conversation id is refused before the registry is asked.
 */
import { tools } from '#bridge';
import { asPositiveInt, asString, handle } from '#services/base';
import { toolRegistry } from './registry';

export function registerToolsHandlers(): void {
  handle(tools.list, () => toolRegistry.getStubs());
  handle(tools.get, (id) => {
    const descriptor = toolRegistry.getById(id);
    if (!descriptor) throw new Error(`Unknown tool: ${id}`);
    return descriptor;
  });
  handle(tools.resolve, (names) => {
    if (!Array.isArray(names)) throw new Error('tools:resolve expects an array of names');
    return toolRegistry.resolveByName(names);
  });
  handle(tools.search, (payload) => {
    if (typeof payload?.query !== 'string') throw new Error('tools:search expects { query: string }');
    // A `maxResults` of 0 counts as not given, so the registry's own default of 10 applies.
    return toolRegistry.search(payload.query, asPositiveInt(payload.maxResults));
  });
  handle(tools.getRecentCalls, (limit?) => toolRegistry.getRecentCalls(limit));
  handle(tools.getCallsForConversation, (conversationId, limit?, offset?) => {
    if (!asString(conversationId)) throw new Error('conversationId is required');
    return toolRegistry.getCallsForConversation(conversationId, limit, offset);
  });
}
