/*
 * Loads one artifact, has the desktop layer render it over an empty region, and offers its source
 * for copying or for a separate window. The effect reads the artifact, reports the region's
 * bounds, renders, and reports again. The source lands in state only after a successful render,
 * which is what enables the two buttons. Closing the tab or switching to another artifact hides
 * the view.
 */
import { useEffect, useState } from 'react';
import { type Bounds, errorMessage } from '#bridge';
import { Button, StateLine, Toolbar } from '#ui/kit';
import { request, toast } from '#ui/state';
import { useRegion } from '../tool-panel/use-region';
import styles from './artifact.module.css';

interface Source {
  type: string;
  content: string;
}

/**
 * Defined outside the component, so that useRegion gets the same function on every render.
 */
const placeView = (bounds: Bounds) => void request(window.api.artifact.resize(bounds));

/** The desktop layer draws the artifact, over the region that this panel keeps empty. */
export function ArtifactPanel({ artifactId }: { artifactId: string }) {
  const { region, report } = useRegion(placeView);
  const [{ source, error }, setState] = useState<{ source?: Source; error?: string }>({});

  useEffect(() => {
    // Belongs to one run of the effect. It is checked after each wait, so a late answer for an
    // artifact that has been left can't set state or move the view.
    let closed = false;

    async function show(): Promise<void> {
      const read = await request(window.api.artifact.read(artifactId));
      if (closed) return;
      if (!read.success) return setState({ error: read.error });
      const source = { type: read.data.artifact.artifactType, content: read.data.revision.content };
      // Before, so that nothing flashes at the view's old place. After, because the first render makes the view.
      report();
      const rendered = await request(window.api.artifact.render(source.type, source.content));
      if (closed) return;
      // Either outcome replaces the whole state, so an old error and a source never stand
      // together.
      setState(rendered.success ? { source } : { error: rendered.error });
      report();
    }

    void show();
    return () => {
      // The flag goes up at once: a read still under way then returns at its check instead of
      // rendering.
      closed = true;
      void request(window.api.artifact.hide());
    };
  }, [artifactId, report]);

  return (
    <>
      <Toolbar ruled>
        <span className={`${styles.type} truncate`}>{source?.type ?? 'Artifact'}</span>
        <Button disabled={!source} onClick={() => source && copySource(source)}>
          Copy source
        </Button>
        <Button disabled={!source} onClick={() => source && openInWindow(source)}>
          Open in window
        </Button>
      </Toolbar>
      <section ref={region} aria-label="Artifact preview" className={styles.region}>
        {error !== undefined && (
          <StateLine state="error">
            {error} <br />
            Close this tab and reopen the artifact to retry.
          </StateLine>
        )}
        {!source && error === undefined && <StateLine state="loading">Loading artifact…</StateLine>}
      </section>
    </>
  );
}

function copySource({ content }: Source): void {
  navigator.clipboard.writeText(content).then(
    () => toast.success('Source copied.'),
    (error) => toast.error(errorMessage(error)),
  );
}

async function openInWindow({ type, content }: Source): Promise<void> {
  const answer = await request(window.api.artifact.openInWindow(type, content));
  if (!answer.success) toast.error(answer.error);
}
