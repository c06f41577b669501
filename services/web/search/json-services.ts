// The search services that answer in JSON. Most take a time window as the first letter of its name.

import type { Fields } from '#bridge';
import { fieldsOf, listOf } from '#services/base';
import { encodeQuery, firstText, type Query, recordsOf } from '../net/hosted';
import { askForJson, boundedCount, type WebSearchAdapter, webHit } from './adapter';

export function braveAdapter(key: string): WebSearchAdapter {
  async function ask(service: string, kind: string, query: Query, signal?: AbortSignal) {
    const url = `https://api.search.brave.com/res/v1/${kind}/search?${encodeQuery(query)}`;
    return fieldsOf(await askForJson(service, url, { headers: { 'X-Subscription-Token': key }, key, signal }));
  }
  return {
    id: 'brave',
    label: 'Brave Search',
    async search(q, { count, freshness, signal } = {}) {
      const query = { q, count: boundedCount(count), freshness: freshness && `p${freshness[0]}` };
      const { web } = await ask('Brave search', 'web', query, signal);
      return recordsOf(fieldsOf(web).results).map((hit) => webHit(hit.title, hit.url, hit.description, hit.age));
    },
    async imageSearch(q, { count, signal } = {}) {
      const { results } = await ask('Brave image search', 'images', { q, count: boundedCount(count) }, signal);
      return recordsOf(results).map((hit) => ({
        title: firstText(hit.title),
        thumbnail_url: firstText(fieldsOf(hit.thumbnail).src, fieldsOf(hit.properties).url),
        source_url: firstText(hit.url),
      }));
    },
  };
}

export function tavilyAdapter(key: string): WebSearchAdapter {
  async function ask(service: string, fields: Fields, signal?: AbortSignal) {
    const body = JSON.stringify({ api_key: key, ...fields });
    const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body, key, signal };
    return fieldsOf(await askForJson(service, 'https://api.tavily.com/search', request));
  }
  return {
    id: 'tavily',
    label: 'Tavily',
    async search(query, { count, freshness, signal } = {}) {
      const depth = { search_depth: 'advanced', include_answer: 'advanced' };
      const fields = { query, max_results: boundedCount(count), ...depth, time_range: freshness?.[0] };
      const { results } = await ask('Tavily', fields, signal);
      return recordsOf(results).map((hit) => webHit(hit.title, hit.url, hit.content, hit.published_date));
    },
    async imageSearch(query, { count, signal } = {}) {
      const fields = {
        query,
        max_results: boundedCount(count),
        include_images: true,
        include_image_descriptions: true,
      };
      const { images } = await ask('Tavily image', fields, signal);
      return listOf(images)
        .slice(0, fields.max_results)
        .map((image) => {
          // An image is its address alone, or a record with a description.
          const url = firstText(image, fieldsOf(image).url);
          return { title: firstText(fieldsOf(image).description, query), thumbnail_url: url, source_url: url };
        });
    },
  };
}

export function serpApiAdapter(key: string): WebSearchAdapter {
  async function ask(service: string, query: Query, signal?: AbortSignal) {
    return fieldsOf(
      await askForJson(service, `https://serpapi.com/search.json?${encodeQuery(query)}`, { key, signal }),
    );
  }
  return {
    id: 'serpapi',
    label: 'SerpAPI',
    async search(q, { count, freshness, signal } = {}) {
      const tbs = freshness && `qdr:${freshness[0]}`;
      const reply = await ask('SerpAPI', { engine: 'google', q, num: boundedCount(count), api_key: key, tbs }, signal);
      return recordsOf(reply.organic_results).map((hit) => webHit(hit.title, hit.link, hit.snippet, hit.date));
    },
    async imageSearch(q, { count, signal } = {}) {
      const num = boundedCount(count);
      const reply = await ask('SerpAPI images', { engine: 'google_images', q, num, api_key: key }, signal);
      return recordsOf(reply.images_results)
        .slice(0, num)
        .map((hit) => ({
          title: firstText(hit.title),
          thumbnail_url: firstText(hit.thumbnail),
          source_url: firstText(hit.original, hit.link),
        }));
    },
  };
}

export function searxngAdapter(endpoint: string): WebSearchAdapter {
  async function ask(service: string, query: Query, count?: number, signal?: AbortSignal) {
    const url = `${endpoint.replace(/\/+$/, '')}/search?${encodeQuery(query)}`;
    const { origin, password } = URL.parse(url) ?? {};
    // The server usually runs on the user's own machine.
    const reply = await askForJson(service, url, { trustedOrigin: origin, key: password, signal });
    return recordsOf(fieldsOf(reply).results).slice(0, boundedCount(count));
  }
  return {
    id: 'searxng',
    label: 'SearXNG',
    async search(q, { count, freshness, signal } = {}) {
      const hits = await ask('SearXNG', { q, format: 'json', time_range: freshness }, count, signal);
      return hits.map((hit) => webHit(hit.title, hit.url, hit.content, hit.publishedDate));
    },
    async imageSearch(q, { count, signal } = {}) {
      const hits = await ask('SearXNG images', { q, format: 'json', categories: 'images' }, count, signal);
      return hits.map((hit) => ({
        title: firstText(hit.title),
        thumbnail_url: firstText(hit.thumbnail_src, hit.thumbnail, hit.img_src),
        source_url: firstText(hit.url, hit.img_src),
      }));
    },
  };
}

export const wikipediaAdapter: WebSearchAdapter = {
  id: 'wikipedia',
  label: 'Wikipedia',
  async search(search, { count = 10, signal } = {}) {
    const limit = boundedCount(count, 50);
    const query = encodeQuery({ action: 'opensearch', search, limit, namespace: 0, format: 'json', origin: '*' });
    const headers = { 'User-Agent': 'Oskavel-Harness/0.7 (desktop application; research-cascade)' };
    const reply = await askForJson('Wikipedia', `https://en.wikipedia.org/w/api.php?${query}`, { headers, signal });
    const [, titles = [], descriptions = [], urls = []] = listOf(reply).map(listOf);
    return titles.map((title, at) => webHit(title, urls[at], descriptions[at])).filter((hit) => hit.title && hit.url);
  },
};
