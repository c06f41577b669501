/*
 * Draws the row of buttons under an answer and holds the state they need: the copy feedback, the
 * vote and the open dialog. Copying takes the `content` it is given, while the fork and pin
 * dialogs work on the whole `message`.
 */
import { Check, Copy, GitFork, Pin, ThumbsDown, ThumbsUp } from 'lucide-react';
import { useState } from 'react';
import type { Message } from '#bridge';
import { classes, IconButton } from '#ui/kit';
import { toast } from '#ui/state';
import { ForkDialog } from '../dialogs/fork-dialog';
import { PinDialog } from '../dialogs/pin-dialog';
import { useCopy } from '../use-copy';
import styles from './message.module.css';

const COPIED_MS = 1500;

type Vote = 'up' | 'down';

/** The buttons under an answer. `content` is what "Copy" copies. The vote is kept nowhere else. */
export function MessageActions({ message, content }: { message: Message; content: string }) {
  const { copied, copy } = useCopy(COPIED_MS);
  const [vote, setVote] = useState<Vote>();
  // One value for both dialogs, so they cannot be open together.
  const [dialog, setDialog] = useState<'fork' | 'pin'>();
  // Pressing the chosen thumb again clears the vote, and pressing the other one moves it: from
  // `up`, "up" gives undefined and "down" gives `down`.
  const voting = (choice: Vote) => ({
    'aria-pressed': vote === choice,
    onClick: () => setVote(vote === choice ? undefined : choice),
  });
  const close = () => setDialog(undefined);

  // A failed copy resolves to a falsy value and is reported here.
  async function copyOrTell() {
    if (!(await copy(content))) toast.error('Could not copy to clipboard');
  }

  return (
    <div className={classes('inline', styles.actions)} data-gap="0">
      <IconButton size="sm" icon={copied ? Check : Copy} label={copied ? 'Copied' : 'Copy'} onClick={copyOrTell} />
      <IconButton size="sm" icon={ThumbsUp} label="Good response" {...voting('up')} />
      <IconButton size="sm" icon={ThumbsDown} label="Bad response" {...voting('down')} />
      <IconButton size="sm" icon={GitFork} label="Fork from here" onClick={() => setDialog('fork')} />
      <IconButton size="sm" icon={Pin} label="Pin as memory chapter" onClick={() => setDialog('pin')} />
      <ForkDialog message={message} open={dialog === 'fork'} onClose={close} />
      <PinDialog message={message} open={dialog === 'pin'} onClose={close} />
    </div>
  );
}
