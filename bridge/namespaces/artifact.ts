import { request } from '../declare';
import type { Fields } from '../records/common';

export const artifact = {
  read: request<[artifactId: string, revision?: number]>('artifact:read', 2),
  proposeEdit: request<[input: Fields]>('artifact:proposeEdit', 1),
  acceptEdit: request<[proposalId: string]>('artifact:acceptEdit', 1),
  rejectEdit: request<[proposalId: string]>('artifact:rejectEdit', 1),
  annotate: request<[input: Fields]>('artifact:annotate', 1),
  render: request<[type: string, content: string, options?: Fields]>('artifact:render', 3),
  hide: request<[]>('artifact:hide', 0),
  resize: request<[bounds: Fields]>('artifact:resize', 1),
  openInWindow: request<[type: string, content: string]>('artifact:openInWindow', 2),
  openExternal: request<[url: string]>('shell:openExternal', 1),
  getSource: request<[]>('artifact:getSource', 0),
  getType: request<[]>('artifact:getType', 0),
};
