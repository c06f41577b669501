import { request } from '../declare';

export const harnessRecs = {
  list: request<[conversationId: string]>('harness:recommendations', 1),
};
