// The user's standing answers. The store keeps a copy of the table in step with every read and write. At the first
// failure of any kind it goes on with that copy until the program ends: an answer given while the database is
// read-only must not fail its call, and no stored deny may drop out of sight.

import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { PermissionPolicy, PolicyInput, PolicyScope } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { type Db, getDb } from '#services/db';

const SELECT_SQL = `
  SELECT id, scope, subject_kind AS subjectKind, subject, decision, conversation_id AS conversationId,
    workspace_path AS workspacePath, created_at AS createdAt, updated_at AS updatedAt
  FROM permission_policies ORDER BY created_at, rowid`;

const UPSERT_SQL = `
  INSERT INTO permission_policies
    (id, scope, subject_kind, subject, decision, conversation_id, workspace_path, created_at, updated_at)
  VALUES (@id, @scope, @subjectKind, @subject, @decision, @conversationId, @workspacePath, @createdAt, @updatedAt)
  ON CONFLICT (id) DO UPDATE SET decision = excluded.decision, updated_at = excluded.updated_at`;

const DELETE_SQL = 'DELETE FROM permission_policies WHERE id IN (SELECT value FROM json_each(?))';

/** Two policies that agree in these are the same policy. */
const IDENTITY = ['scope', 'subjectKind', 'subject', 'conversationId', 'workspacePath'] as const;

const store = perRun(() => ({ inMemory: false, policies: [] as readonly PermissionPolicy[] }));

/** The form in which a workspace path is stored and compared. */
export function canonicalWorkspacePath(value: unknown): string | undefined {
  if (typeof value !== 'string' || !value.trim()) return undefined;
  return process.platform === 'win32' ? resolve(value).toLowerCase() : resolve(value);
}

export function isUsingMemoryFallback(): boolean {
  return store().inMemory;
}

/** Oldest first. */
export function listPolicies(): PermissionPolicy[] {
  inDatabase((db) => {
    store().policies = db.prepare<[], PermissionPolicy>(SELECT_SQL).all().map(rowToPolicy);
  });
  return [...store().policies];
}

/** Creates the policy, or replaces the decision of the one that has its scope and subject. */
export function upsertPolicy(given: PolicyInput): PermissionPolicy {
  const input = checked(given);
  const now = Date.now();
  const policies = listPolicies();
  const earlier = policies.find((policy) => IDENTITY.every((field) => (policy[field] ?? '') === (input[field] ?? '')));
  const policy = { ...input, id: earlier?.id ?? randomUUID(), createdAt: earlier?.createdAt ?? now, updatedAt: now };
  inDatabase((db) => db.prepare(UPSERT_SQL).run(policy));
  store().policies = earlier ? policies.with(policies.indexOf(earlier), policy) : [...policies, policy];
  return policy;
}

export function deletePolicy(id: string): boolean {
  return deletePolicies((policy) => policy.id === id) > 0;
}

export function clearPoliciesForConversation(conversationId: string): number {
  return deletePolicies((policy) => policy.scope === 'conversation' && policy.conversationId === conversationId);
}

export function clearPoliciesForScope(scope: PolicyScope): number {
  return deletePolicies((policy) => policy.scope === scope);
}

/** Answers how many there were. */
export function deletePolicies(matches: (policy: PermissionPolicy) => boolean): number {
  const policies = listPolicies();
  const ids = policies.filter(matches).map(({ id }) => id);
  if (ids.length > 0) inDatabase((db) => db.prepare(DELETE_SQL).run(JSON.stringify(ids)));
  store().policies = policies.filter((policy) => !matches(policy));
  return ids.length;
}

function checked({ scope, subjectKind, subject, decision, conversationId, workspacePath }: PolicyInput): PolicyInput {
  if (scope === 'conversation' && !conversationId) {
    throw new Error('upsertPolicy: conversation-scoped policies require conversationId');
  }
  const path = scope === 'workspace' ? canonicalWorkspacePath(workspacePath) : workspacePath;
  if (scope === 'workspace' && !path) throw new Error('upsertPolicy: workspace-scoped policies require workspacePath');
  return { scope, subjectKind, subject, decision, conversationId, workspacePath: path };
}

function rowToPolicy(row: PermissionPolicy): PermissionPolicy {
  return { ...row, conversationId: row.conversationId ?? undefined, workspacePath: row.workspacePath ?? undefined };
}

function inDatabase(work: (db: Db) => unknown): void {
  if (store().inMemory) return;
  try {
    work(getDb());
  } catch (error) {
    store().inMemory = true;
    const reason = errorMessage(error) || 'unknown';
    console.warn(`[permission-policies-store] persistence unavailable, falling back to memory: ${reason}`);
  }
}
