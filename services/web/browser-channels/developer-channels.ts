// The panel's side of Browser Developer Mode. Detaching a session also ends its recording; evidence outlives both.

import { type BrowserDeveloperStatus, browser } from '#bridge';
import { handle } from '#services/base';
import { patchSettings } from '#services/settings';
import { captureAnnotatedScreenshot, clearEvidence, listEvidence } from '../inspection/evidence';
import { clearObservations, ensureRecording, observationStatus } from '../observer/observer';
import { developerTab } from '../sessions/adapter';
import { browserCdpSessions } from '../sessions/sessions';
import {
  canonicalBrowserOrigin,
  developerModeEnabled,
  requireOrigin,
  setBrowserDeveloperSitePolicy,
  storedSiteDecision,
} from '../sessions/site-policy';
import { getActiveTab, getTab } from '../tabs/tabs';

export function registerDeveloperChannels(): void {
  handle(browser.developerStatus, (args) => developerStatus(args?.id));

  handle(browser.developerSetEnabled, (args) => {
    // Anything but a literal `true` switches the mode off.
    const enabled = args?.enabled === true;
    patchSettings({ browserDeveloperModeEnabled: enabled });
    // Switching off ends the sessions of all tabs, while switching on attaches none.
    if (!enabled) browserCdpSessions.detachAll();
    return developerStatus();
  });

  handle(browser.developerSetSitePolicy, (args) => {
    if (!['allow', 'ask', 'deny'].includes(args?.decision)) throw new Error('decision must be allow, ask, or deny');
    const { id, view } = developerTab(args.id);
    // The decision was made for the site that the panel showed. If the tab has navigated since, it
    // would otherwise be stored for a site that the user did not judge.
    if (args.origin !== requireOrigin(view.url())) throw new Error('The page has moved to another site.');
    // A session must not outlast the permission for its site, so any decision that does not leave
    // the site allowed ends it.
    if (!setBrowserDeveloperSitePolicy(view.url(), args.decision).allowed) browserCdpSessions.detach(id);
    return developerStatus(id);
  });

  handle(browser.developerAttach, async (args) => {
    const { id } = developerTab(args?.id);
    // Attaching goes through the recorder. It is awaited, so that the status is read only
    // afterwards, and a failure rejects the call.
    await ensureRecording({ tab_id: id });
    return developerStatus(id);
  });

  handle(browser.developerDetach, (args) => {
    const { id } = developerTab(args?.id);
    browserCdpSessions.detach(id);
    return developerStatus(id);
  });

  handle(browser.developerCapture, async (args) => {
    const { id } = developerTab(args?.id);
    const evidence = await captureAnnotatedScreenshot({ tab_id: id, annotations: args?.annotations });
    // The status is built after the capture, so its evidence list is read once the screenshot has
    // been taken.
    return { status: developerStatus(id), evidence };
  });

  handle(browser.developerClear, (args) => {
    const { id } = developerTab(args?.id);
    // Both stores are emptied for this tab alone, and its session is not detached here.
    clearObservations(id);
    clearEvidence(id);
    return developerStatus(id);
  });
}

/**
 * Without an id it describes the active tab. With no tab there is no address or origin either:
 * those fields are null, the evidence is empty and the site decision reads "deny".
 */
function developerStatus(id?: string): BrowserDeveloperStatus {
  const tab = id ? getTab(id) : getActiveTab();
  const url = tab?.view.url() ?? null;
  const origin = url && canonicalBrowserOrigin(url);
  return {
    enabled: developerModeEnabled(),
    tabId: tab?.id ?? null,
    url,
    origin,
    siteDecision: origin ? storedSiteDecision(origin) : 'deny',
    session: tab && browserCdpSessions.get(tab.id),
    observation: tab && observationStatus(tab.id),
    evidence: tab ? listEvidence(tab.id) : [],
  };
}
