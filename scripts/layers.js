// Who may import whom. A path tells what its code may use; this file is the one place that knows the rule.

import { posix } from 'node:path';

/** Lowest first. A domain imports those before it, through their index; upward calls go through slots. */
const DOMAINS = [
  ...['base', 'settings', 'db', 'event-log', 'providers', 'conversations'],
  ...['exec', 'tools', 'git', 'verification', 'extensions', 'web', 'knowledge'],
  ...['turns', 'agents', 'loops'],
];

/** Code in these folders runs in the browser. */
const BROWSER_CODE = /^(bridge|ui|platform\/page)\//;

/** Why `file` (relative to the repository, with forward slashes) may not import `specifier`, if it may not. */
export function importViolation(file, specifier) {
  const home = homeOf(file);
  if (specifier.startsWith('.')) {
    const target = posix.join(posix.dirname(file), specifier);
    const staysHome = homeOf(target) === home || target === 'package.json';
    return staysHome || isTest(file) ? undefined : `leaves ${home}/; import the other folder by its # name`;
  }
  if (isTest(file)) return undefined;
  if (specifier.startsWith('#')) {
    return allowedNames(home).includes(specifier) ? undefined : `is not below ${home}/`;
  }
  if (home === 'bridge') return 'is a package, and bridge/ imports nothing';
  return specifier.startsWith('node:') && BROWSER_CODE.test(file) ? 'does not exist in the browser' : undefined;
}

function homeOf(path) {
  return path.split('/', path.startsWith('services/') ? 2 : 1).join('/');
}

function isTest(file) {
  return /\.test\.tsx?$|\/fixtures\/|\.config\.ts$/.test(file);
}

function allowedNames(home) {
  const domains = DOMAINS.map((domain) => `#services/${domain}`);
  if (home === 'bridge') return [];
  if (home === 'app') return ['#bridge', '#platform', '#platform/desktop', ...domains];
  if (!home.startsWith('services/')) return ['#bridge'];
  return ['#bridge', '#platform', ...domains.slice(0, Math.max(0, domains.indexOf(`#${home}`)))];
}
