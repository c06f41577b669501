/*
 * Lets the user find a workspace file by typing and open it. The file index of the right panel's
 * conversation is ranked against the query, and the ranked paths feed a shared result list. That
 * list's state supplies the key handler of the modal and extra props of the text field, so the
 * focus can stay in the field. Choosing a path closes the palette and then asks the UI store to
 * open the file.
 */
import { File, Search } from 'lucide-react';
import { useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { Modal, StateLine, TextField } from '#ui/kit';
import { fileNameOf, joinWorkspacePath, useUiStore } from '#ui/state';
import styles from '../palette/palette.module.css';
import { rankWorkspaceFiles } from '../palette/rank-files';
import { Results, useResults } from '../palette/results';
import { useFileIndex } from '../palette/use-file-index';

export function QuickOpenPalette() {
  const { closeQuickOpen, requestOpenFile } = useUiStore.getState();
  const { data: index, loading, error, retry } = useFileIndex(useUiStore((ui) => ui.activeRightPanelConvId));
  const [query, setQuery] = useState('');
  // Until the index has arrived there is nothing to rank, so the list is empty. The memo avoids
  // ranking again on renders that change neither query nor index.
  const matches = useMemo(() => rankWorkspaceFiles(query, index?.files ?? []), [query, index]);
  const results = useResults({ items: matches, idOf: String, search: query, onChoose: open });

  function open(path: string): void {
    // The palette gives the focus back before the file's tab takes it.
    flushSync(closeQuickOpen);
    // Results are paths relative to the index root, so the root is put back in front.
    if (index) requestOpenFile(joinWorkspacePath(index.root, path));
  }

  return (
    <Modal
      aria-label="Quick open"
      layer="quick-open"
      placement="top"
      width={600}
      onClose={closeQuickOpen}
      onKeyDown={results.handleKey}
    >
      <div className={styles.header}>
        <TextField
          autoFocus
          className="grow"
          icon={Search}
          aria-label="Find a file"
          placeholder={loading ? 'Indexing files…' : 'Type a filename…'}
          value={query}
          onChange={setQuery}
          {...results.field}
        />
      </div>
      {error && (
        <StateLine state="error" className={styles.note} onRetry={retry}>
          {error}
        </StateLine>
      )}
      {index && matches.length === 0 && (
        <StateLine className={styles.note}>{query ? 'No matches.' : 'No files in workspace.'}</StateLine>
      )}
      <Results label="Files" results={results} row={fileRow} />
      {index?.truncated && <p className={styles.footer}>Index truncated at 5000 files.</p>}
    </Modal>
  );
}

function fileRow(path: string) {
  const name = fileNameOf(path);
  // Cuts the name and the slash before it: `src/ui/a.ts` with the name `a.ts` loses 5 characters
  // and leaves `src/ui`. A bare `a.ts` leaves an empty string, and no folder is drawn.
  const folder = path.slice(0, -name.length - 1);
  const label = (
    <>
      {name} {folder && <small className={styles.folder}>{folder}</small>}
    </>
  );
  return { icon: File, title: path, label };
}
