import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const review = {
  status: request<[args: Fields]>('review:status', 1),
  diff: request<[args: Fields]>('review:diff', 1),
  stage: request<[args: Fields]>('review:stage', 1),
  unstage: request<[args: Fields]>('review:unstage', 1),
  discard: request<[args: Fields]>('review:discard', 1),
  branches: request<[args: Fields]>('review:branches', 1),
  checkout: request<[args: Fields]>('review:checkout', 1),
  createBranch: request<[args: Fields]>('review:createBranch', 1),
  summary: request<[args: Fields]>('review:summary', 1),
  commit: request<[args: Fields]>('review:commit', 1),
  push: request<[args: Fields]>('review:push', 1),
  onChanged: event<{ cwd: string }>('review:changed'),
};
