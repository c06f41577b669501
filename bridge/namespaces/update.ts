/*
 * Checks for updates and restarts; check answers null, so a found update arrives through
 * onAvailable.
 */
import { event, request } from '../declare';
import type { UpdateInfo } from '../records/updates';

export const update = {
  restart: request<[], null>('update:restart', 0),
  check: request<[], null>('update:check', 0),
  onAvailable: event<UpdateInfo>('update:available'),
  onDownloaded: event<Pick<UpdateInfo, 'version'>>('update:downloaded'),
};
