/*
 * Joins the loaded revision of an artifact, the range selected in it and its proposals from the
 * chat store. `load` fills both the revision and the store. Direct edits, annotations and
 * decisions pass through `run`, which holds `busy`, hands over the loaded revision number and
 * turns a failure into `error`. They reach the bridge through `track`, and a proposal that comes
 * back goes to the store, from which the list is derived again.
 */
import { useCallback, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type ArtifactEditProposal, type ArtifactRevision, errorMessage, type IpcResult } from '#bridge';
import { toast, useChatStore } from '#ui/state';
import { assertIpcSuccess, runTrackedArtifactActivity } from '../activity';
import { editPrompt, type Range } from './selection';

const NO_RANGE: Range = { start: 0, end: 0 };

const remember = (proposal: ArtifactEditProposal) => useChatStore.getState().upsertArtifactEditProposal(proposal);

/**
 * The request is sent when the tracker calls `operation`, not when `track` is called.
 */
function track<Data>(label: string, send: () => Promise<IpcResult<Data>>, fallback: string): Promise<Data> {
  const operation = () => assertIpcSuccess(send(), fallback);
  return runTrackedArtifactActivity({ kind: 'artifact-edit', label, operation });
}

/** The state and the operations of the editor. An operation runs to its end even when the editor closes meanwhile. */
export function useArtifactEditor(artifactId: string, title: string, onClose: () => void) {
  const [loaded, setLoaded] = useState<ArtifactRevision>();
  // The range is kept with the revision it was selected in. One selected in revision 3 counts as
  // 0..0 as soon as revision 4 is loaded.
  const [selection, setSelection] = useState({ revision: 0, range: NO_RANGE });
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  // The filter builds a new array on each call, so the shallow comparison is needed to keep equal
  // lists from rendering again. It also means that the sort, newest first, does not reorder the
  // store's own array.
  const proposals = useChatStore(
    useShallow(({ artifactEditProposals }) =>
      artifactEditProposals.filter((edit) => edit.artifactId === artifactId).sort((a, b) => b.createdAt - a.createdAt),
    ),
  );

  // In another revision the text has moved, and the old range would hit something else.
  const range = selection.revision === loaded?.revision ? selection.range : NO_RANGE;
  const offsets = { startOffset: range.start, endOffset: range.end };

  const load = useCallback(async () => {
    const reading = await assertIpcSuccess(window.api.artifact.read(artifactId), 'Could not load artifact');
    setLoaded(reading.revision);
    reading.proposals.forEach(remember);
  }, [artifactId]);

  useEffect(() => {
    load().catch((failure) => setError(errorMessage(failure)));
  }, [load]);

  // Does nothing until a revision is loaded. A rejected operation ends in `error`, so `busy` is
  // cleared on both paths and the returned promise does not reject.
  async function run(operation: (revision: number) => Promise<void>): Promise<void> {
    if (!loaded) return;
    setBusy(true);
    setError('');
    await operation(loaded.revision).catch((failure) => setError(errorMessage(failure)));
    setBusy(false);
  }

  function askOskavel(instruction: string): void {
    // Read at the moment of the call, so that a turn begun since the last render is noticed.
    const { isStreaming, sendMessage } = useChatStore.getState();
    if (!loaded || !instruction.trim()) setError('Describe the revision you want Oskavel to propose.');
    else if (isStreaming) setError('Oskavel is still answering. Try again when the turn has ended.');
    else {
      // Closing first does not lose the request: `loaded` and `range` are held by this call.
      onClose();
      void sendMessage(editPrompt(loaded, range, instruction), []);
    }
  }

  const previewDirectEdit = (replacement: string, instruction: string) =>
    run(async (baseRevision) => {
      const edit = { artifactId, baseRevision, ...offsets, replacement, rationale: instruction || undefined };
      const propose = () => window.api.artifact.proposeEdit(edit);
      remember(await track(`Preview edit to ${title}`, propose, 'Could not create edit preview'));
      toast.success('Edit preview created');
    });

  const addAnnotation = (body: string, onSaved: () => void) =>
    run(async (revision) => {
      const annotate = () => window.api.artifact.annotate({ artifactId, revision, ...offsets, body: body.trim() });
      await track(`Annotate ${title}`, annotate, 'Could not add annotation');
      // Called before the reload, so that a failing reload cannot keep the caller from learning
      // that the annotation is stored.
      onSaved();
      toast.success('Annotation saved with user provenance');
      await load();
    });

  async function accept(id: string): Promise<void> {
    const send = () => window.api.artifact.acceptEdit(id);
    const { proposal, revision } = await track(`Accept edit to ${title}`, send, 'Could not accept edit');
    remember(proposal);
    toast.success(`Accepted as revision ${revision.revision}`);
  }

  async function reject(id: string): Promise<void> {
    remember(await track(`Reject edit to ${title}`, () => window.api.artifact.rejectEdit(id), 'Could not reject edit'));
    toast.success('Edit rejected; current revision unchanged');
  }

  const decide = ({ id }: ArtifactEditProposal, decision: 'accept' | 'reject') =>
    run(async () => {
      try {
        await (decision === 'accept' ? accept(id) : reject(id));
      } catch (failure) {
        // A refusal may have changed the proposal too: a stale one is now a conflict.
        await load().catch(() => {});
        // Passed on so that `run` shows why the decision failed. A failure of the reload is
        // dropped in its favour.
        throw failure;
      }
      await load();
    });

  const select = (next: Range) => setSelection({ revision: loaded?.revision ?? 0, range: next });

  return { loaded, range, proposals, busy, error, select, askOskavel, previewDirectEdit, addAnnotation, decide };
}
