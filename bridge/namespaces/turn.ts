import { request } from '../declare';
import type { Fields } from '../records/common';

export const turn = {
  interrupt: request<[request: Fields]>('turn:interrupt', 1),
  steer: request<[request: Fields]>('turn:steer', 1),
  queue: request<[request: Fields]>('turn:queue', 1),
  listFollowups: request<[conversationId: string]>('turn:listFollowups', 1),
  getState: request<[conversationId: string]>('turn:getState', 1),
  updateFollowup: request<[request: Fields]>('turn:updateFollowup', 1),
  reorderFollowups: request<[request: Fields]>('turn:reorderFollowups', 1),
  sendFollowupNow: request<[request: Fields]>('turn:sendFollowupNow', 1),
  deleteFollowup: request<[request: Fields]>('turn:deleteFollowup', 1),
};
