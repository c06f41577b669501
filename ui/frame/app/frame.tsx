/*
 * Lays out the window as a title bar above the sidebar and a main column. That column holds the
 * banners and the task view with the right panel beside them, and the terminal dock beneath. The
 * views come from `FrameSlots`, and those placed here stand in a `Guarded` of their own, so one
 * that loads late or fails leaves its neighbours in place.
 */
import { classes } from '#ui/kit';
import { useUiStore } from '#ui/state';
import { IntegrityBanner } from '../notices/integrity-banner';
import { SecurityBanner } from '../notices/security-banner';
import { UpdateBanner } from '../notices/update-banner';
import styles from './frame.module.css';
import { Guarded } from './guarded';
import { RightPanel } from './right-panel';
import { FrameSlots } from './slots';

/** The window beneath its overlays: title bar, sidebar, task view, right panel and terminal dock. */
export function Frame() {
  // The store is read at the click, not subscribed to, so a layout change does not redraw the
  // whole frame.
  return (
    <div className={styles.frame} data-frame>
      <Guarded what="The title bar">
        <FrameSlots.Titlebar onSettingsClick={() => useUiStore.getState().openSettings()} />
      </Guarded>
      <div className={styles.body}>
        <Guarded what="The sidebar">
          <FrameSlots.Sidebar />
        </Guarded>
        <div className={styles.column}>
          <div className={styles.row}>
            <div className={styles.column}>
              <div className={classes('stack', styles.banners)} data-gap="6">
                <IntegrityBanner />
                <SecurityBanner />
                <UpdateBanner />
              </div>
              <Guarded what="This task" fill>
                <FrameSlots.ChatView TaskContext={FrameSlots.TaskContext} />
              </Guarded>
            </div>
            <RightPanel />
          </div>
          <Guarded what="The terminal">
            <FrameSlots.TerminalDock />
          </Guarded>
        </div>
      </div>
    </div>
  );
}
