/*
 * Shows the models as a list with one selected row, which the parent owns. A click or a key
 * reports the new id through `onSelect`, and the selection comes back as a prop. Badges mark the
 * default model and, once there is a report, the state of each model.
 */
import type { KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import type { CatalogVerificationReport, ModelListEntry } from '#bridge';
import { Badge, Card, claimKey, ListRow, takesKey } from '#ui/kit';
import { useModelStore } from '#ui/state';
import { idOfModel, LongList } from './long-list';
import styles from './models.module.css';
import { StatusChip } from './verification';

interface ModelListProps {
  models: ModelListEntry[];
  selected: ModelListEntry;
  verification: CatalogVerificationReport | undefined;
  onSelect(id: string): void;
}

/** The list is one stop for Tab; the arrow keys move through it. */
export function ModelList({ models, selected, verification, onSelect }: ModelListProps) {
  const defaultId = useModelStore((state) => state.activeModel);
  // Compares by identity, so `selected` must be an object out of `models`. Otherwise this is -1
  // and the down arrow starts at the first row.
  const index = models.indexOf(selected);

  function move(event: KeyboardEvent<HTMLElement>) {
    const neighbours = { ArrowDown: models[index + 1], ArrowUp: models[index - 1] };
    // Other keys find nothing here, and neither does an arrow at either end, so the selection does
    // not wrap round. Those events are left unclaimed.
    const next = { ...neighbours, Home: models[0], End: models.at(-1) }[event.key];
    if (!next || !takesKey(event)) return;
    claimKey(event);
    // The new selection must be rendered before the next line looks for the current row. With an
    // ordinary update the focus would go to the row that is being left.
    flushSync(() => onSelect(next.id));
    event.currentTarget.querySelector<HTMLElement>('[aria-current]')?.focus();
  }

  return (
    <Card className={styles.listBox}>
      <LongList
        aria-label="Models"
        items={models}
        idOf={idOfModel}
        rowHeight={28}
        currentIndex={index}
        onKeyDown={move}
      >
        {({ id, name, custom }) => {
          const checked = verification?.models.find(({ modelId }) => modelId === id);
          // The report speaks of the built-in model, which a custom one of the same id has replaced.
          const entry = custom ? undefined : checked;
          return (
            <ListRow
              label={name}
              title={entry?.reason ?? id}
              selected={id === selected.id}
              tabIndex={id === selected.id ? 0 : -1}
              onClick={() => onSelect(id)}
              trailing={
                <>
                  {custom && id !== name && <span className="caption truncate">{id}</span>}
                  {id === defaultId && <Badge tone="accent">default</Badge>}
                  {verification && <StatusChip status={entry?.status} />}
                </>
              }
            />
          );
        }}
      </LongList>
    </Card>
  );
}
