/*
 * Checks the session service, the site policy and the adapter over them, against fake debuggers
 * and fake browser views. The tests go from sharing and ending a session, through decisions for an
 * origin, to the adapter, where tab ownership and the page's own address decide who may attach.
 * Developer mode is switched on before each test, because attaching is refused without it.
 */
import { getEventListeners } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import { patchSettings, updateSettings } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { createFakeDebugger } from '#tests/fakes/browser-view';
import { closeTab, navigate, newTab } from '../tabs/tabs';
import { browserDeveloperCdpAdapter as adapter } from './adapter';
import { browserCdpSessions as sessions } from './sessions';
import {
  assertBrowserDeveloperUrlAllowed,
  resolveBrowserDeveloperSitePolicy,
  setBrowserDeveloperSitePolicy,
} from './site-policy';

const desktop = useDesktop();
/**
 * Each call makes a new fake debugger, so two targets with the same id still count as different
 * owners.
 */
const target = (id = 'tab-1') => ({ id, debugger: createFakeDebugger() });
beforeEach(() => patchSettings({ browserDeveloperModeEnabled: true }));

test('a tab has one session, which its users share', () => {
  const [tab, other] = [target(), target('tab-2')];
  const heard = vi.fn();
  expect(sessions.attach(tab)).toEqual({
    targetId: 'tab-1',
    protocolVersion: '1.3',
    attached: true,
    reattached: false,
  });
  sessions.subscribe('tab-1', heard);
  // The second attach joins the open session, and the one message below is heard once, so joining
  // adds no second debugger listener.
  expect(sessions.attach(tab).reattached).toBe(true);
  tab.debugger.emitMessage('Log.entryAdded', { text: 'x' });
  expect(heard.mock.calls).toEqual([['Log.entryAdded', { text: 'x' }]]);

  // Ownership is held both ways: one id cannot change its debugger, and one debugger cannot serve
  // a second id.
  expect(() => sessions.attach(target())).toThrow('CDP target tab-1 already has a different owner');
  expect(() => sessions.attach({ ...tab, id: 'tab-2' })).toThrow('CDP debugger is already owned by target tab-1');
  // Attached directly, the debugger has no session in the service, yet it reports itself as
  // attached.
  other.debugger.attach();
  expect(() => sessions.attach(other)).toThrow("already attached outside Oskavel's session service");
  other.debugger.detach();
  // With both versions refused, the error carries the message of the last try.
  other.debugger.lacking = ['1.3', 'latest'];
  expect(() => sessions.attach(other)).toThrow('Unable to attach CDP target tab-2: no version latest');
  other.debugger.lacking = ['1.3'];
  expect(sessions.attach(other).protocolVersion).toBe('latest');
  sessions.detachAll();
  expect([tab.debugger.isAttached(), other.debugger.isAttached()]).toEqual([false, false]);
});

test('a session follows the latest signal, and its end is told once however it comes', async () => {
  const tab = target();
  const [first, second] = [new AbortController(), new AbortController()];
  const ended: string[] = [];
  sessions.onSessionEnd((id) => ended.push(id));
  // The second signal replaces the first, and the attach without a signal leaves the second bound.
  // Aborting the first therefore ends nothing.
  for (const signal of [first.signal, second.signal, undefined]) sessions.attach(tab, { signal });
  first.abort();
  await sessions.sendCommand('tab-1', 'Page.enable', {}, { signal: second.signal });
  // The one listener left is the session's own. The command's listener has to go once it is
  // answered, and polling allows for that happening a little later.
  await expect.poll(() => getEventListeners(second.signal, 'abort')).toHaveLength(1);

  // This command never gets an answer, so only the abort can settle it.
  tab.debugger.answer = () => new Promise(() => {});
  const command = sessions.sendCommand('tab-1', 'Page.enable', {}, { signal: second.signal });
  second.abort();
  await expect(command).rejects.toMatchObject({ name: 'AbortError', message: 'Browser CDP session cancelled' });
  expect([ended, tab.debugger.isAttached()]).toEqual([['tab-1'], false]);
  await expect(sessions.sendCommand('tab-1', 'Page.enable')).rejects.toThrow('No CDP session for target tab-1');

  sessions.attach(tab);
  // Losing the debugger from its own side goes through the same cleanup, so the id is told once
  // more, for the second session.
  tab.debugger.lose();
  expect([ended, sessions.get('tab-1')]).toEqual([['tab-1', 'tab-1'], null]);
});

test('a decision holds for one origin, and only while the mode is on', () => {
  // The stored value starts with the wrong shape, an array, and setting decisions must still work.
  updateSettings((stored) => ({ ...stored, browserDeveloperSitePolicies: ['allow'] }));
  setBrowserDeveloperSitePolicy('HTTPS://user@Example.COM:443/path?x', 'allow');
  setBrowserDeveloperSitePolicy('http://example.com', 'deny');
  expect(assertBrowserDeveloperUrlAllowed('https://example.com')).toEqual({
    origin: 'https://example.com',
    decision: 'allow',
    allowed: true,
  });
  expect(() => assertBrowserDeveloperUrlAllowed('http://example.com/')).toThrow('is denied for http://example.com');
  // Another port is another origin. It has no decision of its own, so it is not trusted rather
  // than denied.
  expect(() => assertBrowserDeveloperUrlAllowed('https://example.com:8443/')).toThrow(
    'is not trusted for https://example.com:8443',
  );
  expect(() => resolveBrowserDeveloperSitePolicy('about:blank')).toThrow('requires an HTTP(S) target');
  // The string 'true' does not count as switched on.
  updateSettings((stored) => ({ ...stored, browserDeveloperModeEnabled: 'true' }));
  expect(() => resolveBrowserDeveloperSitePolicy('https://example.com')).toThrow('Browser Developer Mode is disabled');
  expect(() => sessions.attach(target())).toThrow('Browser Developer Mode is disabled');
});

test('the adapter reaches the owner’s tabs alone, and judges the document rather than the address bar', async () => {
  setBrowserDeveloperSitePolicy('https://allowed.test', 'allow');
  // The promise is awaited only after the fake view has committed and finished loading, since
  // those steps are driven by hand here.
  const opening = newTab('https://bank.test', 'A');
  const view = desktop.views.browsers[0]!;
  view.commit();
  view.endLoad();
  await opening;
  expect(() => adapter.attach(undefined, undefined, 'B')).toThrow('No active browser tab');
  expect(() => adapter.attach('tab-1', undefined, 'B')).toThrow('Unknown browser tab tab-1');

  // The tab is on its way to the allowed site, but until the commit the page still holds the
  // bank's document, and that is what gets judged.
  navigate('tab-1', 'https://allowed.test');
  expect(() => adapter.attach(undefined, undefined, 'A')).toThrow('is not trusted for https://bank.test');
  view.commit();
  expect(adapter.attach(undefined, undefined, 'A').targetId).toBe('tab-1');
  closeTab('tab-1');
  expect(sessions.get('tab-1')).toBeNull();
});
