// The view browser: a second, headless browser for the pages that the user and the models browse. It has a profile
// of its own, and knows nothing of the bridge. The main window shows its pages as a stream of pictures.

import { join } from 'node:path';
import type { App, BrowserView } from '../contract';
import type { MainPage } from '../server/page';
import { reportPixelRatio } from './calls';
import { type RunningBrowser, startViewBrowser } from './pages';
import { createScreen } from './screen';
import { createView } from './view';

export function createViewBrowser(app: App, mainPage: MainPage) {
  const screen = createScreen(mainPage);
  let running: RunningBrowser | undefined;
  let pixelRatio = 1;
  mainPage.answer(reportPixelRatio, (ratio) => {
    pixelRatio = ratio;
  });

  function start(): RunningBrowser {
    const browser = startViewBrowser(join(app.path('userData'), 'view-profile'), pixelRatio);
    void browser.ended.then(() => {
      running = undefined;
    });
    return browser;
  }

  return {
    createView(): BrowserView {
      running ??= start();
      return createView(running, screen);
    },
    close: async () => running?.close(),
  };
}
