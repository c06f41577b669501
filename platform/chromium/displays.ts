/*
 * Reads the displays' work areas through a page's session, falling back to that page's own
 * `screen` in the same shape when the browser's command fails.
 */
import type { Bounds } from '#bridge';
import type { Session } from './pipe';

/** The work areas, as a page sees them. */
export async function readDisplays(page: Session): Promise<{ all: Bounds[]; primary: Bounds }> {
  const { screenInfos } = await page.send('Emulation.getScreenInfos').catch(() => ownScreen(page));
  const all = screenInfos.map((screen) => ({
    x: screen.availLeft,
    y: screen.availTop,
    width: screen.availWidth,
    height: screen.availHeight,
  }));
  // With no screen marked primary, `findIndex` gives -1 and `all[-1]` is undefined, so the first
  // display is taken.
  const primary = all[screenInfos.findIndex((screen) => screen.isPrimary)] ?? all[0];
  if (!primary) throw new Error('the browser sees no display');
  return { all, primary };
}

/** Older browsers tell only of the display that the page is on. */
async function ownScreen(page: Session) {
  // These properties are getters on the prototype of `screen`, which returning by value would
  // drop, hence the plain copy.
  const expression =
    '(({ availLeft, availTop, availWidth, availHeight }) => ({ availLeft, availTop, availWidth, availHeight }))(screen)';
  const { result } = await page.send('Runtime.evaluate', { expression, returnByValue: true });
  const screen: Record<'availLeft' | 'availTop' | 'availWidth' | 'availHeight', number> = result.value;
  return { screenInfos: [{ ...screen, isPrimary: true }] };
}
