import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const research = {
  start: request<[request: Fields]>('research:start', 1),
  cancel: request<[runId: string]>('research:cancel', 1),
  status: request<[runId: string]>('research:status', 1),
  list: request<[]>('research:list', 0),
  read: request<[filename: string]>('research:read', 1),
  download: request<[filename: string]>('research:download', 1),
  onProgress: event<Fields>('research:progress'),
  onCompleted: event<Fields>('research:completed'),
  onFailed: event<Fields>('research:failed'),
};
