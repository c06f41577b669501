/*
 * Draws one proposed edit as the text it removes and the text it adds, with the two decisions
 * offered only while the proposal is pending. It keeps no state: a click leaves through
 * `onDecide`, and the card changes when its parent passes a proposal with another status.
 */
import type { ArtifactEditProposal, ArtifactRevision } from '#bridge';
import { Badge, Button, Card, Pre, type Tone } from '#ui/kit';
import styles from './editor-dialog.module.css';

const TONES: Record<ArtifactEditProposal['status'], Tone> = {
  pending: 'accent',
  accepted: 'success',
  rejected: 'muted',
  conflict: 'error',
};

interface ProposalCardProps {
  proposal: ArtifactEditProposal;
  loaded?: ArtifactRevision;
  disabled: boolean;
  onDecide(decision: 'accept' | 'reject'): void;
}

export function ProposalCard({ proposal, loaded, disabled, onDecide }: ProposalCardProps) {
  const { baseRevision, actorKind, status, rationale, startOffset, endOffset, replacement } = proposal;
  // The offsets count in the base revision, so they cut the right text only from that one. With
  // revision 4 loaded, a proposal on revision 3 from 10 to 25 shows `range 10..25`, as it does
  // while nothing is loaded.
  const removed =
    loaded?.revision === baseRevision
      ? loaded.content.slice(startOffset, endOffset)
      : `range ${startOffset}..${endOffset}`;

  return (
    <Card as="article" className="stack">
      <div className="inline">
        <span className="hint grow">
          Revision {baseRevision} · {actorKind}
        </span>
        <Badge tone={TONES[status]}>{status.toUpperCase()}</Badge>
      </div>
      {rationale && <p className="break">{rationale}</p>}
      <div className={styles.change}>
        <Pre maxHeight={160} data-tone="error">{`− ${removed}`}</Pre>
        <Pre maxHeight={160} data-tone="success">{`+ ${replacement}`}</Pre>
      </div>
      {status === 'pending' && (
        <div className="inline">
          <Button variant="secondary" size="sm" disabled={disabled} onClick={() => onDecide('accept')}>
            Accept
          </Button>
          <Button size="sm" disabled={disabled} onClick={() => onDecide('reject')}>
            Reject
          </Button>
        </div>
      )}
    </Card>
  );
}
