/*
 * Starts and reads monitored streams. The streamId is the key for read, stop and destroy, while
 * lines, matches and the exit are also pushed as events.
 */
import { event, request } from '../declare';
import type {
  MonitorExitEvent,
  MonitorHandle,
  MonitorLineEvent,
  MonitorMatchedEvent,
  MonitorOptions,
  MonitorReadResult,
} from '../records/shells';

/**
 * since is optional in read but still counts, giving 2.
 */
export const monitor = {
  start: request<[opts?: MonitorOptions], MonitorHandle>('monitor:start', 1),
  read: request<[streamId: string, since?: number], MonitorReadResult>('monitor:read', 2),
  stop: request<[streamId: string], null>('monitor:stop', 1),
  destroy: request<[streamId: string], null>('monitor:destroy', 1),
  list: request<[], MonitorHandle[]>('monitor:list', 0),
  onLine: event<MonitorLineEvent>('monitor:line'),
  onMatched: event<MonitorMatchedEvent>('monitor:matched'),
  onExit: event<MonitorExitEvent>('monitor:exit'),
};
