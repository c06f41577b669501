/*
 * Shows a task's folder path above one or two columns: the tree, unless the tab is a file's own,
 * and the preview. The folder is read first and its path becomes the root of the tree, while the
 * preview does not wait for it. The path to preview comes from the file tab or else from the UI
 * store.
 */
import { useEffect, useState } from 'react';
import type { IpcResult, WorkdirInfo } from '#bridge';
import { classes, StateLine } from '#ui/kit';
import { request, useUiStore } from '#ui/state';
import type { BodyProps } from '../tool-panel/bodies';
import { FilePreview } from './file-preview';
import { FileTree, RootError } from './file-tree';
import styles from './files.module.css';

/** A file's tab shows that file alone. The tool's tab shows the tree beside the file that was asked for last. */
export function FilesPanel({ taskId, tab }: BodyProps) {
  const filePath = tab?.kind === 'file' ? tab.ref : undefined;
  // Also serves as the preview's key. FilePreview checks only the token of its answer, so one
  // instance kept across two paths could show the text of one file under the name of the other.
  const shownPath = useUiStore((ui) => filePath ?? ui.requestedOpenFilePath);
  const folder = useTaskFolder(taskId);
  // Undefined again while a new revision is read. That unmounts the tree, which then starts over
  // with a fresh listing and no open folders.
  const root = folder?.success ? folder.data.path : undefined;

  return (
    <>
      <p className={classes(styles.root, 'truncate')} title={root}>
        {root}
      </p>
      <div className={styles.columns}>
        {filePath === undefined && (
          <div className={styles.column}>
            {!folder && <StateLine state="loading">Loading…</StateLine>}
            {folder?.success === false && <RootError text={folder.error || 'getWorkdir failed'} />}
            {root !== undefined && <FileTree root={root} taskId={taskId} openPath={shownPath} />}
          </div>
        )}
        <div className={styles.column}>
          {shownPath ? (
            <FilePreview key={shownPath} path={shownPath} taskId={taskId} />
          ) : (
            <StateLine fill>Select a file to view.</StateLine>
          )}
        </div>
      </div>
    </>
  );
}

/** Undefined while it is read, which happens again when the task is given another folder. */
function useTaskFolder(taskId: string | null): IpcResult<WorkdirInfo> | undefined {
  const revision = useUiStore((ui) => ui.workspaceContextRevision);
  const [read, setRead] = useState<{ revision: number; answer: IpcResult<WorkdirInfo> }>();

  useEffect(() => {
    let current = true;
    request(window.api.files.getWorkdir(taskId ?? undefined)).then(
      (answer) => current && setRead({ revision, answer }),
    );
    return () => {
      current = false;
    };
  }, [taskId, revision]);

  // Withholds the answer to an earlier revision from the very first render after the change,
  // before the effect has asked again.
  return read?.revision === revision ? read.answer : undefined;
}
