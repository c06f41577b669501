/*
 * Measures two waits in a headless browser: from the start of the back-end process to the first
 * paint and the frame, and from the push of an approval request with a large patch to a dialog
 * that can be answered. The first part stops its back end and browser before the second begins.
 * Times from the page are turned into epoch milliseconds where they are set against times taken in
 * this process.
 */
import type { Page } from 'playwright-core';
import { tools } from '#bridge';
import { startBackEnd } from '#tests/back-end';
import { FRAME, launchHeadless, openPage } from '#tests/program';
import { startView } from '#tests/view/start';
import { figure, round } from './figures';
import { firstPaint } from './first-paint';

const PATCH_BYTES = 5_000_000;

await start();
await denyLargePatch();

async function start(): Promise<void> {
  const browser = await launchHeadless();
  const backEnd = await startBackEnd();
  const address = await backEnd.nextAddress();
  const printed = Date.now() - backEnd.startedAt;
  const page = await openPage(browser, address);
  const frame = (await whenDrawn(page, FRAME)) - backEnd.startedAt;
  const painted = (await firstPaint(page)) - backEnd.startedAt;
  figure('process start to first paint, address mode', painted, 'ms', `address printed after ${printed} ms`);
  figure('process start to the frame, address mode', frame, 'ms');
  await Promise.all([backEnd.stop(), browser.close()]);
}

/** From the moment at which the page has the request until the dialog is drawn and the page free to take a click. */
async function denyLargePatch(): Promise<void> {
  const view = await startView();
  const { page } = view;
  view.answer(tools.respondToApproval, () => null);
  await view.open();
  await page.locator(FRAME).waitFor();

  const line = '+  const delay = backoff(attempt); // "again"\n';
  // `repeat` drops the fraction: the line has 46 characters, so 5,000,000 / 46 gives 108,695 lines
  // and 4,999,970 characters.
  const patch = line.repeat(PATCH_BYTES / line.length);
  const deny = page.getByRole('button', { name: 'Deny' });
  await page.evaluate(() => {
    window.api.tools.onApprovalRequired(() => void performance.mark('asked'));
  });
  // The wait is set up before the push, so the page already looks for the dialog when the request
  // arrives.
  const drawn = whenDrawn(page, '[role="dialog"] pre');
  const pushedAt = Date.now();
  await view.push(tools.onApprovalRequired, {
    ...{ callId: 'call', toolId: 'apply_patch', name: 'apply_patch', serverId: 'internal' },
    ...{ providerKind: 'native', risks: ['write'], args: { patch } },
  });
  const drawnAt = await drawn;
  const askedAt = await page.evaluate(
    () => performance.timeOrigin + performance.getEntriesByName('asked')[0]!.startTime,
  );

  const { x, y } = (await deny.boundingBox())!;
  const clickedAt = performance.now();
  // A raw click at a known position skips the checks that a locator's click makes first, which
  // would count in the time to the answer.
  await page.mouse.click(x + 10, y + 10);
  while (view.sent(tools.respondToApproval).length === 0) await page.waitForTimeout(1);
  const beside = `${round(askedAt - pushedAt)} ms on the way before, ${round(performance.now() - clickedAt)} ms from click to answer`;
  figure('request with a patch of 5 MB until "Deny" can answer', drawnAt - askedAt, 'ms', beside);
  await view.stop();
}

/** The end of the first frame that holds the element, in milliseconds since the epoch. */
function whenDrawn(page: Page, selector: string): Promise<number> {
  return page.evaluate(async (selector) => {
    while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
    // A frame's callbacks run before it is painted. The timeout ends in a later task, so the clock
    // is read after the frame's own work.
    await new Promise((resolve) => setTimeout(resolve));
    return performance.timeOrigin + performance.now();
  }, selector);
}
