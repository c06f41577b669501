/*
 * Reads the file list of a workspace for the mention picker and attaches a file chosen from it.
 * The hook holds one list, and dropping it while a mention is open makes the effect read it again.
 * Attaching needs the root that came with the list, since the listed paths are relative.
 */
import { useEffect, useState } from 'react';
import { type DraftOwner, onTurnSettled, request, requestOrToast, useChatStore, useUiStore } from '#ui/state';

interface WorkspaceFiles {
  root: string;
  /** Relative to the root. */
  files: string[];
}

/** The list is read when it is `needed`, and kept until the files may have changed. A failure is not kept. */
export function useWorkspaceFiles(owner: DraftOwner, needed: boolean) {
  const [list, setList] = useState<WorkspaceFiles>();
  const [failed, setFailed] = useState(false);

  useEffect(() => onTurnSettled(() => setList(undefined)), []);
  useEffect(
    () =>
      useUiStore.subscribe((ui, before) => {
        // The store reports every change of its state, so only a new revision may drop the list.
        if (ui.workspaceContextRevision !== before.workspaceContextRevision) setList(undefined);
      }),
    [],
  );

  useEffect(() => {
    if (!needed || list) return;
    let isWanted = true;
    void readWorkspaceFiles(owner).then((read) => {
      // An answer that arrives after the owner or the need has changed is ignored.
      if (!isWanted) return;
      setList(read);
      // A failure changes none of the dependencies, so it is not retried at once. The cleanup
      // resets it when the mention closes, and the next one tries again.
      setFailed(!read);
    });
    return () => {
      isWanted = false;
      setFailed(false);
    };
  }, [owner, needed, list]);

  return { list, loading: !list && !failed };
}

async function readWorkspaceFiles(owner: DraftOwner): Promise<WorkspaceFiles | undefined> {
  const folder = await request(window.api.files.getWorkdir(owner ?? undefined));
  if (!folder.success || !folder.data) return;
  const root = folder.data.path;
  const walk = await requestOrToast(
    window.api.files.walkProject(root, owner ?? undefined),
    'Could not load workspace files',
  );
  if (walk.success) return { root, files: walk.data.files };
}

export async function attachWorkspaceFile(root: string, path: string, owner: DraftOwner): Promise<void> {
  const { addAttachments, setAttachmentsProcessing } = useChatStore.getState();
  // The separator follows the root: a root with a backslash gets a backslash.
  const fullPath = root + (root.includes('\\') ? '\\' : '/') + path;
  setAttachmentsProcessing(true, owner);
  const answer = await requestOrToast(window.api.files.process([fullPath], owner ?? undefined), 'Attach failed');
  if (answer.success) addAttachments(answer.data, owner);
  // This runs for a refused file too, or the draft would stay in processing.
  setAttachmentsProcessing(false, owner);
}
