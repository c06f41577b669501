/*
 * Opens an identity for an orchestrated run, charges the run's spend to it, and records its
 * creation and revocation as events. `governFork` comes first, and the id it returns is handed to
 * `settleRunSpend` when the work has ended. While orchestration is off that id is null, which
 * turns settling into a no-op. Ceilings are only stored with the identity here, not enforced.
 */
import { randomUUID } from 'node:crypto';
import type { AgentIdentity, Fields } from '#bridge';
import { recordEvent } from '#services/event-log';
import { readOrchestrationConfig } from './config';
import { accumulateSpend, createIdentity } from './store';

interface ForkScope extends Pick<AgentIdentity, 'agentType' | 'label'> {
  conversationId: string | null;
  requestedTools?: string[];
  /** The tools that are granted without asking. */
  floor?: ReadonlySet<string>;
}

/** Gives an orchestrated run its identity, or none while orchestration is off. */
export function governFork(scope: ForkScope): { identityId: string | null; needsApproval: string[] } {
  const config = readOrchestrationConfig();
  if (!config.enabled) return { identityId: null, needsApproval: [] };
  // With no `floor` given, every requested tool ends up in `needsApproval`.
  const { conversationId, agentType, label, requestedTools = [], floor = new Set() } = scope;
  const { autoGranted, needsApproval } = classifyGrant(requestedTools, floor);
  const identityId = randomUUID();
  const scopeKind = 'conversation';
  // Stored before the event is emitted, so a failed insert leaves no 'created' event behind.
  // `requestedTools` is kept as it came, duplicates included, while `grantedTools` is sorted and
  // free of them.
  createIdentity({
    id: identityId,
    label,
    agentType,
    scopeKind,
    scopeId: conversationId,
    requestedTools,
    grantedTools: autoGranted,
    tokensCeiling: config.maxTokensPerRun,
    wallMsCeiling: config.maxWallclockMs,
    createdAt: Date.now(),
  });
  // The event carries how many tools were granted or are pending, not their names.
  const counts = { grantedCount: autoGranted.length, pendingCount: needsApproval.length };
  emitIdentityEvent('created', identityId, { agentType, scopeKind, ...counts });
  return { identityId, needsApproval };
}

export function settleRunSpend(identityId: string | null, tokens: number, wallMs: number): void {
  if (identityId) accumulateSpend(identityId, tokens, wallMs);
}

/**
 * `extra` is spread last, so a key named `action` or `identityId` in it would replace the one set
 * here.
 */
export function emitIdentityEvent(action: 'created' | 'revoked', identityId: string, extra: Fields): void {
  recordEvent({
    type: 'security.decision',
    actorKind: 'user',
    entityKind: 'agent-identity',
    entityId: identityId,
    payload: { action, identityId, ...extra },
  });
}

function classifyGrant(requestedTools: string[], floor: ReadonlySet<string>) {
  // Requested ['b', 'a', 'b'] with a floor of 'a' becomes ['a', 'b'], then 'a' granted and 'b'
  // left for approval.
  const names = [...new Set(requestedTools)].sort();
  return {
    autoGranted: names.filter((name) => floor.has(name)),
    needsApproval: names.filter((name) => !floor.has(name)),
  };
}
