import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const terminal = {
  snapshot: request<[args: Fields]>('terminal:snapshot', 1),
  spawn: request<[args: Fields]>('terminal:spawn', 1),
  write: request<[args: Fields]>('terminal:write', 1),
  resize: request<[args: Fields]>('terminal:resize', 1),
  kill: request<[args: Fields]>('terminal:kill', 1),
  onData: event<Fields>('terminal:data'),
  onExit: event<Fields>('terminal:exit'),
};
