// Browser Developer Mode reads a page's console, traffic and DOM, so it needs the switch and the user's trust in the site.

import type { BrowserDeveloperSitePolicy, SitePolicyResolution } from '#bridge';
import { patchSettings, readSetting } from '#services/settings';
import { isWebUrl } from '../net/guard';

/** Scheme, host and port of a web address, which all pages of a site share. Other addresses have none. */
export function canonicalBrowserOrigin(url: string): string | null {
  const parsed = URL.parse(url);
  return parsed && isWebUrl(parsed) ? parsed.origin.toLowerCase() : null;
}

export function developerModeEnabled(): boolean {
  return readSetting('browserDeveloperModeEnabled');
}

export function assertDeveloperMode(): void {
  if (!developerModeEnabled()) throw new Error('Browser Developer Mode is disabled');
}

/** What is stored for a canonical origin, whether the mode is on or not. */
export function storedSiteDecision(origin: string): BrowserDeveloperSitePolicy {
  const stored = readSetting('browserDeveloperSitePolicies')[origin];
  return stored === 'allow' || stored === 'deny' ? stored : 'ask';
}

export function resolveBrowserDeveloperSitePolicy(url: string): SitePolicyResolution {
  assertDeveloperMode();
  const origin = requireOrigin(url);
  return resolution(origin, storedSiteDecision(origin));
}

export function assertBrowserDeveloperUrlAllowed(url: string): SitePolicyResolution {
  const policy = resolveBrowserDeveloperSitePolicy(url);
  if (policy.allowed) return policy;
  const verdict = policy.decision === 'deny' ? 'denied' : 'not trusted';
  throw new Error(`Browser Developer Mode is ${verdict} for ${policy.origin}`);
}

export function setBrowserDeveloperSitePolicy(url: string, decision: BrowserDeveloperSitePolicy): SitePolicyResolution {
  const origin = requireOrigin(url);
  patchSettings({
    browserDeveloperSitePolicies: { ...readSetting('browserDeveloperSitePolicies'), [origin]: decision },
  });
  return resolution(origin, decision);
}

export function requireOrigin(url: string): string {
  const origin = canonicalBrowserOrigin(url);
  if (!origin) throw new Error('Browser Developer Mode requires an HTTP(S) target');
  return origin;
}

function resolution(origin: string, decision: BrowserDeveloperSitePolicy): SitePolicyResolution {
  return { origin, decision, allowed: decision === 'allow' };
}
