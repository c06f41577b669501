/*
 * Shows the visualizations of a message as cards with their state, preview and actions. A card
 * reads its artifact once the visualization is ready, and the content of the answer feeds the
 * preview, the sandbox and the export. Editing happens in the separate editor host. An accepted
 * edit comes back by way of the chat store, where it raises a count that makes the card read
 * again.
 */
import { Diamond } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ArtifactReading, IpcResult, VisualizationState, VisualizationType } from '#bridge';
import { Button, Card, classes, ErrorBoundary, StateLine } from '#ui/kit';
import { request, useChatStore } from '#ui/state';
import { download, openSandbox } from './actions';
import { CardHeader } from './card-header';
import styles from './cards.module.css';
import { openArtifactEditor } from './editor/host';
import { SafeInlinePreview } from './previews/safe-inline-preview';

/**
 * A type without an entry, such as `mermaid`, is exported as plain text.
 */
const EXPORT_MIME_TYPES: Partial<Record<VisualizationType, string>> = {
  svg: 'image/svg+xml',
  html: 'text/html',
  chart: 'application/json',
  table: 'application/json',
};

/**
 * Each card has a boundary of its own, so one that throws leaves its neighbours standing.
 */
export function VisualizationCardRow({ visualizations }: { visualizations?: VisualizationState[] }) {
  if (!visualizations?.length) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
    <div className="stack" role="group" aria-label="Visualizations">
      {visualizations.map((visualization) => (
        <ErrorBoundary key={visualization.callId} what="This visualization">
          <VisualizationCard visualization={visualization} />
        </ErrorBoundary>
      ))}
    </div>
  );
}

function VisualizationCard({ visualization }: { visualization: VisualizationState }) {
  const { artifactId, callId, type, title, fallbackText } = visualization;
  const [expanded, setExpanded] = useState(true);
  // Passing null holds the read back until the visualization is ready.
  const answer = useLatestRevision(visualization.status === 'ready' ? artifactId : null);

  const reading = answer?.success ? answer.data : undefined;
  // Empty until the artifact is read, which is why the buttons that use it wait for `reading`.
  const content = reading?.revision.content ?? '';
  const loadError = answer && !answer.success && (answer.error || 'Could not load visualization');
  // The visualization's own message goes before that of a failed read, and the general text serves
  // when neither exists.
  const error = visualization.error || loadError || (visualization.status === 'error' && 'Visualization failed');
  // An error wins over a reading. If both are present, the header says ERROR and the preview is
  // still drawn below the message.
  const status = error ? 'error' : reading ? 'ready' : 'loading';

  function exportArtifact() {
    // Without a stored filename, each run of other characters in the title becomes one hyphen:
    // `Sales 2024: Q1` gives `Sales-2024-Q1.txt`. An empty title gives `visualization.txt`.
    const name = reading?.artifact.exportFilename || `${title.replace(/[^\w.-]+/g, '-') || 'visualization'}.txt`;
    download(name, EXPORT_MIME_TYPES[type] ?? 'text/plain', content);
  }

  return (
    <Card density="compact" data-visualization-id={artifactId ?? callId} aria-busy={status === 'loading'}>
      <CardHeader icon={Diamond} tint="var(--accent)" name={title} facts={[type.toUpperCase(), status.toUpperCase()]}>
        <Button size="sm" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
          {expanded ? 'Collapse' : 'Expand'}
        </Button>
        <Button size="sm" disabled={!reading} onClick={() => openSandbox(title, type, content)}>
          Open
        </Button>
        <Button size="sm" disabled={!reading} onClick={() => artifactId && openArtifactEditor(artifactId, title)}>
          Edit
        </Button>
        <Button size="sm" disabled={!reading} onClick={exportArtifact}>
          Export
        </Button>
      </CardHeader>
      {expanded && (
        <div className={classes('stack', styles.body)}>
          {status === 'loading' && <StateLine state="loading">Rendering visualization…</StateLine>}
          {error && <StateLine state="error">{error}</StateLine>}
          {reading && (
            <ErrorBoundary what="This visualization" resetKey={content}>
              <SafeInlinePreview type={type} content={content} title={title} />
            </ErrorBoundary>
          )}
          <p className="hint break">Text alternative: {fallbackText}</p>
        </div>
      )}
    </Card>
  );
}

/** Reads the artifact, and reads it again whenever an edit of it has been accepted. */
function useLatestRevision(artifactId: string | null): IpcResult<ArtifactReading> | undefined {
  // The answer is kept with the id it was read for, so that it is not taken for the content of
  // another artifact.
  const [read, setRead] = useState<{ artifactId: string; answer: IpcResult<ArtifactReading> }>();
  // The selector returns a number, so other changes in the store do not render the card again.
  // When the count goes from 1 to 2, the effect below runs once more.
  const acceptedEdits = useChatStore(
    ({ artifactEditProposals }) =>
      artifactEditProposals.filter((edit) => edit.artifactId === artifactId && edit.status === 'accepted').length,
  );

  useEffect(() => {
    if (!artifactId) return;
    // Cleared when the id or the count changes, or the card goes away, so that an older answer
    // cannot overwrite a newer one.
    let wanted = true;
    void request(window.api.artifact.read(artifactId)).then((answer) => wanted && setRead({ artifactId, answer }));
    return () => {
      wanted = false;
    };
  }, [artifactId, acceptedEdits]);

  // During a repeated read of the same artifact the earlier answer stays, and the card does not
  // fall back to loading. After a change of id it is undefined until the new answer arrives.
  return read?.artifactId === artifactId ? read.answer : undefined;
}
