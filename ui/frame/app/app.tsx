import { ConfirmHost, StateLine } from '#ui/kit';
import { useUiStore } from '#ui/state';
import { ApprovalDialogHost } from '../approvals/tool-approval-modal';
import { ToastContainer } from '../notices/toast-container';
import { AskUserModal } from '../questions/ask-user-modal';
import { useWiring } from '../wiring/wiring';
import { Frame } from './frame';
import styles from './frame.module.css';
import { GuardedOverlay } from './guarded';
import { Overlays } from './overlays';
import { FrameSlots } from './slots';
import { useStartUp } from './start-up';
import { useDrawers } from './use-drawers';

/** The root view: a gate until the first loads have answered, then the frame and all that can lie over it. */
export function App() {
  // In this order: the page's first request makes the back end send the waiting approvals and questions again.
  useWiring();
  const { startUp, retry, stopAskingForKey } = useStartUp();
  useDrawers();

  function chooseLocalModel() {
    stopAskingForKey();
    useUiStore.getState().openSettings('models');
  }

  if (startUp.state !== 'ready') {
    return (
      <div className={styles.gate}>
        {startUp.state === 'failed' ? (
          <StateLine state="error" fill onRetry={retry}>
            {startUp.error}
          </StateLine>
        ) : (
          <StateLine state="loading" fill>
            Loading...
          </StateLine>
        )}
      </div>
    );
  }
  return (
    <>
      <Frame />
      {startUp.needsApiKey && (
        <GuardedOverlay what="The key dialog" onClose={stopAskingForKey}>
          <FrameSlots.ApiKeyModal required onComplete={stopAskingForKey} onUseLocal={chooseLocalModel} />
        </GuardedOverlay>
      )}
      <Overlays />
      <ConfirmHost />
      <ApprovalDialogHost />
      <AskUserModal />
      <ToastContainer />
    </>
  );
}
