/*
 * Picks one of four forms from two facts, whether the window is narrow and whether the panel is
 * collapsed. The collapsed flag and the width live in the layout store, so the drawer and the
 * column share them.
 */
import { ChevronLeft, Layers } from 'lucide-react';
import { Icon, IconButton, Modal, NARROW_VIEWPORT_QUERY, Panel, ResizeHandle, useMediaQuery } from '#ui/kit';
import { RIGHT_COLLAPSED_PX, RIGHT_PANEL_BOUNDS, useUiStore } from '#ui/state';
import styles from './frame.module.css';
import { Guarded } from './guarded';
import { FrameSlots } from './slots';

/** A column or a strip on a wide window; a drawer or nothing on a narrow one. */
export function RightPanel() {
  const narrow = useMediaQuery(NARROW_VIEWPORT_QUERY);
  const collapsed = useUiStore((ui) => ui.rightPanelCollapsed);
  const width = useUiStore((ui) => ui.rightPanelWidth);

  // Collapsed is settled first: a wide window keeps the strip, whose button expands the panel
  // again, while a narrow one shows nothing here.
  if (collapsed) return narrow ? null : <Strip />;
  if (narrow) {
    return (
      <Modal aria-label="Workspace panel" layer="drawer" placement="right" width={width} onClose={collapse}>
        {tools}
      </Modal>
    );
  }
  return (
    <>
      <ResizeHandle
        label="Workspace width"
        size={width}
        bounds={RIGHT_PANEL_BOUNDS}
        direction={-1}
        onResize={useUiStore.getState().setRightPanelWidth}
      />
      <Panel as="aside" className={styles.rightPanel} style={{ width }}>
        {tools}
      </Panel>
    </>
  );
}

/**
 * Must stay above `tools`, which reads `collapse` while the module loads; declared below it, the
 * constant would not be initialized yet and the import would throw.
 */
const collapse = () => useUiStore.getState().setRightPanelCollapsed(true);
const expand = () => useUiStore.getState().setRightPanelCollapsed(false);

// One element for good, so that dragging the handle does not redraw what the panel holds.
const tools = (
  <Guarded what="This panel" fill>
    <FrameSlots.ToolsPanel onCollapse={collapse} />
  </Guarded>
);

function Strip() {
  return (
    <Panel as="aside" className={styles.rightRail} style={{ width: RIGHT_COLLAPSED_PX }}>
      <IconButton icon={ChevronLeft} size="sm" label="Expand artifacts panel" onClick={expand} />
      <Icon icon={Layers} size="sm" />
    </Panel>
  );
}
