import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const slash = {
  list: request<[]>('slash:list', 0),
  listAll: request<[]>('slash:listAll', 0),
  resolve: request<[payload: Fields]>('slash:resolve', 1),
  onChanged: event<Fields[]>('slash:changed'),
};
