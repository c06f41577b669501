// The real interface, with a way in for what no control can open or show.

import { Button, Dialog } from '#ui/kit';
import { FrameSlots } from './slots';
import '../../main';

export { confirmAction } from '#ui/kit';
export * from '#ui/state';

// The key dialog has its own tests. Here it only matters when the root shows it.
FrameSlots.ApiKeyModal = ({ onUseLocalModel }) => (
  <Dialog title="Key">
    <Button onClick={onUseLocalModel}>Local model</Button>
  </Dialog>
);
