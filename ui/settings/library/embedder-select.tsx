/*
 * Lets the user pick the embedding model from the store's catalog. The select is bound to the
 * store's active id rather than to the choice, so it changes only when the store does, and a
 * spinner fills the wait.
 */
import { useEffect } from 'react';
import type { EmbedderCatalogEntry } from '#bridge';
import { Select, Spinner } from '#ui/kit';
import { useRagStore } from '#ui/state';
import { useAction } from '../controls';

const { loadEmbedders, setActiveEmbedder } = useRagStore.getState();

interface EmbedderSelectProps {
  label: string;
  describe(entry: EmbedderCatalogEntry): string;
  onChoose?(id: string): void;
}

/** Shows the back end's model. A new one shows only once it has loaded, which may take a download. */
export function EmbedderSelect({ label, describe, onChoose }: EmbedderSelectProps) {
  const embedders = useRagStore((store) => store.embedders);
  const activeId = useRagStore((store) => store.activeEmbedderId);
  const action = useAction();
  // The void keeps the promise from being returned, since React would take a returned value for a
  // cleanup function.
  useEffect(() => void loadEmbedders(), []);

  function choose(id: string) {
    void action.run(id, () => setActiveEmbedder(id));
    // Called at once, without waiting for the switch, so a caller cannot take it as a sign that
    // the model has loaded.
    onChoose?.(id);
  }

  return (
    <div className="inline">
      <Select
        className="grow"
        aria-label={label}
        value={activeId ?? ''}
        options={embedders.map((entry) => ({ value: entry.id, label: describe(entry) }))}
        onChange={choose}
      >
        {embedders.length === 0 && <option value="">Loading…</option>}
      </Select>
      {action.anyBusy && <Spinner label="Switching the model" />}
    </div>
  );
}
