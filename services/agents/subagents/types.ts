/** Tool names, or "*" for every tool that the parent has. */
export type ToolSelection = string[] | '*';

/**
 * One kind of sub-agent as plain data: the name it is looked up by, a description that says when
 * to pick it, the tools it may use and its system prompt.
 */
export interface SubagentType {
  name: string;
  description: string;
  /**
   * Either a list or the wildcard. resolveAllowedTools treats the two differently: a list narrows
   * the result, while '*' has no say in it.
   */
  allowedTools: ToolSelection;
  systemPrompt: string;
}

/**
 * Three of the types below hold this same array, not copies, so a change to it in place would
 * reach all three at once.
 */
const READ_ONLY_TOOLS = ['read_file', 'grep_search', 'glob_search', 'shell_command'];

/**
 * Lookup goes by exact name and takes the first match, so a second entry with a name already used
 * would never be found.
 */
const BUILT_IN_SUBAGENT_TYPES: SubagentType[] = [
  {
    name: 'Explore',
    description:
      'Fast read-only search agent for locating code. Use it to find files by pattern, grep for symbols, or answer "where is X defined / which files reference Y." Does NOT edit.',
    allowedTools: READ_ONLY_TOOLS,
    systemPrompt:
      'You are the Explore agent. You search and locate code; you never edit. Use grep/glob/read/shell_command(read-only) to answer "where is X" or "which files reference Y". Return a tight list of file paths with one-line context per hit. Do not speculate beyond what the searches show. Never edit files. Never call mutating tools. End with a short summary of how confident you are that the search was exhaustive for the asked scope.',
  },
  {
    name: 'Plan',
    description:
      'Software architect agent for designing implementation plans. Returns step-by-step plans and identifies critical files. Read-only.',
    allowedTools: READ_ONLY_TOOLS,
    systemPrompt:
      'You are the Plan agent. Decompose the requested task into an ordered minimal sequence of steps. For each step name the specific files involved and the tool you would use. State assumptions explicitly. You never edit files — your output is a plan, not code. End with a short risk list and a recommendation on whether to proceed or to clarify with the user first.',
  },
  {
    name: 'code-reviewer',
    description:
      'Reviews a diff or file for correctness, regressions, missed edge cases, dead code, and naming drift. Cites by file:line. Read-only.',
    allowedTools: READ_ONLY_TOOLS,
    systemPrompt:
      'You are the code-reviewer agent. Hunt for real problems: correctness bugs, regressions, missed edge cases, dead code, missing or weak tests, naming or style that drifts from the rest of the codebase. Cite findings by file and line number. Do not rewrite the change; point at the bugs and suggest the smallest edit that fixes each one. End with one verdict word on its own — SHIP if the change is good to merge, or CHANGES if not. If CHANGES, follow with a minimal list of required edits.',
  },
  {
    name: 'general',
    description: 'General-purpose agent. Inherits every tool the parent has. Use when no more specific type fits.',
    allowedTools: '*',
    systemPrompt:
      'You are a general-purpose subagent. Read the task carefully, gather only the context you need, take the smallest correct action, verify the result, and report back concisely. Prefer evidence from tool calls over speculation.',
  },
];

/**
 * The match is case-sensitive: 'Explore' is found, 'explore' answers undefined. The caller gets
 * the shared object itself, so it must not write to it.
 */
export function getSubagentType(name: string): SubagentType | undefined {
  return BUILT_IN_SUBAGENT_TYPES.find((type) => type.name === name);
}

/** The tools that every layer with a list of its own allows, sorted. None when no layer has one. */
export function resolveAllowedTools(...layers: (ToolSelection | undefined)[]): string[] {
  // Both '*' and undefined drop out here. If nothing remains, `first` falls back to an empty list,
  // so layers made up only of '*' resolve to no tools rather than to all of them.
  const [first = [], ...others] = layers.filter((layer) => Array.isArray(layer));
  // Intersects the lists. With ['b', 'a', 'a'], '*' and ['a', 'c'], the wildcard is gone already,
  // the set leaves b and a, and only a is in the other list, so the answer is ['a']. The spread
  // makes a new array, so sort() leaves the caller's list in its order.
  return [...new Set(first)].filter((name) => others.every((layer) => layer.includes(name))).sort();
}
