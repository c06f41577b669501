// biome-ignore-all lint/a11y/useSemanticElements: a <table> cannot hold the rows of a virtual list.
// biome-ignore-all lint/a11y/useFocusableInteractive: rows and headers of a plain table take no focus.

import { RotateCw, X } from 'lucide-react';
import type { RagDocument, RagDocumentStatus } from '#bridge';
import { classes, formatTimestamp, IconButton, StateLine, StatusDot, type Tone, VirtualList } from '#ui/kit';
import { useRagStore } from '#ui/state';
import { useAction } from '../controls';
import styles from './library.module.css';

/**
 * The Record type demands a tone for every status, so a new status will not compile until it is
 * given one.
 */
const STATUS_TONES: Record<RagDocumentStatus, Tone> = {
  queued: 'muted',
  loading: 'warning',
  chunking: 'warning',
  embedding: 'warning',
  ready: 'success',
  error: 'error',
  stale: 'muted',
};
/**
 * The virtual list is told this one height for all rows, including those that also show an error
 * reason. A change to the row styles has to keep to it.
 */
const ROW_HEIGHT = 33;

const { reingestDocument, deleteDocument } = useRagStore.getState();
/**
 * Defined once outside the component, so the list gets the same function on each render.
 */
const idOf = (document: RagDocument) => document.id;

/**
 * The header counts as row 1, so the first document has index 2. With 3 documents the row count is
 * 4 and the rows are numbered 2 to 4. The numbers are spelled out because a virtual list does not
 * keep all its rows in the DOM.
 */
export function DocumentTable({ collectionId }: { collectionId: string }) {
  const documents = useRagStore((store) => store.documents.get(collectionId));
  const loading = useRagStore((store) => store.documentsLoading.has(collectionId));

  // Only the first load shows this line. During a reload the documents already in the store stay
  // on screen.
  if (!documents && loading) return <StateLine state="loading">Loading documents…</StateLine>;
  // Covers both an empty collection and one with no entry in the store that is not loading.
  if (!documents?.length) return <StateLine>Drop files into the dropzone above to start indexing.</StateLine>;
  return (
    <div role="table" aria-label="Documents" aria-rowcount={documents.length + 1}>
      <div role="row" aria-rowindex={1} className={classes('hint', styles.row, styles.header)}>
        {['Name', 'Status', 'Chunks', 'Ingested'].map((heading) => (
          <span key={heading} role="columnheader">
            {heading}
          </span>
        ))}
      </div>
      <VirtualList role="rowgroup" className={styles.documents} items={documents} idOf={idOf} rowHeight={ROW_HEIGHT}>
        {(document, index) => <DocumentRow document={document} rowIndex={index + 2} />}
      </VirtualList>
    </div>
  );
}

/**
 * Reindexing is offered only when the document has a source path to read again. The reason for a
 * failure gets a cell of its own, and only when the status is error and a detail is present.
 */
function DocumentRow({ document, rowIndex }: { document: RagDocument; rowIndex: number }) {
  const { id, displayName, sourcePath, status, statusDetail, chunkCount, ingestedAt } = document;
  const action = useAction();
  // The full path, where known, goes into the tooltip and the button labels, so two files of the
  // same name from different folders can be told apart.
  const source = sourcePath ?? displayName;
  return (
    <div role="row" aria-rowindex={rowIndex} className={styles.row}>
      <span role="cell" className="truncate" title={source}>
        {displayName}
      </span>
      <span role="cell" className="inline" data-gap="6">
        <StatusDot tone={STATUS_TONES[status]} />
        {status}
      </span>
      <span role="cell">{chunkCount}</span>
      <span role="cell" className="caption truncate" title={formatTimestamp(ingestedAt)}>
        {formatTimestamp(ingestedAt)}
      </span>
      <span role="cell" className="inline push" data-gap="0">
        {sourcePath && (
          <IconButton
            size="sm"
            icon={RotateCw}
            label={`Reindex from source, ${source}`}
            title="Reindex from source"
            onClick={() => action.run('reindex', () => reingestDocument(id))}
          />
        )}
        <IconButton
          size="sm"
          icon={X}
          label={`Delete document, ${source}`}
          title="Delete"
          onClick={() => action.run('delete', () => deleteDocument(id), `Delete "${displayName}"?`)}
        />
      </span>
      {status === 'error' && statusDetail && (
        <span role="cell" className={classes('toned truncate', styles.reason)} data-tone="error" title={statusDetail}>
          {statusDetail}
        </span>
      )}
    </div>
  );
}
