import { ChevronLeft, ChevronRight, PanelLeft } from 'lucide-react';
import { IconButton, Logo } from '#ui/kit';
import {
  navigateTaskHistory,
  RIGHT_COLLAPSED_PX,
  SIDEBAR_COLLAPSED_PX,
  useNavHistoryStore,
  useUiStore,
} from '#ui/state';
import { MenuBar } from './menu-bar';
import styles from './titlebar.module.css';

/** Beside a wide right panel the middle of the task column lies under the menus. The name stays clear of them. */
const LEFTMOST_NAME_PX = 420;

/** The row under the system's own window frame, which has the buttons to minimize, maximize and close. */
export function Titlebar({ onSettingsClick }: { onSettingsClick(): void }) {
  const sidebarCollapsed = useUiStore((ui) => ui.sidebarCollapsed);
  const canGoBack = useNavHistoryStore((history) => history.canGoBack());
  const canGoForward = useNavHistoryStore((history) => history.canGoForward());
  return (
    <header className={styles.titlebar}>
      <IconButton
        size="lg"
        icon={PanelLeft}
        label="Toggle sidebar"
        title={`${sidebarCollapsed ? 'Expand' : 'Collapse'} sidebar (Ctrl+B)`}
        onClick={useUiStore.getState().toggleSidebar}
      />
      <IconButton
        size="lg"
        icon={ChevronLeft}
        label="Back in task history"
        disabled={!canGoBack}
        onClick={() => navigateTaskHistory('back')}
      />
      <IconButton
        size="lg"
        icon={ChevronRight}
        label="Forward in task history"
        disabled={!canGoForward}
        onClick={() => navigateTaskHistory('forward')}
      />
      <span className={styles.divider} />
      <MenuBar onSettingsClick={onSettingsClick} />
      <ProductName />
    </header>
  );
}

/** Centred over the task column. */
function ProductName() {
  const left = useUiStore((ui) => (ui.sidebarCollapsed ? SIDEBAR_COLLAPSED_PX : ui.sidebarWidth));
  const right = useUiStore((ui) => (ui.rightPanelCollapsed ? RIGHT_COLLAPSED_PX : ui.rightPanelWidth));
  const middle = `(100% + ${left - right}px) / 2`;
  return (
    <span aria-hidden="true" className={styles.name} style={{ left: `max(${LEFTMOST_NAME_PX}px, ${middle})` }}>
      <Logo />
      Oskavel
    </span>
  );
}
