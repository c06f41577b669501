/*
 * Draws the menu buttons of the title bar and the menu of whichever is open. A single label in the
 * state names the open menu, so opening one closes another. Choosing an entry closes its menu
 * first, then gives the focus back to the field that had it if the action edits one, and then runs
 * the action. In a narrow window the menus are joined into one.
 */
import { type FocusEvent, type KeyboardEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import {
  Button,
  claimKey,
  MenuRow,
  MenuSectionLabel,
  MenuSeparator,
  PopoverMenu,
  takesKey,
  useMediaQuery,
} from '#ui/kit';
import { joinMenus, type Menu, type MenuAction, type MenuEntry, useMenus } from './menus';
import styles from './titlebar.module.css';

const ONE_MENU_QUERY = '(max-width: 760px)';

export function MenuBar({ onSettingsClick }: { onSettingsClick(): void }) {
  const allMenus = useMenus(onSettingsClick);
  const menus = useMediaQuery(ONE_MENU_QUERY) ? [joinMenus(allMenus)] : allMenus;
  const [openLabel, setOpenLabel] = useState<string>();
  // After a change of width the label may name a menu that is no longer in the bar. With "File"
  // open and the menus joined, this is false.
  const anyOpen = menus.some(({ label }) => label === openLabel);
  const focusedBefore = useRef<HTMLElement>(null);

  // Remembers where the focus came from when it enters the bar. Moves within the bar, or back from
  // a menu, are skipped, as they would replace the field with a button. If it came from nowhere,
  // null is kept and no field is focused later.
  function noteFocus({ relatedTarget, currentTarget }: FocusEvent<HTMLElement>) {
    const from = relatedTarget instanceof HTMLElement ? relatedTarget : null;
    if (!anyOpen && !currentTarget.contains(from) && !from?.closest('[role="menu"]')) focusedBefore.current = from;
  }

  function choose(action: MenuAction) {
    // Closing gives the focus to the menu's button, which must have happened before the action moves it on.
    flushSync(() => setOpenLabel(undefined));
    // Must come before the action, since the browser's editing commands work on what has the
    // focus.
    if (action.editsField) focusedBefore.current?.focus();
    action.run();
  }

  return (
    <nav aria-label="Application menus" className={styles.menus} onFocus={noteFocus}>
      {menus.map((menu) => (
        <MenuButton
          key={menu.label}
          menu={menu}
          open={menu.label === openLabel}
          onOpenChange={(open) => setOpenLabel(open ? menu.label : undefined)}
          onHover={() => anyOpen && setOpenLabel(menu.label)}
          onChoose={choose}
        />
      ))}
    </nav>
  );
}

interface MenuButtonProps {
  menu: Menu;
  open: boolean;
  onOpenChange(open: boolean): void;
  /**
   * Has an effect while a menu is open: the open menu then follows the pointer along the bar.
   */
  onHover(): void;
  onChoose(action: MenuAction): void;
}

function MenuButton({ menu, open, onOpenChange, onHover, onChoose }: MenuButtonProps) {
  const button = useRef<HTMLButtonElement>(null);

  function openOnArrow(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown' || !takesKey(event)) return;
    claimKey(event);
    onOpenChange(true);
  }

  return (
    <>
      <Button
        ref={button}
        plain
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
        onMouseEnter={onHover}
        onKeyDown={openOnArrow}
      >
        {menu.label}
      </Button>
      <PopoverMenu
        open={open}
        onClose={() => onOpenChange(false)}
        anchorRef={button}
        ariaLabel={`${menu.label} menu`}
        minWidth={220}
        className={styles.menu}
      >
        {menu.entries.map((entry, place) => (
          <Entry key={place} entry={entry} onChoose={onChoose} />
        ))}
      </PopoverMenu>
    </>
  );
}

function Entry({ entry, onChoose }: { entry: MenuEntry; onChoose(action: MenuAction): void }) {
  // Tested first, because "in" throws on a string.
  if (entry === 'separator') return <MenuSeparator />;
  if ('heading' in entry) return <MenuSectionLabel>{entry.heading}</MenuSectionLabel>;
  return (
    <MenuRow label={entry.label} shortcut={entry.shortcut} disabled={entry.disabled} onSelect={() => onChoose(entry)} />
  );
}
