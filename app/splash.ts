/*
 * Shows a splash window during the start and later swaps it for the main window. The page is one
 * HTML string with the image embedded as base64, so it refers to no other file. The caller keeps
 * the window from createSplashWindow and hands it to closeSplashWhenReady.
 */
import { readFileSync } from 'node:fs';
import { type AppWindow, desktop, FIRST_WINDOW } from '#platform';
import { errorMessage, resourcePath } from '#services/base';

/** Counted from the start of the process. */
const SPLASH_MIN_MS = 3000;

export function createSplashWindow(): AppWindow {
  const { width, height } = FIRST_WINDOW;
  const splash = desktop().windows.create({ bridge: false, width, height });
  splash.loadHtml(splashPage());
  return splash;
}

/** The only place where the main window is first shown. */
export function closeSplashWhenReady(splash: AppWindow | undefined, main: AppWindow): void {
  // If 1200 ms have passed since the process began, the swap waits another 1800 ms. After 3500 ms
  // the wait is 0, yet the swap still runs in a later turn of the event loop.
  setTimeout(
    () => {
      splash?.close();
      main.show();
    },
    Math.max(0, SPLASH_MIN_MS - performance.now()),
  );
}

function splashPage(): string {
  return `<style>
  body { margin: 0; height: 100vh; overflow: hidden; display: grid; place-items: center; background: ${FIRST_WINDOW.background} }
  img { max-width: 100vw; max-height: 100vh; animation: appear 600ms ease-out }
  @keyframes appear { from { opacity: 0; scale: 0.96 } }
</style>
${splashImage()}`;
}

function splashImage(): string {
  const path = resourcePath('splash.png');
  try {
    return `<img alt="Oskavel" src="data:image/png;base64,${readFileSync(path, 'base64')}">`;
  } catch (error) {
    console.error('[main] splash image read failed:', errorMessage(error), path);
    // Without the image the page still shows its background, and the start goes on.
    return '';
  }
}
