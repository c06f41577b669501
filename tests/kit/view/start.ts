// The real back end and one browser, showing a test page or the real interface. Benchmarks use this too, so it
// knows nothing of the test runner: tests take `useView` of `#tests/view`, which cleans up.

import { join } from 'node:path';
import type { BrowserContext, Page } from 'playwright-core';
import type { IpcResult, PushedEvent, Request } from '#bridge';
import { createLink } from '../../../platform/link';
import { callThrough } from '../ask';
import { type BackEnd, type BackEndOptions, startBackEnd } from '../back-end';
import { REPOSITORY } from '../fakes/desktop';
import { launchHeadless } from '../program';
import { tempFolder } from '../temp';
import { bundleEntry, installFolderFor } from './bundles';
import { askHandler, consultTest, printAddress, pushToPage, runInBackEnd } from './calls';
import type { Domains } from './entry';
import { compose } from './input-method';
import { createRequestRules } from './requests';

/** Marks a request that the kit itself sends through the page, which is neither recorded nor handled. */
const ROUND_TRIP = 'round trip of the test kit';

const VIEWPORT = { width: 1280, height: 800 };
/** What a test does through these cannot be undone, so the next one gets a new browser profile. */
const LASTING = ['addInitScript', 'clock', 'context', 'exposeBinding', 'exposeFunction', 'on', 'once', 'route'];

export interface ViewOptions extends Pick<BackEndOptions, 'userData' | 'cwd' | 'env'> {
  /** A `*.test-page.tsx` file to show in place of the interface. */
  page?: URL;
}

export type View<Exported> = Awaited<ReturnType<typeof startView<Exported>>>;

