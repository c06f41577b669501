// What the browser tools do on a page. Each works on its owner's tabs alone, and answers text, also when it fails.

import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { TabOwner } from '#bridge';
import { asString, cutText, errorCode, trimmedText, userDataPath } from '#services/base';
import { type BrowserTab, getActiveTab, getTab, summarizeTab } from '../tabs/tabs';
import { failure, NO_TAB, SCREENSHOT_SAVED } from './answers';
import { clickScript, READ_KINDS, type ReadKind, readScript, typeScript, VISIBLE_TEXT_SCRIPT } from './page-scripts';

/**
 * Bounds page scripts, captures and the read of the visible text.
 */
const PAGE_TIMEOUT_MS = 15_000;
const FIND_TIMEOUT_MS = 5000;
/**
 * Counted in characters. readScript is asked for one more than this, so that runInPage can tell a
 * cut answer from one that just fits: 30000 characters come back whole, 30001 are shortened and
 * marked.
 */
const RESULT_CAP = 30_000;
export const MAX_LIMIT = 50;

/**
 * The scripts for title, url and meta do not use the selector, and links falls back to "a".
 */
const KINDS_WITHOUT_SELECTOR: ReadKind[] = ['title', 'url', 'meta', 'links'];

interface TabArgs {
  tab_id?: string;
}

export async function executeBrowserClick(args: TabArgs & { selector?: string }, owner?: TabOwner): Promise<string> {
  const selector = trimmedText(args.selector);
  if (!selector) return 'Error: selector is required.';
  // A missing tab needs no check here, because runInPage turns null into NO_TAB. The gesture lets
  // the page react as it would to a person, for instance by opening a window.
  return runInPage(resolveTabArg(args, owner), clickScript(selector), { userGesture: true });
}

export async function executeBrowserType(
  args: TabArgs & { selector?: string; text?: string },
  owner?: TabOwner,
): Promise<string> {
  const selector = trimmedText(args.selector);
  if (!selector) return 'Error: selector is required.';
  // The text does not go through trimmedText as the selector does, since spaces at its ends may be
  // meant.
  return runInPage(resolveTabArg(args, owner), typeScript(selector, asString(args.text) ?? ''), { userGesture: true });
}

export async function executeBrowserFind(
  args: TabArgs & { text?: string; case_sensitive?: boolean },
  owner?: TabOwner,
): Promise<string> {
  const text = asString(args.text);
  if (!text) return 'Error: text is required.';
  const tab = resolveTabArg(args, owner);
  if (!tab) return NO_TAB;
  const options = { matchCase: args.case_sensitive === true, timeoutMs: FIND_TIMEOUT_MS };
  // A find that rejects counts as zero matches, so the tool answers "No matches" then instead of
  // rejecting.
  const count = await tab.view.find(text, options).catch(() => 0);
  return count > 0 ? `Found ${count} match(es)` : 'No matches';
}

export async function executeBrowserScreenshot(args: TabArgs, owner?: TabOwner): Promise<string> {
  const tab = resolveTabArg(args, owner);
  if (!tab) return NO_TAB;
  try {
    // Saving stays inside the try, so an error of the disk comes back as text just as one of the
    // capture does.
    return SCREENSHOT_SAVED + (await saveScreenshot(await tab.view.capturePng({ timeoutMs: PAGE_TIMEOUT_MS })));
  } catch (error) {
    return failure('page capture failed', error);
  }
}

/** A name that is taken gives way to the next millisecond's. */
async function saveScreenshot(png: Uint8Array): Promise<string> {
  const folder = userDataPath('artifacts', 'browser-screenshots');
  await mkdir(folder, { recursive: true });
  for (let time = Date.now(); ; time++) {
    const path = join(folder, `screenshot-${time}.png`);
    try {
      // The wx flag makes the write fail when the file exists. Of two captures in the same
      // millisecond, the second gets EEXIST and tries again with time + 1, so neither overwrites
      // the other. Any other error would repeat forever and is thrown.
      await writeFile(path, png, { flag: 'wx' });
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

export function executeBrowserGetCurrentTab(owner?: TabOwner): string {
  const tab = getActiveTab(owner);
  if (!tab) return 'No active tab';
  // The owner is internal and is left out of the JSON that the tool returns.
  const { ownerId, ...described } = summarizeTab(tab);
  return JSON.stringify(described);
}

export async function executeBrowserEvaluateReadonly(
  args: { kind: ReadKind; selector?: string; attr?: string; limit?: number },
  owner?: TabOwner,
): Promise<string> {
  const { kind } = args;
  const [selector, attr] = [trimmedText(args.selector), trimmedText(args.attr)];
  if (!READ_KINDS.includes(kind)) return `Error: kind must be one of ${READ_KINDS.join(', ')}.`;
  if (!selector && !KINDS_WITHOUT_SELECTOR.includes(kind)) return `Error: selector is required for kind="${kind}".`;
  if (!attr && kind === 'attr') return 'Error: attr is required when kind="attr".';
  if (!attr && kind === 'meta') return 'Error: attr (meta name) is required when kind="meta".';

  // Forces the limit into 1 to MAX_LIMIT as a whole number: a missing one gives NaN and so 1, 0
  // gives 1, 2.7 gives 2, and 500 gives 50.
  const limit = Math.min(Math.max(Math.trunc(Number(args.limit)) || 1, 1), MAX_LIMIT);
  const script = readScript({ kind, selector: selector || 'a', attr, limit }, RESULT_CAP + 1);
  // With a gesture the page could open a window, which would become the active tab and get what is typed next.
  return runInPage(getActiveTab(owner), script, { userGesture: false });
}

/** All the text that a person could read in the owner's active tab, however long. Rejects when the page does not answer. */
export async function readVisibleText(owner?: TabOwner): Promise<string> {
  const text = await getActiveTab(owner)?.view.run(VISIBLE_TEXT_SCRIPT, {
    userGesture: false,
    timeoutMs: PAGE_TIMEOUT_MS,
  });
  return trimmedText(text);
}

/**
 * The owner goes along with the id, so the id of another task's tab finds nothing and ends as
 * NO_TAB. An empty id counts as none given.
 */
function resolveTabArg({ tab_id }: TabArgs, owner?: TabOwner): BrowserTab | null {
  return tab_id ? getTab(tab_id, owner) : getActiveTab(owner);
}

/**
 * Turns a missing tab, a rejected run and a run past the time limit into error texts, so callers
 * need no try of their own. Errors that a script catches itself arrive as ordinary answers, such
 * as "type-error: …".
 */
async function runInPage(
  tab: BrowserTab | null,
  script: string,
  { userGesture }: { userGesture: boolean },
): Promise<string> {
  if (!tab) return NO_TAB;
  try {
    const answer = String(await tab.view.run(script, { userGesture, timeoutMs: PAGE_TIMEOUT_MS }));
    return answer.length > RESULT_CAP ? `${cutText(answer, RESULT_CAP)}\n[truncated at ${RESULT_CAP} chars]` : answer;
  } catch (error) {
    return failure('page script failed', error);
  }
}
