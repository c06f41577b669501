/*
 * Declares the requests for agent identities. `list` needs its argument even when that is null,
 * and `get` may answer null.
 */
import { request } from '../declare';
import type { AgentIdentity } from '../records/agents';

export const agents = {
  list: request<[conversationId: string | null], AgentIdentity[]>('agents:list', 1),
  get: request<[id: string], AgentIdentity | null>('agents:get', 1),
  revoke: request<[id: string], { revoked: true; abortedRuns: number }>('agents:revoke', 1),
};
