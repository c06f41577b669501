// Runs the built program (`node scripts/build.js`) and drives its page in headless Chromium. Benchmarks use this
// too, so it knows nothing of the test runner: tests take `launchProgram` of `#tests/running`, which cleans up.

import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, chromium, type LaunchOptions, type Page } from 'playwright-core';
import { exposed, type IpcResult, isDeclaration, type Namespace, type PushedEvent, type Request } from '#bridge';
import { findBrowser } from '../../platform/find-browser.js';
import { settingsFor } from '../provider/server';
import { callThrough } from './ask';
import { type BackEndOptions, startBackEnd } from './back-end';
import { tempFolder } from './temp';

const UNWANTED_FEATURES = [
  // Each of these starts a process for every new profile, and together they double the cost of a view's test.
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'WebUIOmniboxFullPopup', 'PreloadTopChromeWebUI'],
  ...['InitialWebUI', 'WebUIReloadButton', 'SpareRendererForSitePerProcess'],
  // Our list replaces Playwright's, from which these are.
  ...['AvoidUnnecessaryBeforeUnloadCheckSync', 'DestroyProfileOnBrowserClose', 'PaintHolding', 'HttpsUpgrades'],
  ...['HttpsFirstBalancedModeAutoEnable', 'ThirdPartyStoragePartitioning', 'MediaRouter', 'OptimizationHints'],
];

/**
 * Debian's Chromium without windows of its own does the same with three quarters of the work. No page of a test lives
 * long enough to earn back what its optimising compilers cost.
 */
const FRUGAL = { executablePath: '/usr/bin/chromium-headless-shell', args: ['--js-flags=--no-opt --no-maglev'] };

/** Selects the interface's frame, which stands once the start-up gate has passed. */
export const FRAME = '[data-frame]';

/** A data folder whose model needs no key, so that no key dialog covers the frame. Nothing answers for that model. */
export function keylessUserData(): string {
  const userData = tempFolder();
  writeFileSync(join(userData, 'settings.json'), JSON.stringify(settingsFor('http://127.0.0.1:9/v1')));
  return userData;
}

export type Program = Awaited<ReturnType<typeof startProgram>>;

/** Starts the program in the address mode, and returns once its page has loaded. */
export async function startProgram(options: BackEndOptions = {}) {
  const [browser, backEnd] = await Promise.all([launchHeadless(), startBackEnd(options)]);
  const stop = () => backEnd.stop().finally(() => browser.close());
  const kill = () => backEnd.kill().finally(() => browser.close());
  try {
    const page = await openPage(browser, await backEnd.nextAddress());
    return { ...backEnd, ...drive(page), browser, stop, kill };
  } catch (error) {
    await kill();
    throw error;
  }
}

export function launchHeadless(options?: Omit<LaunchOptions, 'args'>): Promise<Browser> {
  const isFrugal = !process.env.OSKAVEL_BROWSER && existsSync(FRUGAL.executablePath);
  const { executablePath, args } = isFrugal ? FRUGAL : { executablePath: findBrowser(), args: [] };
  const allArgs = ['--disable-gpu', `--disable-features=${UNWANTED_FEATURES}`, ...args];
  return chromium.launch({ executablePath, args: allArgs, ...options });
}

/** Opens the address in a fresh browser profile, and records every event from the page's first moment. */
export async function openPage(browser: Browser, address: string): Promise<Page> {
  const page = await (await browser.newContext()).newPage();
  await page.addInitScript(RECORDER);
  await page.goto(address);
  return page;
}

/** For a page that is open already: records its events from now on. */
export async function recordEventsOf(page: Page): Promise<void> {
  await page.addInitScript(RECORDER);
  await page.evaluate(RECORDER);
}

/** `ask`, `call` and `received`, through the `api` object of a real page. */
export function drive(page: Page) {
  function ask<Args extends unknown[], Data>(request: Request<Args, Data>, ...args: Args): Promise<IpcResult<Data>> {
    const path = MEMBERS.find(({ channel }) => channel === request.channel)?.path;
    if (!path) throw new Error(`The interface cannot send ${request.channel}`);
    return page.evaluate(callMethod, { path, args: args as unknown[] }) as Promise<IpcResult<Data>>;
  }
  return {
    page,
    ask,
    /** The data of a request that must succeed; a failure is thrown. */
    call: callThrough(ask),
    /** The payloads that the page has received on this event since it last loaded. */
    received: <Payload>({ channel }: PushedEvent<Payload>): Promise<Payload[]> =>
      page.evaluate((channel) => Reflect.get(window, 'recordedEvents')[channel] ?? [], channel),
  };
}

interface Member {
  /** Where it stands in `api`. */
  path: string[];
  channel?: string;
  kind: string;
}

export const MEMBERS = membersOf(exposed, []);

/** tsx wraps named functions in `__name`, also those that are sent to the page. */
const RECORDER = `globalThis.__name = (wrapped) => wrapped;
  (${recordEvents})(${JSON.stringify(MEMBERS.filter(({ kind }) => kind !== 'request'))})`;

function membersOf(namespace: Namespace, above: string[]): Member[] {
  return Object.entries(namespace).flatMap(([name, member]): Member[] => {
    const path = [...above, name];
    if (!isDeclaration(member)) return membersOf(member, path);
    return [{ path, kind: member.kind, channel: member.kind === 'group' ? undefined : member.channel }];
  });
}

type Method = (...args: unknown[]) => unknown;

/** Runs in the page. */
function callMethod({ path, args }: { path: string[]; args: unknown[] }): unknown {
  return (path.reduce((owner, name) => Reflect.get(owner, name), window.api as object) as Method)(...args);
}

/** Runs in the page. The first change of state comes after the bridge script and before the interface's code. */
function recordEvents(subscriptions: Member[]): void {
  const recordedEvents: Record<string, unknown[]> = {};
  const record = (channel: string, payload: unknown) => {
    recordedEvents[channel] ??= [];
    recordedEvents[channel].push(payload);
  };
  Object.assign(window, { recordedEvents });
  const subscribe = () => {
    for (const { path, channel } of window.api ? subscriptions : []) {
      const on = path.reduce((owner, name) => Reflect.get(owner, name), window.api as object) as Method;
      on((event: { channel: string; payload: unknown }) =>
        channel ? record(channel, event) : record(event.channel, event.payload),
      );
    }
  };
  if (window.api) subscribe();
  else document.addEventListener('readystatechange', subscribe, { once: true });
}
