/*
 * Controls a conversation's turn: it can be interrupted, steered, or given follow-ups that wait in
 * a queue and can be edited, reordered, sent at once or deleted.
 */
import { request } from '../declare';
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

/**
 * sendFollowupNow also names the turn the caller expects, so that id has to be current when the
 * call is made. steer and queue share one request type, so only the channel tells them apart.
 */
export const turn = {
  interrupt: request<[request: InterruptRequest], InterruptResult>('turn:interrupt', 1),
  steer: request<[request: FollowUpSubmission], SubmissionResult>('turn:steer', 1),
  queue: request<[request: FollowUpSubmission], SubmissionResult>('turn:queue', 1),
  listFollowups: request<[conversationId: string], FollowUp[]>('turn:listFollowups', 1),
  getState: request<[conversationId: string], TurnControlSnapshot>('turn:getState', 1),
  updateFollowup: request<[request: FollowUpRef & { input: InputItem[] }], FollowUp>('turn:updateFollowup', 1),
  reorderFollowups: request<[request: { conversationId: string; orderedIds: string[] }], FollowUp[]>(
    'turn:reorderFollowups',
    1,
  ),
  sendFollowupNow: request<[request: FollowUpRef & { expectedTurnId: string }], FollowUp>('turn:sendFollowupNow', 1),
  deleteFollowup: request<[request: FollowUpRef], FollowUp>('turn:deleteFollowup', 1),
};
