// Looks at a page as a person would: opens it, waits a little for what should appear, and takes a picture.

import { setTimeout as sleep } from 'node:timers/promises';
import type { TabOwner } from '#bridge';
import { asString, cutText, isRecord, listOf, parseJson, trimmedText } from '#services/base';
import { isFailure, SCREENSHOT_SAVED } from '../browser-tools/answers';
import {
  executeBrowserEvaluateReadonly,
  executeBrowserGetCurrentTab,
  executeBrowserScreenshot,
  readVisibleText,
} from '../browser-tools/executors';
import { executeBrowserOpen } from '../browser-tools/open';
import { BLANK_PAGE } from '../tabs/coerce-url';
import { FAILED_TO_LOAD } from '../tabs/tabs';

/**
 * Entries beyond this many are dropped without a note in the report.
 */
const MAX_EXPECTED_TEXT = 20;
const MAX_SELECTORS = 20;
const BODY_PREVIEW_CAP = 2000;
/**
 * An empty HTML document already has three elements: html, head and body.
 */
const FEW_ELEMENTS = 3;
/** Most applications fetch what they show after the page has loaded. */
const PATIENCE_MS = 5000;
/**
 * The pause between two looks. Within the 5000 ms of patience this allows about 20 looks at most,
 * and fewer when the looks themselves take time.
 */
const RETRY_MS = 250;

export interface FrontendQaArgs {
  url?: string;
  expected_text?: string[];
  selectors?: string[];
  case_sensitive?: boolean;
  new_tab?: boolean;
}

interface FrontendQaCheck {
  kind: 'expected_text' | 'selector_exists';
  target: string;
  ok: boolean;
  details?: string;
}

interface FrontendQaReport {
  status: 'passed' | 'needs_review' | 'failed';
  requestedUrl: string;
  finalUrl?: string;
  title?: string;
  screenshotPath?: string;
  bodyTextLength: number;
  bodyTextPreview: string;
  elementCount?: number;
  checks: FrontendQaCheck[];
  openResult: string;
  screenshotResult: string;
  notes: string[];
}

interface Expectations {
  texts: string[];
  selectors: string[];
  caseSensitive: boolean;
}

/**
 * The common result of a page that was inspected and one that never appeared, so that
 * `checkFrontend` builds its report in one place.
 */
interface Findings extends Pick<FrontendQaReport, 'elementCount' | 'checks' | 'screenshotResult' | 'notes'> {
  bodyText: string;
}

/**
 * Opens the page, decides whether it loaded, inspects it, and only then judges. A page that does
 * not open or load still gets a report, filled in by `unseen`, whereas a missing url throws.
 */
export async function checkFrontend(
  args: FrontendQaArgs,
  owner: TabOwner,
  signal?: AbortSignal,
): Promise<FrontendQaReport> {
  const requestedUrl = trimmedText(args.url);
  if (!requestedUrl) throw new Error('frontend_qa: url is required.');
  const expected: Expectations = {
    texts: firstTexts(args.expected_text, MAX_EXPECTED_TEXT),
    selectors: firstTexts(args.selectors, MAX_SELECTORS),
    caseSensitive: args.case_sensitive === true,
  };

  const openResult = await executeBrowserOpen({ url: requestedUrl, new_tab: args.new_tab }, owner, signal);
  const opened = !isFailure(openResult);
  const { finalUrl, title } = opened ? currentTab(owner) : {};
  let findings: Findings;
  if (!opened) {
    findings = unseen(expected, 'open', 'Navigation failed before DOM reads or screenshot capture.');
  } else if (!hasLoaded(requestedUrl, finalUrl, title)) {
    findings = unseen(
      expected,
      'load',
      `Navigation failed after browser_open: ${title ?? finalUrl ?? 'unknown failure'}`,
    );
  } else {
    findings = await inspectPage(expected, owner, signal);
  }

  const { bodyText, elementCount, checks, screenshotResult, notes } = findings;
  // Has to come before `isInDoubt` is worked out, since these warnings count as doubt. They are
  // added to the same array that the report returns.
  if (opened) notes.push(...warningsAbout(findings));
  // The screenshot's answer is text: the path is whatever follows the success marker. Without the
  // marker there is no path, and the status becomes `failed` whatever the checks say.
  const screenshotPath = screenshotResult.startsWith(SCREENSHOT_SAVED)
    ? screenshotResult.slice(SCREENSHOT_SAVED.length)
    : undefined;
  // A run that was given nothing to check cannot pass; at best it needs review. A page that meets
  // its checks but has only 2 elements gets a warning, and so needs review too.
  const isInDoubt = notes.length > 0 || checks.length === 0;
  return {
    status: !screenshotPath || !allHold(checks) ? 'failed' : isInDoubt ? 'needs_review' : 'passed',
    requestedUrl,
    finalUrl,
    title,
    screenshotPath,
    bodyTextLength: bodyText.length,
    bodyTextPreview:
      bodyText.length > BODY_PREVIEW_CAP ? `${cutText(bodyText, BODY_PREVIEW_CAP)}\n... (truncated)` : bodyText,
    elementCount,
    checks,
    openResult,
    screenshotResult,
    notes,
  };
}

