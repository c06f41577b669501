import { event, request, unbuiltRequest } from './declare';
import type { ChatCompressedEvent } from './records/chat';
import type { Fields } from './records/common';
import type { MonitorEvent } from './records/shells';

/** Channels that the back end answers or pushes, but that the `api` object offers no way to reach. */
export const unexposed = {
  ping: request<[], 'pong'>('ping', 0),
  contracts: {
    create: unbuiltRequest<[input: Fields]>('contracts:create', 1),
    update: unbuiltRequest<[id: string, patch: Fields]>('contracts:update', 2),
    close: unbuiltRequest<[id: string]>('contracts:close', 1),
    waive: unbuiltRequest<[input: Fields]>('contracts:waive', 1),
    get: unbuiltRequest<[id: string]>('contracts:get', 1),
    list: unbuiltRequest<[filter?: Fields]>('contracts:list', 1),
    active: unbuiltRequest<[conversationId: string, correlationId?: string]>('contracts:active', 2),
  },
  asyncEvents: {
    list: unbuiltRequest<[conversationId: string]>('async-events:list', 1),
    drain: unbuiltRequest<[conversationId: string]>('async-events:drain', 1),
  },
  onChatCompressed: event<ChatCompressedEvent>('chat:compressed'),
  onWakeupScheduled: event<Fields>('loop:wakeup:scheduled'),
  onWakeupCancelled: event<Fields>('loop:wakeup:cancelled'),
  onWakeupError: event<Fields>('loop:wakeup:error'),
  onMonitorStopped: event<MonitorEvent>('monitor:stopped'),
};
