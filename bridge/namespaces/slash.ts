import { event, unbuiltRequest } from '../declare';
import type { SlashCommand, SlashResolution } from '../records/slash';

export const slash = {
  list: unbuiltRequest<[], SlashCommand[]>('slash:list', 0),
  listAll: unbuiltRequest<[], SlashCommand[]>('slash:listAll', 0),
  resolve: unbuiltRequest<[payload: { name: string; rest?: string }], SlashResolution>('slash:resolve', 1),
  onChanged: event<SlashCommand[]>('slash:changed'),
};
