/*
 * Reads and sets the status line and lists its slots.
 */
import { request } from '../declare';
import type { StatusLineConfig, StatusLineInput, StatusLineSlot } from '../records/status-line';

/**
 * set returns the resulting config, which saves a following get.
 */
export const statusline = {
  get: request<[], StatusLineConfig>('statusline:get', 0),
  set: request<[input?: StatusLineInput], StatusLineConfig>('statusline:set', 1),
  availableSlots: request<[], StatusLineSlot[]>('statusline:availableSlots', 0),
};
