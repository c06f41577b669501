import { request } from '../declare';
import type { Fields } from '../records/common';

export const worktree = {
  list: request<[args: Fields]>('worktree:list', 1),
  create: request<[args: Fields]>('worktree:create', 1),
  remove: request<[args: Fields]>('worktree:remove', 1),
};
