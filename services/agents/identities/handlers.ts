/*
 * Answers requests to list, look up and revoke agent identities. Listing is empty while
 * orchestration is off, but lookup and revocation ignore that setting, so an identity from earlier
 * can still be revoked.
 */
import { type AgentIdentity, agents } from '#bridge';
import { handle } from '#services/base';
import { abortIdentityWork } from '../live-work';
import { readOrchestrationConfig } from './config';
import { emitIdentityEvent } from './governance';
import { getIdentity, listIdentitiesByScope, revokeIdentity } from './store';

export function registerAgentsHandlers(): void {
  handle(agents.list, listIdentities);
  handle(agents.get, findIdentity);
  handle(agents.revoke, revoke);
}

function listIdentities(conversationId: unknown): AgentIdentity[] {
  if (!readOrchestrationConfig().enabled) return [];
  // Anything but a string asks for the identities that belong to no conversation.
  return listIdentitiesByScope('conversation', typeof conversationId === 'string' ? conversationId : null);
}

function findIdentity(id: unknown): AgentIdentity | null {
  if (typeof id !== 'string') throw new Error('identity id required');
  return getIdentity(id);
}

function revoke(id: string) {
  if (!findIdentity(id)) throw new Error(`unknown identity: ${id}`);
  // The identity is marked before its work is aborted, and the event comes last because it carries
  // the number of aborted runs.
  revokeIdentity(id, Date.now());
  const abortedRuns = abortIdentityWork(id);
  emitIdentityEvent('revoked', id, { abortedRuns });
  return { revoked: true as const, abortedRuns };
}
