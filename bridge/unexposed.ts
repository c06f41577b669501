import { event, request } from './declare';
import type { ChatCompressedEvent } from './records/chat';
import type { LoopWakeup } from './records/loops';
import type { AsyncEvent } from './records/notices';
import type {
  ChangeContract,
  ChangeContractFilter,
  ChangeContractInput,
  ChangeContractPatch,
  ContractWaiver,
} from './records/proof';
import type { MonitorEvent } from './records/shells';

/** Channels that the back end answers or pushes, but that the `api` object offers no way to reach. */
export const unexposed = {
  ping: request<[], 'pong'>('ping', 0),
  contracts: {
    create: request<[input: ChangeContractInput], ChangeContract>('contracts:create', 1),
    update: request<[id: string, patch: ChangeContractPatch], ChangeContract>('contracts:update', 2),
    close: request<[id: string], ChangeContract>('contracts:close', 1),
    waive: request<[waiver: ContractWaiver], ChangeContract>('contracts:waive', 1),
    get: request<[id: string], ChangeContract>('contracts:get', 1),
    list: request<[filter?: ChangeContractFilter], ChangeContract[]>('contracts:list', 1),
    active: request<[conversationId: string, correlationId?: string], ChangeContract | null>('contracts:active', 2),
  },
  asyncEvents: {
    list: request<[conversationId: string], AsyncEvent[]>('async-events:list', 1),
    drain: request<[conversationId: string], AsyncEvent[]>('async-events:drain', 1),
  },
  onChatCompressed: event<ChatCompressedEvent>('chat:compressed'),
  onWakeupScheduled: event<LoopWakeup>('loop:wakeup:scheduled'),
  onWakeupCancelled: event<{ id: string; cancelledAt: number }>('loop:wakeup:cancelled'),
  onWakeupError: event<{ id: string; error: string }>('loop:wakeup:error'),
  onMonitorStopped: event<MonitorEvent>('monitor:stopped'),
};
