// The program's page in a browser that nothing watches. Playwright has every WebSocket message copied to itself,
// which takes longer than sending it.

import { type BackEndOptions, startBackEnd } from '#tests/back-end';
import { tempFolder } from '#tests/temp';
import { launchBrowser } from '../../platform/chromium/launch';

export async function startBarePage(options?: BackEndOptions) {
  process.env.OSKAVEL_NO_SANDBOX = '1';
  const backEnd = await startBackEnd(options);
  const { pipe, close } = launchBrowser(tempFolder(), ['--headless', '--no-sandbox']);
  const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank' });
  const session = pipe.session((await pipe.send('Target.attachToTarget', { targetId, flatten: true })).sessionId);
  await session.send('Page.enable');
  const loaded = new Promise((resolve) => session.on('Page.loadEventFired', resolve));
  await session.send('Page.navigate', { url: await backEnd.nextAddress() });
  await loaded;

  return {
    session,
    /** Like `page.evaluate`: `work` can capture nothing. */
    async evaluate<Argument, Result>(work: (argument: Argument) => Result, argument: Argument) {
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: `(${work})(${JSON.stringify(argument)})`,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(result.description);
      return result.value as Awaited<Result>;
    },
    stop: () => Promise.all([backEnd.stop(), close()]),
  };
}
