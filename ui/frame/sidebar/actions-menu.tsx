import { Ellipsis } from 'lucide-react';
import { useRef } from 'react';
import { flushSync } from 'react-dom';
import { IconButton, MenuRow, PopoverMenu, type Tone } from '#ui/kit';

export interface RowAction {
  label: string;
  run(): unknown;
  disabled?: boolean;
  tone?: Tone;
}

interface ActionsMenuProps {
  label: string;
  /** The name of the task or project. */
  subject: string;
  actions: RowAction[];
  minWidth: number;
  open: boolean;
  onOpenChange(open: boolean): void;
}

/** The "⋯" button of a row, with its menu. */
export function ActionsMenu({ label, subject, actions, minWidth, open, onOpenChange }: ActionsMenuProps) {
  const button = useRef<HTMLButtonElement>(null);

  function choose(action: RowAction) {
    // The focus is back on the button before an action opens a dialog, which then returns it there.
    flushSync(() => onOpenChange(false));
    action.run();
  }

  return (
    <>
      <IconButton
        ref={button}
        size="sm"
        icon={Ellipsis}
        label={`${label}: ${subject}`}
        title={label}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
      />
      <PopoverMenu
        open={open}
        onClose={() => onOpenChange(false)}
        anchorRef={button}
        align="bottom-end"
        minWidth={minWidth}
        ariaLabel={label}
      >
        {actions.map((action) => (
          <MenuRow
            key={action.label}
            label={action.label}
            tone={action.tone}
            disabled={action.disabled}
            onSelect={() => choose(action)}
          />
        ))}
      </PopoverMenu>
    </>
  );
}
