/*
 * Draws the memory dialog: a header with a close button and the two data paths, above the panel
 * that holds the list and the editor. The paths are asked for on each mount, and the last good
 * answer is kept at module level, so a later opening can draw them in its first render.
 */
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button, IconButton, Modal } from '#ui/kit';
import { request, toast, useUiStore } from '#ui/state';
import styles from './memory.module.css';
import { MemoryPanel } from './memory-panel';

export function MemoryModal() {
  const close = useUiStore((ui) => ui.closeMemory);
  return (
    <Modal aria-label="Memory" width="min(720px, 92vw)" className={styles.modal} onClose={close}>
      <header className={styles.header}>
        <div className="inline">
          <h1 className="grow">Memory</h1>
          <IconButton icon={X} label="Close" title="Close (Esc)" onClick={close} />
        </div>
        <p className="hint">Facts the assistant remembers across conversations.</p>
        <DataPaths />
      </header>
      <MemoryPanel />
    </Modal>
  );
}

/** Shown at once the next time, so that the panel beneath does not move. */
let knownPaths: { userData: string; dbPath: string } | undefined;

function DataPaths() {
  const [paths, setPaths] = useState(knownPaths);
  useEffect(() => {
    void request(window.api.app.getDataDir()).then((answer) => {
      // A failed answer leaves the known paths as they were. The rows then keep showing them, or
      // stay away if none has been read yet.
      if (answer.success) knownPaths = answer.data;
      setPaths(knownPaths);
    });
  }, []);
  if (!paths) return null;

  return (
    <div className={styles.paths}>
      <PathRow label="DB:" path={paths.dbPath} action="Copy" onAction={copyPath} />
      <PathRow label="Folder:" path={paths.userData} action="Open" onAction={openFolder} />
    </div>
  );
}

interface PathRowProps {
  label: string;
  path: string;
  action: string;
  onAction(path: string): void;
}

function PathRow({ label, path, action, onAction }: PathRowProps) {
  return (
    <>
      <span className="hint">{label}</span>
      <code className="truncate" title={path}>
        {path}
      </code>
      <Button size="sm" onClick={() => onAction(path)}>
        {action}
      </Button>
    </>
  );
}

function copyPath(path: string): void {
  // The browser can refuse clipboard access, so success is told only once the write has resolved.
  navigator.clipboard.writeText(path).then(
    () => toast.success('Path copied'),
    () => toast.error('Could not copy path'),
  );
}

async function openFolder(path: string): Promise<void> {
  // A refusal arrives as `success: false`, and only that is told.
  if (!(await request(window.api.app.openPath(path))).success) toast.error('Could not open folder');
}
