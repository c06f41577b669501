/*
 * Lists the tasks queued for one loop and lets the user add one or remove those still pending. The
 * list is not edited in place: a change goes to an action of the loops store, and once that is
 * done the whole backlog is read again.
 */
import { X } from 'lucide-react';
import { type Dispatch, type FormEvent, type SetStateAction, useCallback, useEffect, useState } from 'react';
import type { LoopBacklogItem } from '#bridge';
import { Button, IconButton, TextField } from '#ui/kit';
import { useLoopsStore } from '#ui/state';
import styles from './loops.module.css';

interface BacklogProps {
  loopId: string;
  /** The panel holds the typed task, so that it outlives closing the backlog. */
  draft: string;
  setDraft: Dispatch<SetStateAction<string>>;
}

export function Backlog({ loopId, draft, setDraft }: BacklogProps) {
  const { listBacklog, enqueue, removeBacklog } = useLoopsStore.getState();
  // Undefined until the first answer, so that a backlog not yet read is not called empty.
  const [items, setItems] = useState<LoopBacklogItem[]>();
  const [adding, setAdding] = useState(false);
  const reload = useCallback(async () => setItems(await listBacklog(loopId)), [listBacklog, loopId]);
  // The void drops the promise, since React takes what an effect returns for its cleanup function.
  useEffect(() => void reload(), [reload]);

  async function add(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Only the queued task is trimmed. The draft as typed is what gets cut from the field
    // afterwards: if 'fix a' was sent and the field now reads 'fix a, b', then ', b' stays. When
    // enqueue answers with a falsy value, the field is left alone.
    const task = draft.trim();
    // Blank text is not queued, nor is a second submit while the first is under way, which would
    // add the same task twice.
    if (!task || adding) return;
    setAdding(true);
    // What has been typed on meanwhile stays.
    if (await enqueue(loopId, [task])) setDraft((now) => (now.startsWith(draft) ? now.slice(draft.length) : now));
    setAdding(false);
    await reload();
  }

  return (
    <div className={`stack ${styles.backlog}`}>
      {items?.length === 0 && <p className="hint">Backlog empty.</p>}
      <ul className={styles.items}>
        {items?.map(({ id, status, task }) => (
          <li key={id} className="inline">
            <span className={`caption ${styles.itemStatus}`}>{status}</span>
            <span className="grow truncate" title={task}>
              {task}
            </span>
            {status === 'pending' && (
              <IconButton icon={X} size="sm" label="Remove task" onClick={() => removeBacklog(id).then(reload)} />
            )}
          </li>
        ))}
      </ul>
      <form className="inline" data-gap="6" onSubmit={add}>
        <TextField
          className="grow"
          aria-label="Add a task"
          placeholder="Add a task…"
          value={draft}
          onChange={setDraft}
        />
        <Button type="submit" variant="secondary" busy={adding}>
          Add
        </Button>
      </form>
    </div>
  );
}
