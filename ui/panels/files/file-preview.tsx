/*
 * Reads one file through window.api and shows its name, the requested line, its size and its text,
 * or the error in place of the text. Line and token come from the UI store. A new token makes the
 * effect read again, and the answer is kept together with the token it was read for.
 */
import { useEffect, useState } from 'react';
import type { IpcResult, TextFileContent } from '#bridge';
import { StateLine } from '#ui/kit';
import { fileNameOf, request, useUiStore } from '#ui/state';
import { FileText } from './file-text';
import styles from './files.module.css';

/** Asking for the same file again reads it again. */
export function FilePreview({ path, taskId }: { path: string; taskId: string | null }) {
  const line = useUiStore((ui) => ui.requestedOpenFileLine);
  const token = useUiStore((ui) => ui.requestedOpenFileToken);
  const [read, setRead] = useState<{ token: number; file: IpcResult<TextFileContent> }>();

  useEffect(() => {
    // The cleanup clears this, so that a slow answer to an earlier request cannot replace a later
    // one.
    let current = true;
    request(window.api.files.readText(path, taskId ?? undefined)).then((file) => current && setRead({ token, file }));
    return () => {
      current = false;
    };
  }, [path, taskId, token]);

  // An answer kept from an earlier token counts as still loading, so old text is not shown for a
  // new request.
  if (read?.token !== token) return <StateLine state="loading">Loading file…</StateLine>;
  const { file } = read;
  return (
    <>
      <header className={styles.header}>
        <span className="label truncate" title={path}>
          {fileNameOf(path)}
        </span>
        {line !== undefined && <span className="caption">Line {line}</span>}
        {file.success && <span className="caption push">{(file.data.size / 1024).toFixed(1)} KB</span>}
      </header>
      {file.success ? <FileText text={file.data.content} line={line} /> : <StateLine fill>{file.error}</StateLine>}
    </>
  );
}
