import type { GitHubListQuery } from '#bridge';

export const MAX_PAGE_SIZE = 100;
/** Where a list ends that is read whole. */
export const MAX_PAGES = 10;

export function pageNumber(page?: number): number {
  return Math.max(1, Math.floor(page ?? 1));
}

export function pageSize(size: number): number {
  return Math.min(MAX_PAGE_SIZE, Math.max(1, Math.floor(size)));
}

/** The query for one page of pull requests or issues. */
export function latestFirst({ state, per_page }: GitHubListQuery) {
  return { state: state ?? 'open', per_page: pageSize(per_page ?? 30), sort: 'updated', direction: 'desc' };
}

/** Reads on until a page is short. */
export async function readPages<Entry>(
  readPage: (query: { page: number; per_page: number }) => Promise<Entry[]>,
  per_page = MAX_PAGE_SIZE,
): Promise<Entry[]> {
  const entries: Entry[] = [];
  for (let page = 1; page <= MAX_PAGES; page++) {
    const more = await readPage({ page, per_page });
    entries.push(...more);
    if (more.length < per_page) break;
  }
  return entries;
}
