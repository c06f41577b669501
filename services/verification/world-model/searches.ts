// A model that looks for something that is not there tends to run the same search again and again.

import { readdirSync } from 'node:fs';
import { identifySearchCommand } from './commands';
import { getSearches, recordSearch, type SearchRecord } from './observations';
import { relativePath, shellDirectory, type TaskWorkspace } from './paths';

const ZERO_MATCH_LEDGER_THRESHOLD = 3;
/**
 * Only the latest ten are quoted, while the hint goes by the full number of empty searches.
 */
const MAX_LISTED_SEARCHES = 10;
const MAX_LISTED_DIRS = 12;

type SearchRedundancyResult = { redundant: false } | { redundant: true; message: string };

/**
 * To be asked before the command runs. It refuses only a lone search that found nothing in the
 * same folder and has not expired since. A search that had matches is let through, as is one whose
 * folder lies outside the workspace.
 */
export function checkSearchRedundancy(task: TaskWorkspace, command: string, cwd?: string): SearchRedundancyResult {
  const search = identifySearchCommand(command);
  const directory = search && shellDirectory(task, cwd);
  if (!search || !directory) return { redundant: false };
  const here = relativePath(task.workspaceRoot, directory);
  const searches = getSearches(task.conversationId);
  const empty = searches.filter(({ hits, expired }) => hits === 0 && !expired);
  // The scope must match too, since the same words run in another folder look through other files.
  if (!empty.some(({ query, scope }) => query === search.key && scope === here)) return { redundant: false };

  // This gets all the records, expired ones and those with matches included: a folder that was
  // searched before the last edit still counts as tried.
  const uncovered = uncoveredTopLevelDirs(task.workspaceRoot, searches);
  // `JSON.stringify` drops a key whose value is undefined, so with no folder left to suggest the
  // list is absent and not empty.
  const message = JSON.stringify({
    error: 'redundant_search',
    reason: 'This exact search already ran on the unchanged workspace and found nothing. It was NOT re-executed.',
    searches_since_last_edit: empty.slice(-MAX_LISTED_SEARCHES).map(({ query }) => `- "${query}" → 0 matches`),
    top_level_dirs_not_yet_searched: uncovered.length > 0 ? uncovered : undefined,
    hint:
      empty.length >= ZERO_MATCH_LEDGER_THRESHOLD
        ? 'Three or more searches found nothing. Try a different term, search one of the unsearched directories, or ask the user where to look (ask_user_question).'
        : 'Vary the search term or scope instead of repeating it.',
  });
  return { redundant: true, message };
}

/** Records nothing for a command that is no search. `directory` is where it ran. */
export function recordSearchCommandOutcome(task: TaskWorkspace, command: string, found: boolean, directory: string) {
  const search = identifySearchCommand(command);
  if (search) recordSearch(task.conversationId, search.key, relativePath(task.workspaceRoot, directory), found ? 1 : 0);
}

/**
 * A folder counts as covered when its name occurs anywhere in a query or a scope. After `grep -r
 * foo src` run at the root, `src` is left out and `lib` is listed.
 */
function uncoveredTopLevelDirs(workspaceRoot: string, searches: readonly SearchRecord[]): string[] {
  const mentioned = searches.map(({ query, scope }) => `${query} ${scope}`).join(' ');
  try {
    return readdirSync(workspaceRoot, { withFileTypes: true })
      .flatMap((entry) => (entry.isDirectory() ? entry.name : []))
      .filter((name) => !name.startsWith('.') && name !== 'node_modules' && !mentioned.includes(name))
      .slice(0, MAX_LISTED_DIRS);
  } catch {
    // The refusal does not depend on the folders: if the root cannot be read, it goes out without
    // them.
    return [];
  }
}
