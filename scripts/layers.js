// Who may import whom. A path tells what its code may use; this file is the one place that knows the rule.
// Which globals it may use is told by tsconfig.node.json and tsconfig.browser.json.

import { posix } from 'node:path';

/** Lowest first. A domain imports those before it, through their index; upward calls go through slots. */
const DOMAINS = [
  ...['base', 'settings', 'db', 'event-log', 'providers', 'conversations'],
  ...['exec', 'tools', 'git', 'verification', 'extensions', 'web', 'knowledge'],
  ...['turns', 'agents', 'loops'],
].map((name) => `#services/${name}`);

/** Lowest first, by the same rule, which leaves no room for a cycle. */
const UI_FOLDERS = [
  ...['kit', 'state'],
  ...['transcript', 'composer', 'git', 'panels', 'customize', 'settings'],
  'frame',
].map((name) => `#ui/${name}`);

/** Code in these folders runs in the browser. */
const BROWSER_CODE = /^(ui|platform\/page)\//;

/** All that browser code may import; a scope stands for its packages. */
const BROWSER_PACKAGES = [
  ...['react', 'react-dom', 'zustand', '@tanstack', 'lucide-react', '@fontsource-variable', '@xterm'],
  ...['react-markdown', 'remark-gfm', 'mdast', 'hast', 'shiki', '@shikijs', 'mermaid', 'sucrase', 'yaml'],
];

/** The files of platform/ that its page shares with the back end. */
const SHARED_WITH_PAGE = /^platform\/(calls|link|document-frame|(dialogs|view-browser)\/calls)$/;

/** Why `file` (relative to the repository, with forward slashes) may not import `specifier`, if it may not. */
export function importViolation(file, specifier) {
  if (isTestCode(file) || file.endsWith('.config.ts')) return undefined;
  const home = homeOf(file);
  if (specifier.startsWith('.')) return pathViolation(home, posix.join(posix.dirname(file), specifier));
  if (specifier.startsWith('#')) return allowedNames(home).includes(specifier) ? undefined : `is not below ${home}/`;
  if (home === 'bridge') return 'is a package, and bridge/ imports nothing';
  if (!BROWSER_CODE.test(file) || BROWSER_PACKAGES.includes(specifier.split('/')[0])) return undefined;
  return 'is not among the packages for the browser, which scripts/layers.js lists';
}

/** Tests, their pages and their fixtures: no part of the program. */
export function isTestCode(file) {
  return /\.test(-page)?\.[\w.]+$|\/fixtures\//.test(file);
}

function pathViolation(home, target) {
  if (homeOf(`${target}/`) === home || homeOf(target) === home || target === 'package.json') return undefined;
  // The entry of the interface stands above all its folders.
  if (home === 'ui' && target.startsWith('ui/')) return undefined;
  if (home === 'platform/page') return SHARED_WITH_PAGE.test(target) ? undefined : 'does not run in the browser';
  return `leaves ${home}/; import the other folder by its # name`;
}

function homeOf(path) {
  return /^(services\/[^/]+|ui\/[^/]+|platform\/page)(?=\/)/.exec(path)?.[0] ?? path.split('/')[0];
}

function allowedNames(home) {
  const below = (order) => order.slice(0, Math.max(0, order.indexOf(`#${home}`)));
  if (home === 'bridge') return [];
  if (home === 'app') return ['#bridge', '#platform', '#platform/desktop', ...DOMAINS];
  if (home === 'ui') return ['#bridge', ...UI_FOLDERS];
  if (home.startsWith('ui/')) return ['#bridge', ...below(UI_FOLDERS)];
  if (home.startsWith('services/')) return ['#bridge', '#platform', ...below(DOMAINS)];
  return ['#bridge'];
}
