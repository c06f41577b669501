/*
 * Lists slash commands and resolves a typed one.
 */
import { event, request } from '../declare';
import type { SlashCommand, SlashResolution } from '../records/slash';

/**
 * resolve takes name and rest as fields of one object, so its count is 1.
 */
export const slash = {
  list: request<[], SlashCommand[]>('slash:list', 0),
  listAll: request<[], SlashCommand[]>('slash:listAll', 0),
  resolve: request<[payload: { name: string; rest?: string }], SlashResolution>('slash:resolve', 1),
  onChanged: event<SlashCommand[]>('slash:changed'),
};
