import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const worktree = {
  list: unbuiltRequest<[args: Fields]>('worktree:list', 1),
  create: unbuiltRequest<[args: Fields]>('worktree:create', 1),
  remove: unbuiltRequest<[args: Fields]>('worktree:remove', 1),
};
