// The lazy surface: a model gets a few core tools, and unlocks the others through `tool_search`.

import { CORE_SURFACE_NAMES } from '#bridge';
import { objectSchema } from '../native/schema';
import { providerToolName } from './alias';
import type { ProviderToolEntry } from './normalize';

export const TOOL_SEARCH_TOOL_NAME = 'tool_search';

/** Not a registered tool: the pipeline answers its calls itself. */
export const TOOL_SEARCH_TOOL: ProviderToolEntry = {
  type: 'function',
  function: {
    name: TOOL_SEARCH_TOOL_NAME,
    description:
      'Find and unlock more tools. A small core set (shell, file edit, workspace, plan, web search and the like) is always available. Every other capability must be unlocked with this tool before you can call it: browser automation, image generation, document creation, verification, sub-agent fan-out, and any connected MCP connector such as mail, drive, GitHub or the browser server. Returns the names and descriptions of the matching tools, which become callable on your next turn. Search by what you want to do, for example "take a screenshot", "generate an image", "send an email" or "run sub-agents in parallel".',
    parameters: objectSchema(
      {
        query: {
          type: 'string',
          description:
            'The capability or task that you need a tool for, or "select:" followed by exact tool names separated by commas to unlock them by name.',
        },
      },
      ['query'],
    ),
  },
};

/** Keeps the order of `entries`. A tool may be unlocked by its id or by its alias. */
export function buildModelToolSurface(
  entries: ProviderToolEntry[],
  { unlockedNames = [] }: { unlockedNames?: Iterable<string> } = {},
): ProviderToolEntry[] {
  const offered = new Set([...CORE_SURFACE_NAMES, ...unlockedNames].map(providerToolName));
  return [...entries.filter((entry) => offered.has(entry.function.name)), TOOL_SEARCH_TOOL];
}

export function isAlreadyAvailable(name: string): boolean {
  return name === TOOL_SEARCH_TOOL_NAME || CORE_SURFACE_NAMES.includes(name);
}
