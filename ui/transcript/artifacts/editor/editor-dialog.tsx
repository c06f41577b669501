/*
 * Lays out the artifact editor: on the left the source and the ways to act on a selected range, on
 * the right the proposals that result. `useArtifactEditor` owns the loaded revision, the range,
 * the proposals and the busy state; the dialog keeps just the texts being typed and hands them
 * over on a click. A decision on a proposal goes back to the same hook, and a new revision then
 * replaces the source field.
 */
import { useState } from 'react';
import { Button, classes, Dialog, StateLine, TextArea, TextField } from '#ui/kit';
import styles from './editor-dialog.module.css';
import { ProposalCard } from './proposal-card';
import { SourceField } from './source-field';
import { useArtifactEditor } from './use-artifact-editor';

interface EditorProps {
  artifactId: string;
  title: string;
  onClose(): void;
}

/** Changes an exact range of an artifact, always by way of a proposal that the user accepts or rejects. */
export function ArtifactEditorDialog({ artifactId, title, onClose }: EditorProps) {
  const { loaded, range, proposals, busy, error, ...editor } = useArtifactEditor(artifactId, title, onClose);
  // Goes along with a direct edit too, not just with a request to the model.
  const [instruction, setInstruction] = useState('');
  // Empty is a valid value that deletes the selection, so the preview button does not ask for
  // text.
  const [replacement, setReplacement] = useState('');
  // Cleared by a callback given to `addAnnotation` and not by the click itself, so the text stays
  // until the hook calls back.
  const [annotation, setAnnotation] = useState('');
  // Before the first load there is no revision that an edit could refer to. This blocks the
  // buttons and the decisions, while the text fields stay open for typing.
  const waiting = busy || !loaded;

  // A click beside the dialog does not close it, which would lose half-typed text. The revision is
  // the key of the source field: a new one mounts the field afresh, so no selection made in the
  // old text survives in it.
  return (
    <Dialog
      title={`Edit ${title}`}
      closeLabel="Close"
      width={1040}
      onClose={onClose}
      closeOnBackdrop={false}
      footer={
        error && (
          <StateLine state="error" className="grow">
            {error}
          </StateLine>
        )
      }
    >
      <p className={classes('hint break', styles.subtitle)}>
        {artifactId} · revision {loaded?.revision ?? '…'} · select an exact source range
      </p>
      <div className={styles.columns}>
        <div className="stack">
          <SourceField key={loaded?.revision} content={loaded?.content ?? ''} onSelect={editor.select} />
          <p className="hint">
            Selection {range.start}..{range.end} ({range.end - range.start} characters)
          </p>
          <TextArea
            rows={2}
            label="Revision instruction"
            placeholder="Explain what should change…"
            value={instruction}
            onChange={setInstruction}
          />
          <Button variant="primary" className="push" disabled={waiting} onClick={() => editor.askOskavel(instruction)}>
            Ask Oskavel
          </Button>
          <TextArea
            mono
            rows={2}
            label="Direct replacement"
            placeholder="Replacement source (empty deletes the selection)"
            value={replacement}
            onChange={setReplacement}
          />
          <Button
            variant="secondary"
            className="push"
            disabled={waiting}
            onClick={() => editor.previewDirectEdit(replacement, instruction)}
          >
            Preview direct edit
          </Button>
          <div className={classes('inline', styles.annotation)}>
            <TextField
              className="grow"
              label="Annotation"
              placeholder="Comment on the selected range"
              value={annotation}
              onChange={setAnnotation}
            />
            <Button
              variant="secondary"
              disabled={waiting || !annotation.trim()}
              onClick={() => editor.addAnnotation(annotation, () => setAnnotation(''))}
            >
              Annotate
            </Button>
          </div>
        </div>
        <div className="stack">
          <h2 className="label">Revision previews</h2>
          {proposals.length === 0 && <p className="hint">No edit proposals yet.</p>}
          {proposals.map((proposal) => (
            <ProposalCard
              key={proposal.id}
              proposal={proposal}
              loaded={loaded}
              disabled={waiting}
              onDecide={(decision) => editor.decide(proposal, decision)}
            />
          ))}
        </div>
      </div>
    </Dialog>
  );
}
