/*
 * Declares the request that fetches a conversation's after-action report.
 */
import { request } from '../declare';
import type { AfterActionReport } from '../records/after-action';

export const afterAction = {
  get: request<[conversationId: string], AfterActionReport>('after-action:get', 1),
};
