/*
 * Draws a folder as a flat, virtual list of rows. The root is listed on mount, and what is known
 * of the folders below it is kept by path in one record, which a click on a folder row fills or
 * flips. From the root listing and that record flatten derives the visible rows, and drawRow reads
 * the same record for the icons. A click on a file row only hands its path to the UI store.
 */
import { ChevronDown, ChevronRight, File, Folder, FolderOpen } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { DirEntry, IpcResult } from '#bridge';
import { Icon, ListRow, StateLine, VirtualList } from '#ui/kit';
import { comparablePath, request, useUiStore } from '#ui/state';
import styles from './files.module.css';

const ROW_HEIGHT = 24;
const INDENT_PX = 14;

interface FolderState {
  /** Absent while the folder is being listed. */
  children?: DirEntry[];
  expanded: boolean;
}

/**
 * Keyed by path. A missing or undefined entry means that the folder was not listed yet or that its
 * listing failed, so the next click asks for it.
 */
type Folders = Record<string, FolderState | undefined>;

interface Row {
  entry: DirEntry;
  depth: number;
}

const pathOf = (row: Row) => row.entry.path;
const listDir = (path: string, taskId: string | null) => request(window.api.files.listDir(path, taskId ?? undefined));

interface FileTreeProps {
  root: string;
  taskId: string | null;
  openPath: string | null;
}

/** Each folder is listed once, when it is first expanded. */
export function FileTree({ root, taskId, openPath }: FileTreeProps) {
  const [top, setTop] = useState<IpcResult<DirEntry[]>>();
  const [folders, setFolders] = useState<Folders>({});
  const rows = useMemo(() => (top?.success ? flatten(top.data, folders) : []), [top, folders]);

  useEffect(() => {
    listDir(root, taskId).then(setTop);
  }, [root, taskId]);

  async function toggle(path: string): Promise<void> {
    // Builds on the latest record, not on the one this click saw: listings of two folders can
    // overlap, and the later answer would otherwise wipe out the earlier.
    const set = (state?: FolderState) => setFolders((others) => ({ ...others, [path]: state }));
    const known = folders[path];
    if (known) return set({ ...known, expanded: !known.expanded });
    // Recorded before the wait, so that a second click finds an entry and starts no second
    // listing. While it has no children, the row shows the '…' mark.
    set({ expanded: false });
    const answer = await listDir(path, taskId);
    set(answer.success ? { children: answer.data, expanded: true } : undefined);
  }

  function drawRow({ entry, depth }: Row, index: number) {
    const isFolder = entry.type === 'dir';
    const folder = folders[entry.path];
    const expanded = Boolean(folder?.children && folder.expanded);
    return (
      <ListRow
        size="sm"
        row={{ role: 'listitem', 'aria-level': depth + 1, 'aria-posinset': index + 1, 'aria-setsize': rows.length }}
        style={{ paddingLeft: `calc(var(--space-4) + ${depth * INDENT_PX}px)` }}
        label={entry.name}
        title={entry.path}
        aria-expanded={isFolder ? expanded : undefined}
        selected={openPath !== null && comparablePath(entry.path) === comparablePath(openPath)}
        leading={
          <span className={styles.marks}>
            {isFolder && <Icon icon={expanded ? ChevronDown : ChevronRight} size="sm" />}
            <Icon icon={isFolder ? (expanded ? FolderOpen : Folder) : File} size="sm" />
          </span>
        }
        trailing={folder && !folder.children && '…'}
        onClick={() => (isFolder ? toggle(entry.path) : useUiStore.getState().requestOpenFile(entry.path))}
      />
    );
  }

  if (!top) return <StateLine state="loading">Loading…</StateLine>;
  if (!top.success) return <RootError text={top.error || 'listDir failed'} />;
  if (rows.length === 0) return <StateLine>No files in this directory.</StateLine>;
  return (
    <VirtualList
      role="list"
      aria-label="Workspace files"
      className={styles.tree}
      items={rows}
      idOf={pathOf}
      rowHeight={ROW_HEIGHT}
      arrowKeys
    >
      {drawRow}
    </VirtualList>
  );
}

export function RootError({ text }: { text: string }) {
  return (
    <StateLine state="error" onRetry={useUiStore.getState().refreshWorkspaceContext}>
      {text}
    </StateLine>
  );
}

/**
 * Goes depth first, with all calls pushing into one array, so that a folder's contents follow it
 * directly. With src open and holding a.ts, and b.ts beside src, the rows are src at depth 0, a.ts
 * at 1 and b.ts at 0. Folders left open inside a collapsed one keep their entries and reappear
 * open with it.
 */
function flatten(entries: DirEntry[], folders: Folders, depth = 0, rows: Row[] = []): Row[] {
  for (const entry of entries) {
    rows.push({ entry, depth });
    const folder = entry.type === 'dir' ? folders[entry.path] : undefined;
    if (folder?.children && folder.expanded) flatten(folder.children, folders, depth + 1, rows);
  }
  return rows;
}
