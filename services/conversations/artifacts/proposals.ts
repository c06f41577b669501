/*
 * Stores suggested edits to one range of an artifact revision and settles each of them once.
 * Creation checks the range against the base revision and saves the whole resulting text, so
 * acceptance only has to append that text as the next revision. Acceptance, rejection and conflict
 * all go through `decide`, whose UPDATE matches pending rows only. The artifact's content changes
 * on acceptance alone, through `appendArtifactRevision`.
 */
import { randomUUID } from 'node:crypto';
import {
  type AcceptedArtifactEdit,
  type ArtifactActor,
  type ArtifactEditInput,
  type ArtifactEditProposal,
  splitsSurrogatePair,
} from '#bridge';
import { getDb, transaction } from '#services/db';
import { isRangeOf } from './annotations';
import { validateArtifactContent } from './content-rules';
import { requireArtifact, requireRevision } from './read';
import { type ProposalRow, toProposal } from './rows';
import { appendArtifactRevision, revisionConflict } from './store';

const MAX_RATIONALE_BYTES = 16 * 1024;

const INSERT_SQL = `
  INSERT INTO artifact_edit_proposals (
    id, artifact_id, base_revision, start_offset, end_offset, replacement, proposed_content, rationale,
    actor_kind, actor_id, created_at, updated_at
  ) VALUES (
    @id, @artifactId, @baseRevision, @startOffset, @endOffset, @replacement, @proposedContent, @rationale,
    @actorKind, @actorId, @now, @now
  )
`;

/** The base need not be the current revision; such a proposal can only end in a conflict. */
export function createArtifactEditProposal(input: ArtifactEditInput, actor: ArtifactActor): ArtifactEditProposal {
  const { artifactId, baseRevision, startOffset, endOffset, replacement, rationale } = input;
  // Offsets are measured in the base revision's text, even when the artifact has moved on since. A
  // missing revision throws here.
  const { content } = requireRevision(artifactId, baseRevision);
  if (typeof replacement !== 'string') throw new Error('artifact edit replacement is required');
  if (rationale && Buffer.byteLength(rationale) > MAX_RATIONALE_BYTES) {
    throw new Error(`artifact edit rationale exceeds ${MAX_RATIONALE_BYTES} bytes`);
  }
  if (![startOffset, endOffset].every(Number.isInteger))
    throw new Error('artifact edit range must use integer offsets');
  if (!isRangeOf(content, startOffset, endOffset)) throw new Error('artifact edit range is outside the revision');
  // An emoji takes two UTF-16 units: in 'a😀' the offsets 1 and 3 are allowed, while 2 would leave
  // half a character on each side of the cut.
  if ([startOffset, endOffset].some((offset) => splitsSurrogatePair(content, offset))) {
    throw new Error('artifact edit range must not split a character');
  }
  // The end is exclusive: 'abc' with offsets 1 and 2 and replacement 'X' gives 'aXc'. An empty
  // replacement deletes the range.
  const proposedContent = content.slice(0, startOffset) + replacement + content.slice(endOffset);
  // The rules are applied to the whole result, because a fragment can be fine by itself and still
  // break the document around it.
  validateArtifactContent(requireArtifact(artifactId).artifactType, proposedContent);

  const id = randomUUID();
  // The spread supplies the ids, offsets and replacement; the keys after it win, so a blank
  // rationale is stored as NULL.
  getDb()
    .prepare(INSERT_SQL)
    .run({
      ...input,
      id,
      proposedContent,
      rationale: rationale?.trim() || null,
      actorKind: actor.actorKind,
      actorId: actor.actorId,
      now: Date.now(),
    });
  // The INSERT names no status, so the returned one comes from the stored row.
  return requireProposal(id);
}

export function acceptArtifactEditProposal(proposalId: string, actor: ArtifactActor): AcceptedArtifactEdit {
  const { artifactId, baseRevision, proposedContent, actorKind: proposedBy } = requirePendingProposal(proposalId);
  const { currentRevision } = requireArtifact(artifactId);
  if (currentRevision !== baseRevision) {
    // Outside the transaction, or the error would roll the status back.
    decide(proposalId, 'conflict');
    // The proposal is closed for good by now: accepting it again fails in
    // `requirePendingProposal`, which reports the status 'conflict'.
    throw revisionConflict(baseRevision, currentRevision);
  }
  // The new revision and the accepted status are committed together or not at all.
  return transaction(() => {
    // The revision number is compared again inside the transaction. If another writer got in since
    // the check above, this throws and the proposal stays pending. The accepting actor becomes the
    // revision's author; the metadata keeps the kind of actor who proposed it.
    const revision = appendArtifactRevision({
      artifactId,
      expectedRevision: baseRevision,
      content: proposedContent,
      metadata: { editProposalId: proposalId, proposedBy },
      ...actor,
    });
    // Throwing here also rolls back the revision that was just appended.
    if (!decide(proposalId, 'accepted', revision.revision)) {
      throw new Error('artifact edit proposal changed concurrently');
    }
    return { proposal: requireProposal(proposalId), revision };
  });
}

/**
 * A proposal that is unknown or already decided throws before anything is written.
 */
export function rejectArtifactEditProposal(proposalId: string): ArtifactEditProposal {
  return transaction(() => {
    requirePendingProposal(proposalId);
    decide(proposalId, 'rejected');
    return requireProposal(proposalId);
  });
}

/**
 * Newest first; the id settles equal timestamps, so the order is stable. An unknown artifact gives
 * an empty list.
 */
export function listArtifactEditProposals(artifactId: string): ArtifactEditProposal[] {
  return getDb()
    .prepare<[string], ProposalRow>(
      'SELECT * FROM artifact_edit_proposals WHERE artifact_id = ? ORDER BY created_at DESC, id DESC',
    )
    .all(artifactId)
    .map(toProposal);
}

function requireProposal(id: string): ArtifactEditProposal {
  const row = getDb().prepare<[string], ProposalRow>('SELECT * FROM artifact_edit_proposals WHERE id = ?').get(id);
  if (!row) throw new Error(`unknown artifact edit proposal: ${id}`);
  return toProposal(row);
}

function requirePendingProposal(id: string): ArtifactEditProposal {
  const proposal = requireProposal(id);
  if (proposal.status !== 'pending') throw new Error(`artifact edit proposal is ${proposal.status}`);
  return proposal;
}

/** False when the proposal was decided already. */
function decide(id: string, status: ArtifactEditProposal['status'], acceptedRevision?: number): boolean {
  // The status test sits in the WHERE clause, so of two decisions on one proposal only the first
  // changes a row.
  const { changes } = getDb()
    .prepare(
      `UPDATE artifact_edit_proposals SET status = ?, accepted_revision = ?, updated_at = ?
       WHERE id = ? AND status = 'pending'`,
    )
    .run(status, acceptedRevision, Date.now(), id);
  return changes > 0;
}
