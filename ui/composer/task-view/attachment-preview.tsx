/*
 * Shows the pending attachments of the draft as tiles, with a picture or badge, a line on their
 * state and a button to remove them. The chat store supplies the files and the processing flag.
 * For files to be indexed, the phase decides the colour, the text and whether a progress bar
 * appears, and an error comes before all of these.
 */
import { X } from 'lucide-react';
import { memo } from 'react';
import type { ComposerAttachment } from '#bridge';
import { Badge, Card, formatSize, IconButton, Progress, StateLine } from '#ui/kit';
import { useChatStore } from '#ui/state';
import styles from './attachment-preview.module.css';

/**
 * The type demands an entry for each kind, so a new kind of attachment won't compile without one.
 */
const KINDS: Record<ComposerAttachment['kind'], { label: string; badge: string }> = {
  image: { label: 'Image', badge: 'IMG' },
  pdf: { label: 'PDF document', badge: 'PDF' },
  binary: { label: 'Binary file', badge: 'BIN' },
  text: { label: 'Text file', badge: 'TXT' },
  'rag-pending': { label: 'Large file', badge: 'RAG' },
};

/**
 * Only the phases in progress are here; `describe` deals with `ready` and `error` before it looks
 * up a label.
 */
const INDEXING_LABELS = {
  queued: 'Queued for indexing…',
  loading: 'Loading…',
  chunking: 'Chunking…',
  embedding: 'Embedding…',
};

/** The files that will go with the next message. */
export function AttachmentPreview() {
  const files = useChatStore((state) => state.pendingAttachments);
  const isProcessing = useChatStore((state) => state.attachmentsProcessing);
  // The section also appears without files while the first one is being processed.
  if (files.length === 0 && !isProcessing) return null;
  return (
    <section aria-label="Attachments" className={styles.attachments}>
      {isProcessing && <StateLine state="loading">Processing attachments…</StateLine>}
      <ul className={styles.tiles}>
        {files.map((file, index) => (
          <Tile key={file.clientId} file={file} index={index} />
        ))}
      </ul>
    </section>
  );
}

/**
 * A tile renders again only when its file or index changes. The index has to be a prop because
 * removal goes by position, which shifts when an earlier file is removed.
 */
const Tile = memo(({ file, index }: { file: ComposerAttachment; index: number }) => {
  const phase = ragPhaseOf(file);
  const hasFailed = Boolean(file.error) || phase === 'error';
  const soundTone = phase === 'ready' ? 'accent' : undefined;
  // A failure wins over `ready`. No tone is left for a phase still in progress, and the progress
  // bar relies on that.
  const tone = hasFailed ? 'error' : soundTone;
  const description = describe(file);
  return (
    <Card as="li" tone={tone} density="compact" className="inline">
      {file.kind === 'image' && file.content && !file.error ? (
        <img className={styles.picture} src={file.content} alt={file.name} />
      ) : (
        <Badge square="lg" tone={tone}>
          {KINDS[file.kind].badge}
        </Badge>
      )}
      <div className="stack grow" data-gap="2">
        <span className="truncate" title={file.name}>
          {file.name}
        </span>
        <span className={hasFailed ? 'caption toned break' : 'caption truncate'}>{description}</span>
        {phase && !tone && <Progress label="ingest progress" percent={percentOf(file)} />}
      </div>
      <IconButton
        icon={X}
        size="sm"
        label="Remove attachment"
        onClick={() => useChatStore.getState().removeAttachment(index)}
      />
    </Card>
  );
});

function describe(file: ComposerAttachment): string {
  const { error, kind, ragChunkCount: chunks = 0 } = file;
  const size = formatSize(file.size);
  const phase = ragPhaseOf(file);
  // The order matters: an error replaces all other text, and files without a phase show just their
  // kind and size.
  if (error) return error;
  if (!phase) return `${KINDS[kind].label} · ${size}`;
  if (phase === 'ready') return `Indexed · ${chunks} ${chunks === 1 ? 'chunk' : 'chunks'} · ${size}`;
  if (phase === 'error') return `Indexing failed · ${size}`;
  return `${INDEXING_LABELS[phase]} ${percentOf(file)}% · ${size}`;
}

/** Only a file that is too large for the prompt is indexed. */
function ragPhaseOf({ kind, ragPhase = 'queued' }: ComposerAttachment) {
  // A file that has not reported a phase yet counts as queued, so with no progress it reads
  // `Queued for indexing… 0%` and its size.
  return kind === 'rag-pending' ? ragPhase : undefined;
}

function percentOf({ ragProgress = 0 }: ComposerAttachment): number {
  // Progress is a fraction from the store: 0.426 becomes 43.
  return Math.round(ragProgress * 100);
}
