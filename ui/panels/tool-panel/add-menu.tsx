import { Plus } from 'lucide-react';
import { type RefObject, useState } from 'react';
import { flushSync } from 'react-dom';
import { IconButton, MenuRow, MenuSeparator, PopoverMenu } from '#ui/kit';
import { type AppCommand, commandById, executeCommand, shortcutHint, TOOL_COMMANDS } from '#ui/state';

export function AddMenu({ button }: { button: RefObject<HTMLButtonElement | null> }) {
  const [open, setOpen] = useState(false);

  function choose(command: AppCommand): void {
    // The menu gives the focus back before the command takes it.
    flushSync(() => setOpen(false));
    void executeCommand(command);
  }

  function row(command: AppCommand) {
    const reason = command.unavailable?.() ?? undefined;
    return (
      <MenuRow
        key={command.id}
        label={command.label}
        shortcut={shortcutHint(command)}
        disabled={reason !== undefined}
        title={reason}
        onSelect={() => choose(command)}
      />
    );
  }

  return (
    <>
      <IconButton
        ref={button}
        icon={Plus}
        label="Add workspace tab"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      <PopoverMenu
        open={open}
        onClose={() => setOpen(false)}
        anchorRef={button}
        align="bottom-end"
        minWidth={240}
        ariaLabel="Add workspace resource"
      >
        {TOOL_COMMANDS.map(row)}
        <MenuSeparator />
        {row(commandById('files.editor'))}
      </PopoverMenu>
    </>
  );
}
