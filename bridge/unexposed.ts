import { event, request } from './declare';
import type { Fields, TaskEvent } from './records/common';
import type { MonitorEvent } from './records/shells';

/** Channels that the back end answers or pushes, but that the `api` object offers no way to reach. */
export const unexposed = {
  ping: request<[], 'pong'>('ping', 0),
  contracts: {
    create: request<[input: Fields]>('contracts:create', 1),
    update: request<[id: string, patch: Fields]>('contracts:update', 2),
    close: request<[id: string]>('contracts:close', 1),
    waive: request<[input: Fields]>('contracts:waive', 1),
    get: request<[id: string]>('contracts:get', 1),
    list: request<[filter?: Fields]>('contracts:list', 1),
    active: request<[conversationId: string, correlationId?: string]>('contracts:active', 2),
  },
  asyncEvents: {
    list: request<[conversationId: string]>('async-events:list', 1),
    drain: request<[conversationId: string]>('async-events:drain', 1),
  },
  onChatCompressed: event<TaskEvent & Fields>('chat:compressed'),
  onWakeupScheduled: event<Fields>('loop:wakeup:scheduled'),
  onWakeupCancelled: event<Fields>('loop:wakeup:cancelled'),
  onWakeupError: event<Fields>('loop:wakeup:error'),
  onMonitorStopped: event<MonitorEvent>('monitor:stopped'),
};
