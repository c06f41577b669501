import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const skills = {
  list: request<[]>('skills:list', 0),
  create: request<[skill: Fields]>('skills:create', 1),
  update: request<[id: string, skill: Fields]>('skills:update', 2),
  delete: request<[id: string]>('skills:delete', 1),
  onChanged: event<Fields[]>('skills:changed'),
};
