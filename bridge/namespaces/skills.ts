import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const skills = {
  list: unbuiltRequest<[]>('skills:list', 0),
  create: unbuiltRequest<[skill: Fields]>('skills:create', 1),
  update: unbuiltRequest<[id: string, skill: Fields]>('skills:update', 2),
  delete: unbuiltRequest<[id: string]>('skills:delete', 1),
  onChanged: event<Fields[]>('skills:changed'),
};
