/*
 * Answers a search call with JSON and records what it unlocked for the conversation.
 */
import { toolRegistry } from '../registry/registry';
import { recordMalformedSearch, unlockTools } from './unlocks';

/** Unlocks the tools that match the query of a `tool_search` call, and answers the call's result. */
export function handleToolSearch(conversationId: string, rawQuery: string): string {
  const query = rawQuery.trim();
  if (query === '') {
    // Only blank queries count towards the downgrade that ends the lazy surface. A query without
    // matches does not.
    const malformedCount = recordMalformedSearch(conversationId);
    return JSON.stringify({ error: 'tool_search requires a non-empty "query" string.', malformedCount });
  }
  const tools = toolRegistry.resolveToolSearch(query);
  const unlocked = tools.map(({ name }) => name);
  // Does nothing for an empty list, so a search without matches stores nothing.
  unlockTools(conversationId, unlocked);
  const note =
    tools.length > 0
      ? 'These tools are now available — call them directly on your next turn.'
      : 'No matching tools found. Try a different capability description.';
  return JSON.stringify({ query, unlocked, tools, note });
}