/** `Exported` is the type of the test page's module. */
export async function startView<Exported = unknown>(options: ViewOptions = {}) {
  const { userData = tempFolder(), cwd = tempFolder() } = options;
  const [entry, installFolder] = await Promise.all([bundleEntry(), installFolderFor(options.page)]);
  const env = { HOME: tempFolder(), INSTALL_FOLDER: installFolder, ...options.env };
  const rules = createRequestRules();
  const problems: string[] = [];
  const { link, connect, receive, disconnect } = createLink();
  link.answer(consultTest, (channel, ...args) =>
    args[0] === ROUND_TRIP ? { success: true, data: null } : rules.consult(channel, ...args),
  );

  async function launch(): Promise<BackEnd> {
    const started = await startBackEnd({ entry, ipc: true, userData, cwd, env });
    // A message that crosses the program's end is lost, which is no fault of the test.
    connect((text) => started.child.send(text, () => {}));
    started.child.on('message', receive).on('exit', disconnect);
    await started.nextAddress();
    return started;
  }

  let backEnd = await launch();
  // Scroll bars take room in the real window too.
  const browser = await launchHeadless({ ignoreDefaultArgs: ['--hide-scrollbars'] });
  let context: BrowserContext;
  let page: Page;
  let isWorn = false;

  async function newProfile(): Promise<void> {
    isWorn = false;
    context = await browser.newContext({ viewport: VIEWPORT, permissions: ['clipboard-read', 'clipboard-write'] });
    context.setDefaultTimeout(20_000);
    await context.addInitScript('globalThis.__name = (wrapped) => wrapped');
    page = await context.newPage();
    page.on('pageerror', (error) => problems.push(error.stack || error.message));
    page.on('console', (message) => {
      if (message.type() !== 'error') return;
      if (message.text().includes('Content Security Policy')) problems.push(message.text());
      else console.error('[page]', message.text());
    });
  }

  async function open(): Promise<void> {
    await link.call(printAddress);
    // Only the newest of the printed addresses opens the page.
    while (!(await page.goto(await backEnd.nextAddress()))?.ok());
  }

  async function ask<Args extends unknown[], Data>(request: Request<Args, Data>, ...args: Args) {
    return (await link.call(askHandler, request.channel, ...request.pack(...args))) as IpcResult<Data>;
  }

  /** The answer shows that the page is connected, and travels behind every event that was pushed before it. */
  function roundTrip(): Promise<unknown> {
    return page.evaluate((marker) => window.api.clipboard.writeText(marker), ROUND_TRIP);
  }

  /** The back end keeps a copy of the local storage, and would hand it to the next profile. */
  async function emptyStorage(): Promise<void> {
    await page.evaluate('localStorage.clear(); sessionStorage.clear(); Storage.prototype.setItem = () => {}');
    await roundTrip();
  }

  /**
   * The interface loads with half the work where it has run before. A blank page would end the process that knows it,
   * a picture of the same server does not.
   */
  async function cleanPage(): Promise<void> {
    await page.mouse.move(-1, -1);
    if (page.url() !== 'about:blank') await page.goto(new URL('/icon.png', page.url()).href);
    await context.clearCookies();
    await page.setViewportSize(VIEWPORT);
    await page.emulateMedia({ media: null, colorScheme: null, reducedMotion: null, forcedColors: null });
  }

  await newProfile();
  return {
    ...rules.controls,
    userData,
    /** The folder that the program was started in. */
    workspace: cwd,
    /** The page's uncaught errors, and what the content policy has refused it. */
    problems,
    /** Real keys, a real mouse and locators. It is blank until `open`. */
    get page() {
      return new Proxy(page, {
        get(page, name) {
          if (LASTING.includes(String(name))) isWorn = true;
          const member = Reflect.get(page, name);
          return typeof member === 'function' ? member.bind(page) : member;
        },
      });
    },
    /** Everything that the back end has printed. */
    output: () => backEnd.output(),
    /** Loads the page, or loads it again. */
    open,
    /** Asks the real handler directly: the page need not be open, and no rule or record applies. */
    ask,
    /** The data of a request that must succeed; a failure is thrown. */
    call: callThrough(ask),
    /** Pushes an event, and returns once the page's listeners have had it. */
    async push<Payload>({ channel }: PushedEvent<Payload>, payload: NoInfer<Payload>): Promise<void> {
      await roundTrip();
      await link.call(pushToPage, channel, payload);
      await roundTrip();
    },
    /** Returns once the page has heard of it: of two changes within one frame it would hear nothing. */
    async resize(size: typeof VIEWPORT): Promise<void> {
      await page.setViewportSize(size);
      await page.evaluate(async ({ width, height }) => {
        const nextFrame = () => new Promise(requestAnimationFrame);
        while (innerWidth !== width || innerHeight !== height) await nextFrame();
        await nextFrame();
      }, size);
    },
    /** Runs `work` in the page, on what the test page exports. It can capture nothing. */
    inPage: <Result, Argument = undefined>(
      work: (exported: Exported, argument: Argument) => Result,
      argument?: Argument,
    ) => page.evaluate(`(${work})(window.testPage, ${JSON.stringify(argument)})`) as Promise<Awaited<Result>>,
    /** Runs `work` in the back end, to fill or read its stores. It can capture nothing. */
    inBackEnd: <Result, Argument = undefined>(
      work: (domains: Domains, argument: Argument) => Result,
      argument?: Argument,
    ) => link.call(runInBackEnd, String(work), argument) as Promise<Awaited<Result>>,
    compose: (draft: string) => compose(page, draft),
    /** Writes dist/screenshots/<name>.png, and answers its path. */
    async screenshot(name: string, { fullPage = false } = {}): Promise<string> {
      const path = join(REPOSITORY, 'dist', 'screenshots', `${name}.png`);
      await page.screenshot({ path, fullPage, animations: 'disabled' });
      return path;
    },
    /** Ends the program and opens it again, with its data and the page's local storage. */
    async restart(how: 'stop' | 'kill' = 'stop'): Promise<void> {
      // What the page has just stored may still be on its way. A blank page has nothing to send.
      if (how === 'stop') await roundTrip().catch(() => {});
      await backEnd[how]();
      await page.goto('about:blank');
      backEnd = await launch();
      await open();
    },
    /** A blank page with nothing stored, no rule and no record. The back end keeps its data. */
    async reset(): Promise<void> {
      // A page that never opened has no storage.
      await emptyStorage().catch(() => {});
      if (isWorn) await context.close().then(newProfile);
      else await cleanPage();
      rules.forget();
      problems.length = 0;
    },
    stop: () => browser.close().finally(backEnd.stop),
  };
}
