import { showChooser, showMessage } from '../../dialogs/calls';
import type { Link } from '../../link';
import { askChooser } from './chooser';
import { askMessage } from './message';
import { createStage } from './stage';

/** Answers the function that takes away what is shown, for when nobody waits for the answer any more. */
export function serveDialogs(link: Link): () => void {
  const stage = createStage();
  link.answer(showMessage, (options) => askMessage(stage, options));
  link.answer(showChooser, (options) => askChooser(stage, link, options));
  return stage.cancelAll;
}
