import type { Page } from 'playwright-core';

/** Reloads the page with the dialogs' shadow root left open, so that locators find what is in it. */
export async function revealDialogs(page: Page): Promise<void> {
  await page.addInitScript(`{
    const { attachShadow } = Element.prototype;
    Element.prototype.attachShadow = function () { return attachShadow.call(this, { mode: 'open' }); };
  }`);
  await page.reload();
  // Once a request is answered, the back end has the new page.
  await page.evaluate(() => window.api.app.getDataDir());
}
