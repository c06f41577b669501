/*
 * Offers a menu that exports, imports or clears the memories, and a button that starts a workflow
 * to consolidate those of one type. The entries are held by the memory store, which both work
 * through. Import takes a detour: its row clicks a hidden file input, and the change event of that
 * input carries on.
 */
import { Ellipsis } from 'lucide-react';
import { useRef, useState } from 'react';
import { errorMessage, type MemoryType } from '#bridge';
import { Button, confirmAction, IconButton, MenuRow, MenuSeparator, PopoverMenu, useMenu } from '#ui/kit';
import { requestOrToast, toast, useMemoryStore } from '#ui/state';
import { download } from '#ui/transcript';

export function MemoryActions() {
  const menu = useMenu('bottom-end');
  // The input stands outside the popover, so it stays mounted when the menu closes and the file is
  // chosen later.
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton {...menu.button} icon={Ellipsis} label="Memory actions" />
      <PopoverMenu {...menu.popover} ariaLabel="Memory actions">
        <MenuRow label="Export JSON" onSelect={menu.closeAnd(exportAll)} />
        <MenuRow label="Import JSON" onSelect={menu.closeAnd(() => chooser.current?.click())} />
        <MenuSeparator />
        <MenuRow label="Clear all" tone="error" onSelect={menu.closeAnd(clearAll)} />
      </PopoverMenu>
      <input
        ref={chooser}
        type="file"
        accept="application/json,.json"
        hidden
        onChange={(event) => importChosen(event.target)}
      />
    </>
  );
}

async function exportAll(): Promise<void> {
  const json = await useMemoryStore.getState().exportMemories();
  // On null no file is offered. The first ten characters of the ISO string are the day in UTC,
  // which near midnight can differ from the local one.
  if (json !== null) download(`oskavel-memory-${new Date().toISOString().slice(0, 10)}.json`, 'application/json', json);
}

async function importChosen(chooser: HTMLInputElement): Promise<void> {
  // Must be read before the value is reset, because that empties the list of files.
  const file = chooser.files?.[0];
  // Otherwise choosing the same file again would be no change.
  chooser.value = '';
  // Covers the reading of the file as well as the import. If no file was chosen, nothing happens.
  try {
    if (file) await useMemoryStore.getState().importMemories(await file.text());
  } catch (error) {
    toast.error(`Import failed: ${errorMessage(error)}`);
  }
}

async function clearAll(): Promise<void> {
  if (await confirmAction('Clear all memory entries? This cannot be undone.'))
    await useMemoryStore.getState().clearAll();
}

export function ConsolidateButton({ type }: { type: MemoryType }) {
  // A type with fewer than two entries has nothing to bring together, so the button is disabled at
  // 0 and 1.
  const count = useMemoryStore((memory) => memory.countsByType()[type]);
  const [starting, setStarting] = useState(false);

  async function consolidate(): Promise<void> {
    setStarting(true);
    // Read at the moment of the click, so the workflow gets the entries as they are then.
    const entries = useMemoryStore.getState().entries.filter((entry) => entry.type === type);
    const run = window.api.workflows.run({ name: 'consolidate-memory', args: { type, entries } });
    // A failed request is reported by requestOrToast itself; only the success is announced here.
    if ((await requestOrToast(run, 'Consolidation failed')).success) toast.success(`Consolidating ${type} memory`);
    setStarting(false);
  }

  return (
    <Button title="Consolidate this memory type" busy={starting} disabled={count < 2} onClick={consolidate}>
      Consolidate
    </Button>
  );
}
