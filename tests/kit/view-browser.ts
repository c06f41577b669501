/*
 * Replaces the fake desktop's browser views with ones from a real view browser, which is shared by
 * the file's tests and closed after the last. Views are collected as they are created, and closed
 * after each test.
 */
import { afterAll, afterEach, beforeEach, vi } from 'vitest';
import type { BrowserView } from '#platform';
import { createRequestTable } from '../../platform/requests';
import { createMainPage } from '../../platform/server/page';
import { createViewBrowser } from '../../platform/view-browser';
import { type TestDesktop, useDesktop } from './desktop';
import { createFakeDesktop } from './fakes/desktop';
import { tempFolder } from './temp';

/** Makes the browser views of the fake desktop real pages, in one view browser for the file. Nothing shows them. */
export function useViewBrowser(desktop: TestDesktop = useDesktop()): TestDesktop {
  const browser = createViewBrowser(createFakeDesktop(tempFolder()).app, createMainPage(createRequestTable()));
  const views: BrowserView[] = [];
  beforeEach(() => {
    vi.stubEnv('OSKAVEL_NO_SANDBOX', '1');
    desktop.views.browser = () => {
      const view = browser.createView();
      views.push(view);
      return view;
    };
  });
  afterEach(() => {
    // `splice(0)` empties the shared list while handing over its views, so the next test does not
    // close them again.
    for (const view of views.splice(0)) view.close();
  });
  afterAll(browser.close);
  return desktop;
}
