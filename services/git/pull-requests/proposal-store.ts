// Only a pending proposal can change, and each statement checks that itself.

import { randomUUID } from 'node:crypto';
import type { Fields, PrPatchProposal } from '#bridge';
import { getDb } from '#services/db';

/**
 * The aliases turn column names into the member names of PrPatchProposal, so a row can be returned
 * as it is. A new member needs its column here.
 */
const COLUMNS = `id, conversation_id AS conversationId, full_name AS fullName, pr_number AS prNumber,
  head_sha AS headSha, patch, rationale, status, result, created_at AS createdAt, updated_at AS updatedAt`;
const PENDING = "id = @id AND status = 'pending'";

export type NewProposal = Pick<
  PrPatchProposal,
  'conversationId' | 'fullName' | 'prNumber' | 'headSha' | 'patch' | 'rationale'
>;

export function createPrPatchProposal(proposal: NewProposal): PrPatchProposal {
  return one(
    `INSERT INTO pr_patch_proposals
       (id, conversation_id, full_name, pr_number, head_sha, patch, rationale, status, created_at, updated_at)
     VALUES (@id, @conversationId, @fullName, @prNumber, @headSha, @patch, @rationale, 'pending', @now, @now)
     RETURNING ${COLUMNS}`,
    { ...proposal, id: randomUUID(), now: Date.now() },
  );
}

/**
 * Throws for a proposal that is already decided, just as for an unknown id.
 */
export function getPendingProposal(id: string): PrPatchProposal {
  return one(`SELECT ${COLUMNS} FROM pr_patch_proposals WHERE ${PENDING}`, { id });
}

/**
 * The rationale is replaced along with the patch, so null clears it.
 */
export function updatePrPatchProposal(id: string, patch: string, rationale: string | null): PrPatchProposal {
  return change('patch = @patch, rationale = @rationale', { id, patch, rationale });
}

/**
 * A status other than 'pending' is final, since no statement here matches the row afterwards.
 */
export function setPrPatchStatus(id: string, status: PrPatchProposal['status'], result: string): PrPatchProposal {
  return change('status = @status, result = @result', { id, status, result });
}

/**
 * The assignments are spliced into the SQL, so they must be fixed text from this module; outside
 * values go through the named parameters.
 */
function change(assignments: string, values: Fields): PrPatchProposal {
  const sql = `UPDATE pr_patch_proposals SET ${assignments}, updated_at = @now WHERE ${PENDING} RETURNING ${COLUMNS}`;
  return one(sql, { ...values, now: Date.now() });
}

function one(sql: string, values: Fields): PrPatchProposal {
  const [proposal] = getDb().prepare<Fields, PrPatchProposal>(sql).all(values);
  // An update that matched no row ends here too, so a lost race is an error and not a silent
  // no-op.
  if (!proposal) throw new Error('patch proposal is missing or no longer pending');
  return proposal;
}
