// What is known of a site before any of its pages is read. Sites are named by their registrable domain.

/** Article directories and content farms. */
export const SPAM_DOMAINS = new Set([
  'ezinearticles.com',
  'articlesbase.com',
  'articlecity.com',
  'hubpages.com',
  'ehow.com',
]);

const TRUSTED_DOMAINS = new Set([
  // Reference works
  ...['wikipedia.org', 'britannica.com', 'archive.org'],
  // News
  ...['reuters.com', 'apnews.com', 'bbc.com', 'bbc.co.uk', 'npr.org', 'pbs.org'],
  ...['nytimes.com', 'theguardian.com', 'wsj.com', 'ft.com', 'economist.com', 'bloomberg.com'],
  // Science and engineering
  ...['arxiv.org', 'nature.com', 'science.org', 'sciencedirect.com', 'springer.com'],
  ...['plos.org', 'pnas.org', 'europepmc.org', 'ieee.org', 'acm.org'],
  // Standards of the web and the internet
  ...['mozilla.org', 'w3.org', 'whatwg.org', 'ietf.org'],
  // Technology news
  ...['arstechnica.com', 'wired.com', 'theverge.com', 'technologyreview.com'],
]);

const OFFICIAL_SUFFIXES = ['.gov', '.gov.uk', '.gov.au', '.edu', '.ac.uk', '.edu.au'];

export function trustScoreFor(domain: string): 1 | 2 | 3 {
  if (OFFICIAL_SUFFIXES.some((suffix) => domain.endsWith(suffix))) return 3;
  return TRUSTED_DOMAINS.has(domain) ? 2 : 1;
}
