/*
 * Lists the composer's keys in a popover anchored to the caller's button. Rows for the prompt
 * field are written by hand, and the rest are derived from the application's commands once, when
 * the module loads. The popover is always open while mounted, so the caller shows and hides it by
 * mounting.
 */
import { Fragment, type RefObject } from 'react';
import { Button, PopoverMenu } from '#ui/kit';
import { APP_COMMANDS } from '#ui/state';
import styles from './keyboard-help.module.css';

/**
 * Commands without a shortcut are left out, and so is attaching files, which has a handwritten row
 * above. Shortcuts of "Mod+K" and "Mod+Shift+P" become "Ctrl/Cmd+K / Ctrl/Cmd+Shift+P". The first
 * column is also the React key, so its texts must be unique.
 */
const KEYS = [
  ['Enter', 'Send when idle'],
  ['Shift+Enter', 'New line'],
  ['↑ / ↓', 'Recall prompts from the first line; Escape restores your draft'],
  ['Shift+Tab', 'Cycle permissions and plan mode in an empty prompt'],
  ['Ctrl/Cmd+U', 'Attach files'],
  ['@file', 'Attach a workspace file'],
  ['/command', 'Find a slash command'],
  ['#note', 'Open the memory editor'],
  ...APP_COMMANDS.filter(({ id, shortcuts }) => shortcuts?.length && id !== 'files.attach').map(
    ({ shortcuts = [], label }) => [shortcuts.join(' / ').replaceAll('Mod', 'Ctrl/Cmd'), label],
  ),
  ['Escape', 'Close the current menu or stop the active turn'],
];

export function KeyboardHelp({ anchorRef, onClose }: { anchorRef: RefObject<HTMLElement | null>; onClose(): void }) {
  // The tab index lets the keyboard reach the list itself, which holds no control of its own.
  return (
    <PopoverMenu
      open
      role="dialog"
      ariaLabel="Composer keyboard help"
      align="top-start"
      width={380}
      className={styles.help}
      anchorRef={anchorRef}
      onClose={onClose}
    >
      <h2 className="label">Writing a prompt</h2>
      <dl className={styles.keys} tabIndex={0}>
        {KEYS.map(([keys, meaning]) => (
          <Fragment key={keys}>
            <dt>
              <kbd>{keys}</kbd>
            </dt>
            <dd>{meaning}</dd>
          </Fragment>
        ))}
      </dl>
      <p className="hint">During a turn, use Steer or Queue to submit a follow-up. Stop stays beside them.</p>
      <Button variant="secondary" onClick={onClose}>
        Close keyboard help
      </Button>
    </PopoverMenu>
  );
}
