// The pages of the settings dialog, and the search over them. It knows no store.

export const SETTINGS_GROUPS = [
  { id: 'general', label: 'General' },
  { id: 'appearance', label: 'Appearance' },
  { id: 'connections', label: 'Models & Connections' },
  { id: 'extensions', label: 'Tools & Extensions' },
  { id: 'permissions', label: 'Permissions' },
  { id: 'advanced', label: 'Advanced' },
] as const;

/**
 * Derived from the list, so a new group is accepted by `leaf` as soon as it is added above, and a
 * misspelt one fails to compile.
 */
export type SettingsGroupId = (typeof SETTINGS_GROUPS)[number]['id'];

/**
 * `Id` is generic so that `leaf` can keep the exact id of each page. Other code leaves it out and
 * gets the union of all ids.
 */
export interface SettingsLeaf<Id extends string = SettingsLeafId> {
  id: Id;
  label: string;
  group: SettingsGroupId;
  description: string;
  aliases: readonly string[];
}

/**
 * Inferring `Id` from the argument keeps the literal: `leaf('rag', …)` is a `SettingsLeaf<'rag'>`.
 * With a plain `string` here, `SettingsLeafId` would widen to `string` and stop catching wrong
 * ids.
 */
function leaf<Id extends string>(
  id: Id,
  label: string,
  group: SettingsGroupId,
  description: string,
  aliases: string[] = [],
): SettingsLeaf<Id> {
  return { id, label, group, description, aliases };
}

/**
 * The order counts: the first page is the fallback of `settingsLeaf`, and search results of equal
 * rank keep this order. Each id also becomes a command, `settings.general` for the first, so a
 * repeated one fails the validation in the registry.
 */
export const SETTINGS_LEAVES = [
  leaf('general', 'General', 'general', 'Startup, conversation titles and follow-up preferences.'),
  leaf('automations', 'Automations', 'general', 'Scheduled tasks, reminders and recurring work.'),
  leaf('appearance', 'Appearance', 'appearance', 'Light and dark mode, colors and theme presets.'),
  leaf('models', 'Models', 'connections', 'Choose models, import catalogs and configure provider routing.'),
  leaf('api', 'API Keys', 'connections', 'Connect providers and search services with API keys.'),
  leaf('github', 'GitHub', 'connections', 'GitHub authentication and repository integration.'),
  leaf('webTools', 'Web Tools', 'extensions', 'Web browsing and search tool preferences.'),
  leaf('currentInfo', 'Current Info', 'extensions', 'Current information and freshness preferences.'),
  leaf('imageGen', 'Image Generation', 'extensions', 'Image generation providers and output settings.', ['Image Gen']),
  leaf('tools', 'Tools', 'extensions', 'Tool access, discovery and large output handling.'),
  leaf('library', 'Library', 'extensions', 'Reusable saved prompts and workflow library.'),
  leaf('rag', 'Knowledge Search (RAG)', 'extensions', 'Knowledge collections, documents, embeddings and retrieval.', [
    'RAG',
  ]),
  leaf('permissions', 'Permissions', 'permissions', 'Approval policies and allowed tool actions.'),
  leaf('agenticCoding', 'Coding Behavior', 'advanced', 'Coding behavior, verification and skill preferences.', [
    'Coding Mode',
  ]),
  leaf('planGoal', 'Plans & Goals', 'advanced', 'Planning mode, goals and execution preferences.'),
  leaf('hooks', 'Hooks', 'advanced', 'Lifecycle hooks and configured commands.'),
  leaf('loops', 'Loops', 'advanced', 'Repeated work, iteration limits and execution budgets.'),
  leaf('orchestration', 'Orchestration', 'advanced', 'Agent coordination and resource limits.'),
  leaf(
    'worldModel',
    'World Model',
    'advanced',
    'Verify, repair and follow through on tool calls against the workspace.',
    ['Workspace World Model', 'Verify'],
  ),
  leaf(
    'snip',
    'Output Filtering (Snip)',
    'advanced',
    'Filter verbose command output and inspect filtering preferences.',
    ['Snip'],
  ),
  leaf('timeouts', 'Timeouts', 'advanced', 'Streaming inactivity and tool execution time limits.'),
  leaf('seedBudget', 'Context Budgets', 'advanced', 'Context window, seed length and token budgets.', ['Seed Budget']),
  leaf('reasoning', 'Reasoning Audit', 'advanced', 'Reasoning history and audit preferences.'),
  leaf('persistence', 'Storage & Recovery', 'advanced', 'Storage, backup, recovery and data management.', [
    'Persistence',
  ]),
  leaf(
    'activity',
    'Activity History',
    'advanced',
    'Diagnostic activity history. Current task attention stays in the sidebar.',
    ['Activity'],
  ),
] as const;

export type SettingsLeafId = (typeof SETTINGS_LEAVES)[number]['id'];

/** An unknown id gives the first page. */
export function settingsLeaf(id: string | null): SettingsLeaf {
  // Null matches no page and so gives the first one too. `as const` makes the list a tuple, so the
  // type of its first element does not include undefined.
  return SETTINGS_LEAVES.find((page) => page.id === id) ?? SETTINGS_LEAVES[0];
}

/** The pages that hold every word of the query, first those whose label begins with it. */
export function searchSettings(query: string): SettingsLeaf[] {
  // Only the ends are trimmed. ' Gen  image ' becomes 'gen  image', with both inner spaces, and
  // splits into the terms 'gen' and 'image'.
  const wanted = query.trim().toLowerCase();
  // Without this, splitting would give a single empty term, which every text includes, and a blank
  // query would list all pages.
  if (!wanted) return [];
  const terms = wanted.split(/\s+/);
  // Compares the whole query with the label, not its single terms: 'image gen' ranks Image
  // Generation first, while 'gen image' still finds it but at rank 1.
  const rank = ({ label }: SettingsLeaf) => (label.toLowerCase().startsWith(wanted) ? 0 : 1);
  // Terms match anywhere, also inside a word and in any order. `filter` returns a new array, so
  // the sort below, which works in place, leaves `SETTINGS_LEAVES` as it is.
  const matches = SETTINGS_LEAVES.filter((page) => terms.every((term) => searchText(page).includes(term)));
  // The sort is stable, so pages of equal rank stay in list order.
  return matches.sort((a, b) => rank(a) - rank(b));
}

/**
 * The fields are joined by a space, and a term contains none, so a term cannot match across the
 * border of two fields.
 */
function searchText({ label, description, group, aliases }: SettingsLeaf): string {
  // The group's label is searched as well: 'tool' finds Library through 'Tools & Extensions',
  // though neither its label nor its description has the word.
  const groupLabel = SETTINGS_GROUPS.find(({ id }) => id === group)?.label;
  return [label, description, groupLabel, ...aliases].join(' ').toLowerCase();
}
