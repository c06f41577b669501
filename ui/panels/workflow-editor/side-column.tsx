/*
 * Draws the two blocks beside the script: a button for an agent call with hints from the tool
 * list, and the result of a dry run. Neither touches the script; inserting is left to the caller,
 * and the result is handed in.
 */
import { useEffect } from 'react';
import { Button } from '#ui/kit';
import { useToolsStore } from '#ui/state';
import type { DryRun } from './scripts';

/**
 * Matches parts of words too, in the name or the description, so `multitasking` counts through
 * `task`.
 */
const WORKFLOW_WORDS = /agent|task|workflow|preview|monitor/i;
const MOST_HINTS = 6;

export function Registry({ onInsertAgent }: { onInsertAgent(): void }) {
  const stubs = useToolsStore((tools) => tools.stubs);
  const hints = stubs.filter(({ name, description }) => WORKFLOW_WORDS.test(`${name} ${description}`));
  // `void` drops the promise, since an effect may return only a cleanup function. Until the stubs
  // have loaded, the hints are simply empty.
  useEffect(() => void useToolsStore.getState().loadStubs(), []);

  return (
    <section className="stack" data-gap="4">
      <h3 className="label">Registry</h3>
      <Button variant="secondary" onClick={onInsertAgent}>
        <code>agent(...)</code>
      </Button>
      {hints.slice(0, MOST_HINTS).map(({ id, name, description }) => (
        <p key={id} className="hint truncate" title={description}>
          {name}
        </p>
      ))}
    </section>
  );
}

export function DryRunPanel({ result }: { result?: DryRun }) {
  // Undefined before the first run and 0 when a run found nothing. `!count` covers both below, and
  // `result` then decides between the two texts.
  const count = result?.calls.length;
  return (
    <section className="stack" data-gap="4">
      <div className="inline">
        <h3 className="label">Dry Run</h3>
        <span className="caption push">{result ? `${count} ${count === 1 ? 'call' : 'calls'}` : 'ready'}</span>
      </div>
      {!count && <p className="hint">{result ? 'No agent or workflow calls found.' : 'No dry-run yet.'}</p>}
      {result?.calls.map(({ kind, index, preview }) => (
        <div key={index}>
          <code>{kind}</code>
          <p className="caption truncate" title={preview}>
            {preview}
          </p>
        </div>
      ))}
      {result?.warnings.map((warning) => (
        <p key={warning} className="hint toned" data-tone="warning">
          {warning}
        </p>
      ))}
    </section>
  );
}
