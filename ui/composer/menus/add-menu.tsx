/*
 * Offers what can be added to a prompt from a menu behind one button, and keyboard help from the
 * same place. Choosing help closes the menu and opens a second popover on the same button, so the
 * two take turns. File picking and slash insertion are left to the caller.
 */
import { Blocks, Keyboard, Paperclip, Plug, Plus, SquareSlash } from 'lucide-react';
import { useState } from 'react';
import { IconButton, MenuRow, PopoverMenu, useMenu } from '#ui/kit';
import { useUiStore } from '#ui/state';
import { KeyboardHelp } from './keyboard-help';

export function AddMenu({ onPickFile, onInsertSlash }: { onPickFile(): void; onInsertSlash(): void }) {
  const menu = useMenu('top-start');
  const [showsHelp, setShowsHelp] = useState(false);
  const { openCustomize } = useUiStore.getState();

  // Replaces the menu's own click handler, which it calls after hiding the help. Without that
  // first step the menu could open on top of the help.
  function toggle(): void {
    setShowsHelp(false);
    menu.button.onClick();
  }

  // `onClick` has to stand after the spread, or the handler from `menu.button` would win. The help
  // is a sibling of the menu, so it does not vanish when the menu closes.
  return (
    <>
      <IconButton {...menu.button} icon={Plus} label="Add" onClick={toggle} />
      <PopoverMenu {...menu.popover} ariaLabel="Add to prompt" width={260}>
        <MenuRow
          icon={Paperclip}
          label="Add files or photos"
          shortcut="Ctrl/Cmd+U"
          onSelect={menu.closeAnd(onPickFile)}
        />
        <MenuRow icon={SquareSlash} label="Slash commands" onSelect={menu.closeAnd(onInsertSlash)} />
        <MenuRow icon={Plug} label="Connectors" onSelect={menu.closeAnd(() => openCustomize('connectors'))} />
        <MenuRow icon={Blocks} label="Plugins" onSelect={menu.closeAnd(() => openCustomize('plugins'))} />
        <MenuRow icon={Keyboard} label="Keyboard help" onSelect={menu.closeAnd(() => setShowsHelp(true))} />
      </PopoverMenu>
      {showsHelp && <KeyboardHelp anchorRef={menu.button.ref} onClose={() => setShowsHelp(false)} />}
    </>
  );
}
