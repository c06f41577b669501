import { expect, onTestFinished, test, vi } from 'vitest';
import { patchSettings, setKey } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { answerOf, redirect, status, useInternet } from '#tests/internet';
import { network } from '../net/network';
import { getWebSearchAdapterById, isProviderConfigured } from './choose';
import { imageSearchTool, webSearchTool } from './tools';

useDesktop();
const internet = useInternet();
const KEY = 'se/cret-key';

function choose(searchProvider: string): void {
  patchSettings({ webTools: { searchProvider, searxngEndpoint: 'https://searx.example/base//' } });
  setKey(`web_search:${searchProvider}`, KEY);
}

const search = (args = {}) => answerOf(webSearchTool, { query: 'a b', ...args });
const sent = () => internet.requests.map(({ url, body }) => `${url} ${body}`.trim());
const HIT = '1. T\n   https://t.example/\n   one two\n   (May)';
const hit = { title: 'T', url: 'https://t.example/' };
const text = ' one\n  two ';

test.each([
  {
    id: 'brave',
    reply: {
      web: { results: [{ ...hit, description: text, age: 'May' }] },
      results: [{ ...hit, properties: { url: 'i' } }],
    },
    requests: [
      'https://api.search.brave.com/res/v1/web/search?q=a%20b&count=10&freshness=pw',
      'https://api.search.brave.com/res/v1/images/search?q=a%20b&count=1',
    ],
    image: '1. T\n   thumbnail: i\n   source: https://t.example/',
  },
  {
    id: 'tavily',
    reply: { results: [{ ...hit, content: text, published_date: 'May' }], images: ['i', { url: 'cut' }] },
    requests: [
      `https://api.tavily.com/search {"api_key":"${KEY}","query":"a b","max_results":10,"search_depth":"advanced","include_answer":"advanced","time_range":"w"}`,
      `https://api.tavily.com/search {"api_key":"${KEY}","query":"a b","max_results":1,"include_images":true,"include_image_descriptions":true}`,
    ],
    image: '1. a b\n   thumbnail: i\n   source: i',
  },
  {
    id: 'serpapi',
    reply: {
      organic_results: [{ title: 'T', link: hit.url, snippet: text, date: 'May' }],
      images_results: [{ thumbnail: 'i', link: 'l' }, {}],
    },
    requests: [
      'https://serpapi.com/search.json?engine=google&q=a%20b&num=10&api_key=se%2Fcret-key&tbs=qdr%3Aw',
      'https://serpapi.com/search.json?engine=google_images&q=a%20b&num=1&api_key=se%2Fcret-key',
    ],
    image: '1. (untitled)\n   thumbnail: i\n   source: l',
  },
  {
    id: 'searxng',
    reply: { results: [{ ...hit, content: text, publishedDate: 'May', img_src: 'i' }] },
    requests: [
      'https://searx.example/base/search?q=a%20b&format=json&time_range=week',
      'https://searx.example/base/search?q=a%20b&format=json&categories=images',
    ],
    image: '1. T\n   thumbnail: i\n   source: https://t.example/',
  },
])('$id searches pages and images', async ({ id, reply, requests, image }) => {
  choose(id);
  internet.serve('https://', reply);
  expect(await search({ count: 50, freshness: 'week' })).toBe(HIT);
  expect(await answerOf(imageSearchTool, { query: 'a b', count: 0 })).toBe(image);
  expect(sent()).toEqual(requests);
  expect(internet.requests[0]!.headers['x-subscription-token']).toBe(id === 'brave' ? KEY : undefined);

  internet.serve('https://', {});
  expect(await search()).toMatch(/^No results from .+ for: a b$/);
});

test('Wikipedia skips the titles that have no address', async () => {
  choose('wikipedia');
  internet.serve('https://en.wikipedia.org/w/api.php?action=opensearch&search=a%20b&limit=5&', [
    'q',
    ['A', 'B'],
    [],
    ['u'],
  ]);
  expect(await search()).toBe('1. A\n   u');
});

test('DuckDuckGo links are unwrapped and decoded once, and its challenge is a failure', async () => {
  const anchor = (href: string, title: string) => `<a rel="nofollow" class="result__a" href="${href}">${title}</a>`;
  const target = 'https://s.example/?q=AT%26T';
  const page = [
    anchor(`//duckduckgo.com/l/?uddg=${encodeURIComponent(target)}&amp;rut=1`, '<b>AT&amp;T</b> '),
    '<a class="result__snippet" href="x">It&#x27;s <b>here</b></a>',
    anchor('https://untitled.example/', ' '),
    anchor('/l/?uddg=https%3A%2F%2Fb.example%2F', 'B &#128512;'),
    anchor('https://c.example/', 'C'),
  ];
  internet.serve('https://', page.join('\n'));
  expect(await search({ count: 2, freshness: 'day' })).toBe(
    `1. AT&T\n   ${target}\n   It's here\n\n2. B 😀\n   https://b.example/`,
  );
  expect(sent()).toEqual(['https://html.duckduckgo.com/html/ q=a%20b&df=d']);

  internet.serve('https://', status(202, 'Select all ducks'));
  expect(await search()).toBe('Error: DuckDuckGo search failed — DuckDuckGo HTTP 429: challenge page');
});

test('no failure quotes the key, nor a part of it', async () => {
  choose('serpapi');
  internet.serve('https://', status(401, `${'x'.repeat(195)}${KEY} is wrong`));
  expect(await search()).toBe(`Error: SerpAPI search failed — SerpAPI HTTP 401: ${'x'.repeat(195)}[reda`);
  internet.serve('https://', redirect('/again'));
  expect(await search()).toMatch(/Too many redirects .*&api_key=\[redacted\]$/);

  patchSettings({ webTools: { searchProvider: 'searxng', searxngEndpoint: 'https://me:s3cret@searx.example' } });
  expect(await search()).toContain('starting at https://me:[redacted]@searx.example/search');
});

test('a service without its key or endpoint, or an unknown one, has no adapter', async () => {
  patchSettings({ webTools: { searchProvider: 'constructor', searxngEndpoint: ' ' } });
  setKey('web_search:tavily', KEY);
  const ids = ['duckduckgo', 'brave', 'tavily', 'searxng', 'wikipedia', 'constructor'];
  expect(ids.filter(isProviderConfigured)).toEqual(['duckduckgo', 'tavily', 'wikipedia']);
  expect(ids.filter(getWebSearchAdapterById)).toEqual(['duckduckgo', 'tavily', 'wikipedia']);
  expect(await search()).toBe('Error: No web search provider configured. Use Settings → Web Tools.');
});

test('a body that trickles runs into the time limit', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const trickle = new ReadableStream({
    start: (body) => void setInterval(() => body.enqueue(Uint8Array.of(32)), 1000),
  });
  network.fetch = async () => new Response(trickle);
  const answer = search();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await answer).toBe('Error: DuckDuckGo search failed — Request aborted: timeout after 15000 ms');
});
