/*
 * Takes in files by drop or by file picker and shows the jobs still in work. Both ways end in
 * ingest, which turns the files into path and name pairs and submits them for the given
 * collection. Progress comes back through the store, so the cards do not depend on the dropzone
 * that started the job.
 */
import { X } from 'lucide-react';
import { type ChangeEvent, type DragEvent, useRef, useState } from 'react';
import type { IngestProgress } from '#bridge';
import { Button, Card, classes, IconButton, Progress } from '#ui/kit';
import { useRagStore } from '#ui/state';
import styles from './library.module.css';

/** The phases of a file that is still in work. */
const PHASE_LABEL: Partial<Record<IngestProgress['phase'], string>> = {
  loading: 'Loading…',
  chunking: 'Chunking…',
  embedding: 'Embedding…',
};

const { submitIngest, cancelIngest } = useRagStore.getState();

export function IngestDropzone({ collectionId }: { collectionId: string }) {
  const [dragging, setDragging] = useState(false);
  const picker = useRef<HTMLInputElement>(null);

  function ingest(files: FileList | null) {
    // The spread copies the live file list, and a null list counts as empty. Files that yield an
    // empty path are dropped.
    const paths = [...(files ?? [])].map(window.api.files.getPathForFile).filter(Boolean);
    // The greedy pattern cuts through the last slash or backslash: both "/docs/a.md" and
    // "C:\docs\a.md" become "a.md".
    const entries = paths.map((path) => ({ path, name: path.replace(/^.*[/\\]/, '') }));
    if (entries.length > 0) void submitIngest(collectionId, entries);
  }

  // The window must not hear of a drag over the zone, or it would attach the same files to the draft.
  function onDrag(event: DragEvent) {
    // Without this on dragover the browser refuses the drop, and without it on drop it would
    // handle the file itself.
    event.preventDefault();
    event.stopPropagation();
    // Moving onto a child of the zone also raises dragleave, but the next dragover sets the flag
    // again.
    setDragging(event.type === 'dragenter' || event.type === 'dragover');
    if (event.type === 'drop') ingest(event.dataTransfer.files);
  }

  function onPick({ currentTarget: input }: ChangeEvent<HTMLInputElement>) {
    ingest(input.files);
    // Cleared so that picking the same file again still raises a change event. It must come after
    // ingest, which reads the list synchronously.
    input.value = '';
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has "Browse".
    <div
      className={classes('inline', styles.dropzone)}
      data-dragging={dragging || undefined}
      onDragEnter={onDrag}
      onDragOver={onDrag}
      onDragLeave={onDrag}
      onDrop={onDrag}
    >
      <div className="grow">
        <p className="label">Drop files here</p>
        <p className="caption">.md .txt .pdf .docx + source code</p>
      </div>
      <Button variant="secondary" onClick={() => picker.current?.click()}>
        Browse
      </Button>
      <input ref={picker} type="file" multiple hidden onChange={onPick} />
    </div>
  );
}

/** One card for each job, of whatever collection. */
export function RunningIngests() {
  const jobs = useRagStore((store) => store.ingestProgress);
  // A job in a phase without a label, such as ready, gets no card.
  return [...jobs.values()]
    .filter(({ phase }) => phase in PHASE_LABEL)
    .map((job) => <IngestProgressCard key={job.jobId} job={job} />);
}

/**
 * Progress arrives as a fraction and is drawn as a percentage: 0.5 becomes 50.
 */
function IngestProgressCard({ job: { jobId, displayName, phase, progress } }: { job: IngestProgress }) {
  return (
    <Card density="compact" className="stack" data-gap="4">
      <div className="inline">
        <span className="grow truncate" title={displayName}>
          {displayName}
        </span>
        <span className="caption">{PHASE_LABEL[phase]}</span>
        <IconButton
          size="sm"
          icon={X}
          label={`Cancel ingest, ${displayName}`}
          title="Cancel"
          onClick={() => cancelIngest(jobId)}
        />
      </div>
      <Progress label={displayName} percent={progress * 100} tone="warning" />
    </Card>
  );
}
