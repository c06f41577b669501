/*
 * Runs the research stages from settings and search to page reading against served web answers and
 * scripted model replies. Searches and page reads go through the real cascade, pool and parser, so
 * the expected values show the stages working together. Settings, keys, served addresses and model
 * replies are shared state that a test must set up before it calls the code. The tables of cases
 * hold the finer rules on addresses, failures and text encodings.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { patchSettings, setKey } from '#services/settings';
import { network } from '#services/web';
import { useDatabase } from '#tests/database';
import { status, useInternet, type WebAnswer } from '#tests/internet';
import { useProvider } from '#tests/provider';
import { searchCascade } from './cascade';
import { collectSources } from './collect';
import { extractAll } from './pages';
import { planQueries } from './planner';
import { readDeepResearchSettings } from './settings';
import { canonicalUrl, registrableDomain } from './urls';

useDatabase();
const provider = useProvider();
const internet = useInternet();
/**
 * The controller is not kept, so this signal cannot fire, and no test here covers an aborted run.
 */
const { signal } = new AbortController();

const WIKIPEDIA = 'https://en.wikipedia.org/w/api.php';
const BRAVE = 'https://api.search.brave.com/';
/**
 * The shape of a Wikipedia opensearch answer: term, titles, descriptions, addresses. The titles
 * must not be empty, because the cascade drops hits without one.
 */
const hitsOf = (urls: string[]) => ['', urls.map(() => 'Title'), [], urls];

test.each([
  ['https://WWW.Example.org/A///?b=x y&utm_z=1&a=2&ref=3#top', 'https://example.org/A?a=2&b=x+y', 'example.org'],
  ['http://a.b.example.co.uk:81/?source=1', 'http://a.b.example.co.uk:81/', 'example.co.uk'],
  ['https://x.me.s3.amazonaws.com/?Source=1', 'https://x.me.s3.amazonaws.com/?Source=1', 'me.s3.amazonaws.com'],
  ['https://github.io', 'https://github.io/', 'github.io'],
  ['No URL', 'No URL', 'no url'],
])('%s is the page %s of the site %s', (url, page, site) => {
  expect([canonicalUrl(url), registrableDomain(url)]).toEqual([page, site]);
});

test('settings that make no sense give way to the defaults', () => {
  // Only a stored false turns autoTrigger off, so 0 leaves it on. The numeric model name becomes
  // undefined, which toEqual treats like a missing key.
  patchSettings({ deepResearch: { providerCascade: ['bing'], autoTrigger: 0, depthTier: 'deep', classifierModel: 1 } });
  expect(readDeepResearchSettings()).toEqual({
    providerCascade: ['tavily', 'brave', 'serpapi', 'wikipedia', 'duckduckgo'],
    autoTrigger: true,
    depthTier: 'auto',
  });
});

describe('the cascade', () => {
  // No key is set for tavily, so it is filtered out before the search and leaves no entry among
  // the errors.
  const providers = ['tavily', 'brave', 'wikipedia'];
  beforeEach(() => {
    setKey('web_search:brave', 'secret');
    internet.serve(WIKIPEDIA, hitsOf(['https://a.example/', 'https://www.a.example/#again']));
  });

  // Each row pairs the expected note with the way to cause it. The first and last are failures
  // that count as passing; an empty answer is no failure at all, so the cascade goes on without
  // asking what kind it was.
  test.each<[string, () => void]>([
    ['HTTP 429', () => internet.serve(BRAVE, status(429))],
    ['Empty result set.', () => internet.serve(BRAVE, {})],
    [
      'DNS lookup failed',
      () => {
        // Lookups of other hosts still go to the earlier function, or Wikipedia could not answer
        // in its turn.
        const { lookup } = network;
        network.lookup = (host) => (host.includes('brave') ? Promise.reject(new Error('ENOTFOUND')) : lookup(host));
      },
    ],
  ])('goes on after %s', async (error, fail) => {
    fail();
    expect(await searchCascade('q', { providers })).toMatchObject({
      results: [{ url: 'https://a.example/' }],
      providersUsed: ['wikipedia'],
      errors: [{ provider: 'brave', error: expect.stringContaining(error) }],
    });
  });

  test('ends at a rejected key, unless all providers are merged', async () => {
    internet.serve(BRAVE, status(401));
    await expect(searchCascade('q', { providers })).rejects.toThrow(/^Cascade aborted at brave: .*HTTP 401/);
    // The one request went to brave: the cascade threw before it reached Wikipedia.
    expect(internet.requests).toHaveLength(1);
    // A merged search does not look at the kind of failure, so the same 401 is merely noted and
    // Wikipedia's results are kept.
    expect((await searchCascade('q', { providers, mergeAll: true })).providersUsed).toEqual(['wikipedia']);
    expect((await searchCascade('q', { providers: ['tavily'] })).errors).toEqual([
      { provider: 'tavily', error: 'No configured search providers in cascade.' },
    ]);
  });
});

test('the planner gets a second try, and near-duplicate and surplus queries go', async () => {
  const plan = () => planQueries('Why?', 'quick', { conversationId: 'task', taskModel: provider.model, signal });
  // The second has the same words as the first and goes. The third shares 3 of 4 words, exactly
  // the limit, and stays. "ee" is trimmed and takes the last of the three places of "quick", which
  // leaves none for "ff".
  const queries = ['aa bb cc', 'CC, bb aa', 'aa bb cc dd', ' ee ', 'ff'].map((q) => ({ q }));
  // Two replies for each of the two plans. The first is valid JSON but has no query text, so it
  // too costs a try; the second shows that prose around the object does no harm.
  provider.script('{"queries": [{"angle": "none"}]}', `Here: ${JSON.stringify({ queries })} Done.`, 'No', 'No');
  expect((await plan()).map(({ q }) => q)).toEqual(['aa bb cc', 'aa bb cc dd', 'ee']);
  expect(provider.chats[1]?.messages[0]?.content).toContain('IMPORTANT:');
  await expect(plan()).rejects.toThrow('Planner failed to produce valid JSON after retry.');
});

