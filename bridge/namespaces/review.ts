import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const review = {
  status: unbuiltRequest<[args: Fields]>('review:status', 1),
  diff: unbuiltRequest<[args: Fields]>('review:diff', 1),
  stage: unbuiltRequest<[args: Fields]>('review:stage', 1),
  unstage: unbuiltRequest<[args: Fields]>('review:unstage', 1),
  discard: unbuiltRequest<[args: Fields]>('review:discard', 1),
  branches: unbuiltRequest<[args: Fields]>('review:branches', 1),
  checkout: unbuiltRequest<[args: Fields]>('review:checkout', 1),
  createBranch: unbuiltRequest<[args: Fields]>('review:createBranch', 1),
  summary: unbuiltRequest<[args: Fields]>('review:summary', 1),
  commit: unbuiltRequest<[args: Fields]>('review:commit', 1),
  push: unbuiltRequest<[args: Fields]>('review:push', 1),
  onChanged: event<{ cwd: string }>('review:changed'),
};
