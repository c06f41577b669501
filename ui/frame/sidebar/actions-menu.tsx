/*
 * Draws a button and the popover menu it opens. The caller owns the menu's state, so it can open
 * the menu in other ways too, as a task row does on a right click.
 */
import { Ellipsis } from 'lucide-react';
import { IconButton, type Menu, MenuRow, PopoverMenu, type Tone } from '#ui/kit';

export interface RowAction {
  /**
   * Also the key of the menu row, so labels must differ within one menu.
   */
  label: string;
  /**
   * May return anything, so an action that gives a promise fits as well.
   */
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
  menu: Menu;
}

/** The "⋯" button of a row, with its menu. */
export function ActionsMenu({ label, subject, actions, minWidth, menu }: ActionsMenuProps) {
  return (
    <>
      <IconButton {...menu.button} size="sm" icon={Ellipsis} label={`${label}: ${subject}`} title={label} />
      <PopoverMenu {...menu.popover} minWidth={minWidth} ariaLabel={label}>
        {actions.map(({ run, ...row }) => (
          <MenuRow key={row.label} {...row} onSelect={menu.closeAnd(run)} />
        ))}
      </PopoverMenu>
    </>
  );
}
