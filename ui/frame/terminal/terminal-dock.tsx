/*
 * Shows the terminal in a strip of adjustable height while the current workspace has it open. The
 * panel's module is imported when it is first rendered, and a loading line stands in until both
 * module and font are ready. Closing the dock unmounts the panel, which runs the cleanup of its
 * effects.
 */
import { lazy, Suspense } from 'react';
import { Panel, ResizeHandle, StateLine } from '#ui/kit';
import { currentWorkspace, TERMINAL_BOUNDS, useUiStore } from '#ui/state';
import styles from './terminal.module.css';

const TerminalPanel = lazy(async () => {
  const { TerminalPanel, loadTerminalFont } = await import('./terminal-panel');
  // Awaited before the component is handed over, so no widget can open earlier.
  await loadTerminalFont();
  return { default: TerminalPanel };
});

/** The strip under the task view and the right panel. Each task remembers whether it is open. */
export function TerminalDock() {
  const open = useUiStore((ui) => currentWorkspace(ui).terminalOpen);
  const height = useUiStore((ui) => ui.terminalHeight);
  if (!open) return null;
  return (
    <section aria-label="Terminal dock" className={styles.dock} style={{ height }}>
      <ResizeHandle
        label="Terminal height"
        axis="y"
        direction={-1}
        size={height}
        bounds={TERMINAL_BOUNDS}
        onResize={useUiStore.getState().setTerminalHeight}
      />
      <Panel className={styles.panel}>
        <Suspense fallback={<StateLine state="loading">Starting</StateLine>}>
          <TerminalPanel />
        </Suspense>
      </Panel>
    </section>
  );
}
