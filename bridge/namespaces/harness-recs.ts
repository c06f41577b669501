import { request } from '../declare';
import type { HarnessRecommendation } from '../records/after-action';

export const harnessRecs = {
  /** Without an id, across all tasks. */
  list: request<[conversationId?: string], HarnessRecommendation[]>('harness:recommendations', 1),
};
