import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const research = {
  start: unbuiltRequest<[request: Fields]>('research:start', 1),
  cancel: unbuiltRequest<[runId: string]>('research:cancel', 1),
  status: unbuiltRequest<[runId: string]>('research:status', 1),
  list: unbuiltRequest<[]>('research:list', 0),
  read: unbuiltRequest<[filename: string]>('research:read', 1),
  download: unbuiltRequest<[filename: string]>('research:download', 1),
  onProgress: event<Fields>('research:progress'),
  onCompleted: event<Fields>('research:completed'),
  onFailed: event<Fields>('research:failed'),
};