test('the pool has no spam, no page twice and three of a site at most, with the most trusted first', async () => {
  // With a single provider in the cascade, the failing query has no other to turn to.
  patchSettings({ deepResearch: { providerCascade: ['wikipedia'] } });
  const blog = (page: string) => `https://${page}.blog.example/`;
  // Page "a" comes fourth of its site and is dropped, although it would sort first: the cap
  // follows the order of finding. The second Reuters address is the same page without its tracking
  // parameter, so query "one" keeps the credit.
  const found = {
    one: [...['d', 'c', 'b', 'a'].map(blog), 'https://ehow.com/', 'https://reuters.com/'],
    two: ['https://www.reuters.com/?utm_source=x', 'https://usgs.gov/'],
  };
  for (const [q, urls] of Object.entries(found)) {
    internet.serve(`${WIKIPEDIA}?action=opensearch&search=${q}`, hitsOf(urls));
  }
  const queries = ['one', 'fails', 'two'].map((q) => ({ q, angle: '' }));
  const { sources, errors } = await collectSources(queries, 'quick', signal);
  // The scores are 3 for the .gov site, 2 for Reuters and 1 for the blog, whose pages are then
  // ordered by address.
  expect(sources.map(({ n, url, sourceQuery }) => `${n} ${url} ${sourceQuery}`)).toEqual([
    '1 https://usgs.gov/ two',
    '2 https://reuters.com/ one',
    ...['b', 'c', 'd'].map((page, index) => `${index + 3} ${blog(page)} one`),
  ]);
  // Nothing is served for "fails", and its error does not keep the other two queries from filling
  // the pool.
  expect(errors).toEqual([{ query: 'fails', error: expect.stringContaining('HTTP 404') }]);
});

describe('pages', () => {
  const long = 'word '.repeat(50).trim();

  // Gives each answer a host of its own and reads them in one run. The results keep the order of
  // the answers, so they can be compared by position.
  async function read(...answers: WebAnswer[]) {
    const sources = answers.map((answer, n) => {
      const url = `https://site${n}.example/`;
      internet.serve(url, answer);
      return { n, url, title: 'As found' };
    });
    return extractAll(sources, signal);
  }

  test('lose their furniture, but never the wrappers of their content', async () => {
    const pages = await read(
      `<html class="nav-open"><title>Title</title><meta name="author" content="${'a'.repeat(300)}">
       <body class="home has-sidebar"><header role="banner"><h1>Site</h1></header><article>Teaser</article>
       <div class="with-sidebar"><main id="ad-free"><time datetime="2020-01-02"></time><p>${long}</p><!-- no -->
       <p class="nav-links">no<p class="navbar">A &amp; B<p class="shared-note">no</p><script>no</script></main></div>`,
      '<body class="has-sidebar"><h1>Head</h1><table><tr><td>1</td><td>2</td></tr></table><div id="comments">no</div>',
      `<p>${'x'.repeat(5_000_000)}`,
    );
    // The byline is cut from 300 to 120 characters. The third page is larger than the fetch limit
    // of 1,000,000 bytes and is still read, with its text cut to 30,000 characters and a mark.
    // Having no title of its own, it falls back to that of the source.
    expect(pages).toMatchObject([
      { title: 'Title', byline: 'a'.repeat(120), publishedAt: '2020-01-02', fullText: `${long}\n\nA & B` },
      { title: 'Head', fullText: 'Head\n\n1 2' },
      { title: 'As found', fullText: `${'x'.repeat(30_000)}…` },
    ]);
  });

  test('are decoded by the header, else the byte-order mark, else the meta element', async () => {
    const html = (charset: string) => ({ 'content-type': `text/html; charset=${charset}` });
    // In windows-1252 the byte 80 is the euro sign and E9 is é. Web decoders treat the label
    // ISO-8859-1 as windows-1252, so the first page comes out right only if the header beats its
    // false meta element.
    const western = (charset: string) => Buffer.from(`<meta charset="${charset}">\x80 caf\xe9`, 'latin1');
    const pages = await read(
      status(200, western('utf-8'), html('ISO-8859-1')),
      status(200, Buffer.from('\ufeff<meta charset="koi8-r">€ café', 'utf16le')),
      status(200, western('windows-1252'), html('nonsense')),
      '€ café',
    );
    expect(pages.map(({ fullText }) => fullText)).toEqual(Array(4).fill('€ café'));
  });

  test('that cannot be read say why', async () => {
    // Each answer fails one step later than the one before: at the HTTP status, the content type,
    // the empty text after pruning, and in the parser, which gives up on 30,000 nested elements.
    const pages = await read(status(404), {}, '<nav>Only this</nav>', `${'<div>'.repeat(30_000)}deep`);
    expect(pages.map(({ status, error }) => `${status}: ${error}`)).toEqual([
      'failed: HTTP 404',
      'failed: unsupported content-type application/json',
      'failed: no extractable text after pruning',
      expect.stringMatching(/^failed: parse error: /),
    ]);
  });
});
