import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const slash = {
  list: unbuiltRequest<[]>('slash:list', 0),
  listAll: unbuiltRequest<[]>('slash:listAll', 0),
  resolve: unbuiltRequest<[payload: Fields]>('slash:resolve', 1),
  onChanged: event<Fields[]>('slash:changed'),
};
