import { unbuiltRequest } from '../declare';

export const harnessRecs = {
  list: unbuiltRequest<[conversationId: string]>('harness:recommendations', 1),
};
