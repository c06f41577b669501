/*
 * Offers the tool commands, and the file editor command below a separator, in a popover menu.
 * Choosing a row closes the menu and runs its command.
 */
import { Plus } from 'lucide-react';
import { IconButton, MenuRow, MenuSeparator, PopoverMenu, useMenu } from '#ui/kit';
import { type AppCommand, commandById, executeCommand, shortcutHint, TOOL_COMMANDS } from '#ui/state';

export function AddMenu() {
  const menu = useMenu('bottom-end');

  function row(command: AppCommand) {
    // The reason both disables the row and explains it as the tooltip. A null answer becomes
    // `undefined`, so that the one test below covers it.
    const reason = command.unavailable?.() ?? undefined;
    return (
      <MenuRow
        key={command.id}
        label={command.label}
        shortcut={shortcutHint(command)}
        disabled={reason !== undefined}
        title={reason}
        onSelect={menu.closeAnd(() => executeCommand(command))}
      />
    );
  }

  return (
    <>
      <IconButton {...menu.button} icon={Plus} label="Add workspace tab" />
      <PopoverMenu {...menu.popover} minWidth={240} ariaLabel="Add workspace resource">
        {TOOL_COMMANDS.map(row)}
        <MenuSeparator />
        {row(commandById('files.editor'))}
      </PopoverMenu>
    </>
  );
}
