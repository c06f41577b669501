/*
 * Switches between two views by one piece of state: with a `subject` it shows the editor, without
 * one the tabs, the list and the links still to write. A row, a copy, the add button, a broken
 * link or a seeded line sets the subject, and closing the editor clears it. Entries and counts
 * come from the memory store, which is loaded on mount and then follows change events until
 * unmount.
 */
import { Copy, Plus, Trash2 } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { byTypeAndTitle, MEMORY_TYPES, type MemoryFile, type MemoryType, memoryTitle } from '#bridge';
import { Badge, confirmAction, IconButton, ListRow, Segmented, StateLine, VirtualList } from '#ui/kit';
import { useFormDraft, useMemoryStore, useUiStore } from '#ui/state';
import styles from './memory.module.css';
import { ConsolidateButton, MemoryActions } from './memory-actions';
import { type EditorSubject, MemoryEditor, newMemoryKey } from './memory-editor';
import { MemoryLinkGraph } from './memory-link-graph';
import { MEMORY_TYPE_LABELS, MemoryTypeBadge } from './memory-type-badge';

type Tab = MemoryType | 'all';

const TABS: Tab[] = ['all', ...MEMORY_TYPES];
const TAB_LABEL = { all: 'All', ...MEMORY_TYPE_LABELS };
const ROW_HEIGHT = 44;

export function MemoryPanel() {
  const counts = useMemoryStore((memory) => memory.countsByType());
  const [tab, setTab] = useState<Tab>('all');
  const [subject, setSubject] = useState<EditorSubject>();
  const addButton = useRef<HTMLButtonElement>(null);
  // Called before the early return for the editor, as hooks must run in the same order on each
  // render. A seed that comes while the editor is open is therefore taken too.
  useSeed(() => setSubject({ initialDraft: {} }));

  useEffect(() => {
    const { loadMemories, receiveChanged } = useMemoryStore.getState();
    // Nobody follows the changes while the panel is closed, and a stale list could not warn before a memory is replaced.
    void loadMemories();
    // What `onChanged` returns serves as the effect's cleanup and ends the subscription.
    return window.api.memory.onChanged(receiveChanged);
  }, []);

  function closeEditor(): void {
    // The add button is not mounted while the editor is shown, so the list must be rendered at
    // once or the ref would still be null on the next line. The subject is cleared only if it is
    // the one this closure was made for; one that was set in the meantime stays open.
    flushSync(() => setSubject((shown) => (shown === subject ? undefined : shown)));
    addButton.current?.focus();
  }

  if (subject) {
    // Opening another memory changes the key and so mounts a fresh editor. New memories share the
    // key `''`, so a further new draft reaches the editor that is already mounted.
    return <MemoryEditor key={subject.initial?.name ?? ''} {...subject} onClose={closeEditor} />;
  }
  const tabs = TABS.map((value) => ({ value, label: `${TAB_LABEL[value]} ${counts[value]}` }));
  return (
    <div className={styles.panel}>
      <div className="inline" data-gap="4">
        <h2 className="label">Memory</h2>
        {counts.all > 0 && <Badge variant="count">{counts.all}</Badge>}
        <span className="grow" />
        {tab !== 'all' && <ConsolidateButton type={tab} />}
        <IconButton
          ref={addButton}
          icon={Plus}
          label="Add memory entry"
          onClick={() => setSubject({ initialDraft: { type: tab === 'all' ? 'feedback' : tab } })}
        />
        <MemoryActions />
      </div>
      <Segmented<Tab> label="Memory type" className={styles.tabs} options={tabs} value={tab} onChange={setTab} />
      <MemoryList key={tab} tab={tab} onOpen={(initial) => setSubject({ initial })} />
      <MemoryLinkGraph onPick={(name) => setSubject({ initialDraft: { name, type: 'reference' } })} />
    </div>
  );
}

/** The seed that has opened the editor already. It outlives the panel, which shows the list when it opens again. */
let takenSeedToken = 0;

/** The seeded line has left the composer, so it goes into the draft, where closing the dialog cannot lose it. */
function useSeed(openEditor: () => void): void {
  const token = useUiStore((ui) => ui.memorySeedToken);
  const { patch } = useFormDraft(newMemoryKey(), { description: '' });
  const take = useEffectEvent(() => {
    const line = useUiStore.getState().consumeMemorySeedDescription();
    // A line equal to the draft's description is not added twice. Otherwise it is appended: `Likes
    // tea` and then `Hates fog` give `Likes tea Hates fog`, and the trim removes the leading space
    // when the description was empty.
    patch(({ description }) => ({ description: description === line ? line : `${description} ${line}`.trim() }));
    openEditor();
  });
  useEffect(() => {
    if (token === takenSeedToken) return;
    // Noted before the seed is taken, so that running the effect again with the same token, as on
    // a remount, neither consumes a seed nor opens the editor.
    takenSeedToken = token;
    take();
  }, [token]);
}

const nameOf = ({ name }: MemoryFile) => name;

function MemoryList({ tab, onOpen }: { tab: Tab; onOpen(entry: MemoryFile): void }) {
  const entries = useMemoryStore((memory) => memory.entries);
  // `filter` returns a new array, so sorting in place leaves the store's entries in their order.
  const listed = useMemo(
    () => entries.filter(({ type }) => tab === 'all' || type === tab).sort(byTypeAndTitle),
    [entries, tab],
  );
  if (listed.length === 0) {
    return <StateLine fill>{tab === 'all' ? 'Tell me something to remember.' : `No ${tab} memories yet.`}</StateLine>;
  }
  return (
    <VirtualList
      items={listed}
      idOf={nameOf}
      rowHeight={ROW_HEIGHT}
      arrowKeys
      className={styles.list}
      role="list"
      aria-label="Memories"
    >
      {(entry) => <MemoryRow entry={entry} onOpen={onOpen} />}
    </VirtualList>
  );
}

function MemoryRow({ entry, onOpen }: { entry: MemoryFile; onOpen(entry: MemoryFile): void }) {
  const { duplicateEntry, deleteEntry } = useMemoryStore.getState();

  async function duplicate(): Promise<void> {
    const copy = await duplicateEntry(entry.name);
    // Without a copy to open, the list stays in view.
    if (copy) onOpen(copy);
  }

  async function remove(): Promise<void> {
    if (await confirmAction(`Delete "${entry.name}"?`)) await deleteEntry(entry.name);
  }

  return (
    <ListRow
      row={{ role: 'listitem' }}
      label={memoryTitle(entry)}
      title={entry.description || entry.body}
      leading={<MemoryTypeBadge type={entry.type} className={styles.rowType} />}
      detail={<span className={styles.rowName}>{entry.name}</span>}
      onClick={() => onOpen(entry)}
      actions={
        <>
          <IconButton size="sm" icon={Copy} label="Duplicate" onClick={duplicate} />
          <IconButton size="sm" icon={Trash2} label="Delete" onClick={remove} />
        </>
      }
    />
  );
}
