import { unbuiltRequest } from '../declare';
import type {
  FollowUp,
  FollowUpRef,
  FollowUpSubmission,
  InputItem,
  InterruptRequest,
  InterruptResult,
  SubmissionResult,
  TurnControlSnapshot,
} from '../records/turns';

export const turn = {
  interrupt: unbuiltRequest<[request: InterruptRequest], InterruptResult>('turn:interrupt', 1),
  steer: unbuiltRequest<[request: FollowUpSubmission], SubmissionResult>('turn:steer', 1),
  queue: unbuiltRequest<[request: FollowUpSubmission], SubmissionResult>('turn:queue', 1),
  listFollowups: unbuiltRequest<[conversationId: string], FollowUp[]>('turn:listFollowups', 1),
  getState: unbuiltRequest<[conversationId: string], TurnControlSnapshot>('turn:getState', 1),
  updateFollowup: unbuiltRequest<[request: FollowUpRef & { input: InputItem[] }], FollowUp>('turn:updateFollowup', 1),
  reorderFollowups: unbuiltRequest<[request: { conversationId: string; orderedIds: string[] }], FollowUp[]>(
    'turn:reorderFollowups',
    1,
  ),
  sendFollowupNow: unbuiltRequest<[request: FollowUpRef & { expectedTurnId: string }], FollowUp>(
    'turn:sendFollowupNow',
    1,
  ),
  deleteFollowup: unbuiltRequest<[request: FollowUpRef], FollowUp>('turn:deleteFollowup', 1),
};
