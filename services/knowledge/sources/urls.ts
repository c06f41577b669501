// When two addresses name the same page, and when they belong to the same site.

const TRACKING_PARAMS_EXACT = new Set(
  'fbclid gclid msclkid yclid dclid igshid _hsenc _hsmi ref ref_src ref_url source'.split(' '),
);
const TRACKING_PARAM_PREFIXES = ['utm_', 'mc_eid', 'mc_cid'];

const SECOND_LEVELS_BY_COUNTRY = {
  uk: 'co org me gov ac sch net',
  jp: 'co or ne ac go',
  au: 'com net org edu gov',
  nz: 'co net org govt ac',
  br: 'com org net gov edu',
  cn: 'com org net gov edu',
  in: 'co net org gov ac edu',
  kr: 'co or ne go ac',
  za: 'co org net gov ac',
  mx: 'com org gob edu',
};

/** Under these suffixes every name is a site of its own. */
const MULTI_SEGMENT_TLDS = new Set([
  ...Object.entries(SECOND_LEVELS_BY_COUNTRY).flatMap(([country, labels]) =>
    labels.split(' ').map((label) => `${label}.${country}`),
  ),
  ...['github.io', 'gitlab.io', 'vercel.app', 'netlify.app', 'pages.dev'],
  ...['cloudfront.net', 'azureedge.net', 's3.amazonaws.com'],
]);

/** Not by the user's locale, or two machines would number the same sources differently. */
export const compareTexts = (a: string, b: string): number => a.localeCompare(b, 'en');

/** A text that is no URL is answered as it is. */
export function canonicalUrl(address: string): string {
  const url = URL.parse(address);
  if (!url) return address;
  const parameters = [...url.searchParams].filter(([key]) => !isTracking(key)).sort(([a], [b]) => compareTexts(a, b));
  url.hostname = hostOf(url);
  url.pathname = url.pathname.replace(/(?<!\/)\/+$/, '');
  url.search = new URLSearchParams(parameters).toString();
  url.hash = '';
  return url.href;
}

/** The same for every page of every subdomain of one site. */
export function registrableDomain(address: string): string {
  const url = URL.parse(address);
  if (!url) return address.toLowerCase();
  const labels = hostOf(url).split('.');
  const last = (count: number) => labels.slice(-count).join('.');
  const suffixLength = [3, 2].find((count) => MULTI_SEGMENT_TLDS.has(last(count))) ?? 1;
  return last(suffixLength + 1);
}

/** Keeps the first item of each page. */
export function dedupeByCanonicalUrl<Item extends { url: string }>(items: Item[]): Item[] {
  const seen = new Set<string>();
  return items.filter(({ url }) => {
    const page = canonicalUrl(url);
    return !seen.has(page) && seen.add(page);
  });
}

function hostOf(url: URL): string {
  return url.hostname.toLowerCase().replace(/^www\./, '');
}

function isTracking(key: string): boolean {
  return TRACKING_PARAMS_EXACT.has(key) || TRACKING_PARAM_PREFIXES.some((prefix) => key.startsWith(prefix));
}
