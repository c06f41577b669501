import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';
import type { ResearchReport } from '../records/knowledge';
import type { ResearchEvent, ResearchProgress } from '../records/research';

export const research = {
  start: unbuiltRequest<[request: Fields]>('research:start', 1),
  cancel: unbuiltRequest<[runId: string]>('research:cancel', 1),
  status: unbuiltRequest<[runId: string]>('research:status', 1),
  list: unbuiltRequest<[]>('research:list', 0),
  read: unbuiltRequest<[filename: string], ResearchReport>('research:read', 1),
  download: unbuiltRequest<[filename: string]>('research:download', 1),
  onProgress: event<ResearchProgress>('research:progress'),
  onCompleted: event<ResearchEvent>('research:completed'),
  onFailed: event<ResearchEvent & { error: string }>('research:failed'),
};