function firstTexts(list: unknown, max: number): string[] {
  // Blank entries are removed before the cut, so they do not use up the limit.
  return listOf(list).map(trimmedText).filter(Boolean).slice(0, max);
}

/**
 * The executor answers in JSON text. An answer that is not a record leaves both fields undefined,
 * and `hasLoaded` takes a missing address for a failure.
 */
function currentTab(owner: TabOwner): { finalUrl?: string; title?: string } {
  const tab = parseJson(executeBrowserGetCurrentTab(owner));
  return isRecord(tab) ? { finalUrl: asString(tab.url), title: asString(tab.title) } : {};
}

function hasLoaded(requestedUrl: string, finalUrl?: string, title = ''): boolean {
  // A failed load is recognised by the title of the tab, regardless of case.
  if (!finalUrl || title.toLowerCase().startsWith(FAILED_TO_LOAD.toLowerCase())) return false;
  // Ending on the blank page counts as loaded only if that page was asked for.
  return finalUrl !== BLANK_PAGE || requestedUrl === BLANK_PAGE;
}

/**
 * Still lists a check for each expectation, so that they show up in the report instead of
 * vanishing from it.
 */
function unseen(expected: Expectations, failedStep: 'open' | 'load', note: string): Findings {
  const details = 'Selector was not checked because navigation failed.';
  const selectorChecks = expected.selectors.map(
    (target): FrontendQaCheck => ({ kind: 'selector_exists', target, ok: false, details }),
  );
  return {
    bodyText: '',
    checks: [...checkTexts('', expected), ...selectorChecks],
    screenshotResult: `Skipped: page did not ${failedStep}.`,
    notes: [note],
  };
}

/**
 * Looks once straight away, then again until every check holds or the time is up. The deadline is
 * tested only between looks, so a slow look may end after it. The element count and the picture
 * come last, to show the page as it was once the waiting was over.
 */
async function inspectPage(expected: Expectations, owner: TabOwner, signal?: AbortSignal): Promise<Findings> {
  const deadline = performance.now() + PATIENCE_MS;
  let seen = await look(expected, owner);
  while (!allHold(seen.checks) && performance.now() < deadline) {
    // An abort during the pause rejects here and ends the inspection without a report.
    await sleep(RETRY_MS, undefined, { signal });
    seen = await look(expected, owner);
  }
  const count = parseJson(await executeBrowserEvaluateReadonly({ kind: 'count', selector: '*' }, owner));
  const screenshotResult = await executeBrowserScreenshot({}, owner);
  return { ...seen, elementCount: typeof count === 'number' ? count : undefined, screenshotResult, notes: [] };
}

/** All at once, so that a page which answers nothing costs one time limit. */
async function look(expected: Expectations, owner: TabOwner): Promise<Pick<Findings, 'bodyText' | 'checks'>> {
  const [bodyText, ...selectorChecks] = await Promise.all([
    readVisibleText(owner).catch(() => ''),
    ...expected.selectors.map((selector) => checkSelector(selector, owner)),
  ]);
  return { bodyText, checks: [...checkTexts(bodyText, expected), ...selectorChecks] };
}

/**
 * Looks for a plain substring, not a whole word: without case sensitivity, "Save" is found in
 * "Autosave".
 */
function checkTexts(bodyText: string, { texts, caseSensitive }: Expectations): FrontendQaCheck[] {
  const fold = (text: string) => (caseSensitive ? text : text.toLowerCase());
  const haystack = fold(bodyText);
  return texts.map((target) => {
    const ok = haystack.includes(fold(target));
    return { kind: 'expected_text', target, ok, details: ok ? undefined : 'Text was not found in document.body.' };
  });
}

async function checkSelector(target: string, owner: TabOwner): Promise<FrontendQaCheck> {
  // The answer is text, not a boolean. Anything but "true" or "false" is an explanation of why the
  // selector could not be evaluated, and it is kept in `details`.
  const answer = await executeBrowserEvaluateReadonly({ kind: 'exists', selector: target }, owner);
  const details = answer === 'true' || answer === 'false' ? undefined : `Could not evaluate selector: ${answer}`;
  return { kind: 'selector_exists', target, ok: answer === 'true', details };
}

/**
 * True for an empty list, so without expectations `inspectPage` does not wait. That is also why
 * `checkFrontend` tests for an empty list separately.
 */
function allHold(checks: FrontendQaCheck[]): boolean {
  return checks.every(({ ok }) => ok);
}

/**
 * An element count that could not be read defaults to Infinity, so it does not raise the warning
 * about few elements.
 */
function warningsAbout({ bodyText, elementCount = Infinity, screenshotResult }: Findings): string[] {
  return [
    bodyText === '' && 'The page body has no visible text; inspect the screenshot for canvas-only or blank UI.',
    elementCount <= FEW_ELEMENTS && 'The DOM has very few elements; this can indicate a blank or failed render.',
    isFailure(screenshotResult) && 'Screenshot capture failed.',
  ].filter((note) => note !== false);
}
