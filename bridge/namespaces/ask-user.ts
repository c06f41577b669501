import { event, request } from '../declare';
import type { AskUserAnswer, AskUserQuestion, WaitingQuestion } from '../records/approvals';

export const askUser = {
  /** `matched` is false when the question has ended already. */
  respond: request<[payload: { requestId: string; answer: AskUserAnswer }], { matched: boolean }>(
    'ask-user:respond',
    1,
  ),
  list: request<[], WaitingQuestion[]>('ask-user:list', 0),
  cancelAll: request<[], { cancelled: number }>('ask-user:cancelAll', 0),
  /** Sent again to every freshly loaded page while the question waits. */
  onAwaiting: event<AskUserQuestion>('ask-user:awaiting'),
};
