import type { ToolDescriptor } from '#bridge';
import { asPositiveInt, idList } from '#services/base';

const SELECT_PREFIX = /^\s*select:/i;

/** The names of a query such as "select:view_image, web_open", or undefined for a keyword query. */
export function parseSelectQuery(query: string): string[] | undefined {
  return SELECT_PREFIX.test(query) ? idList(query.replace(SELECT_PREFIX, '').split(',')) : undefined;
}

/** Best first; equal scores keep their order. Without a positive maximum every match is answered. */
export function searchDescriptors(descriptors: ToolDescriptor[], query: string, maxResults: number): ToolDescriptor[] {
  const tokens = tokenizeQuery(query);
  return descriptors
    .map((descriptor) => ({ descriptor, score: scoreDescriptor(descriptor, tokens) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, asPositiveInt(maxResults))
    .map(({ descriptor }) => descriptor);
}

function tokenizeQuery(query: string): string[] {
  return query.toLowerCase().match(/[^\s,/]+/g) ?? [];
}

function scoreDescriptor(descriptor: ToolDescriptor, tokens: string[]): number {
  const name = descriptor.name.toLowerCase();
  const description = descriptor.description.toLowerCase();
  const tags = descriptor.tags.map((tag) => tag.toLowerCase());
  let score = 0;
  for (const token of tokens) {
    if (name.includes(token)) score += name === token ? 6 : 3;
    if (tags.includes(token)) score += 2;
    if (description.includes(token)) score += 1;
  }
  return score;
}
