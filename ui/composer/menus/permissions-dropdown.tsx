/*
 * Lets the user choose a permissions mode from a menu and shows the current one on the button. The
 * mode lives in the interface store; choosing a row closes the menu and writes the row's id there,
 * and the subscription then updates the button and the checked row.
 */
import { Shield, ShieldAlert, ShieldCheck } from 'lucide-react';
import { Button, MenuRow, MenuSeparator, PopoverMenu, useMenu } from '#ui/kit';
import { useUiStore } from '#ui/state';

/**
 * The first entry doubles as the fallback, so the order matters beyond the display. The constant
 * assertion keeps each id a literal type instead of a plain string.
 */
const PERMISSION_OPTIONS = [
  { id: 'default', label: 'Default permissions', icon: Shield },
  { id: 'auto-review', label: 'Auto Review', icon: ShieldCheck },
  { id: 'full', label: 'Full Access', icon: ShieldAlert },
] as const;

/** The mode is a preference of the interface: choosing one changes no approval. */
export function PermissionsDropdown() {
  const menu = useMenu('top-start');
  const mode = useUiStore((state) => state.permissionsMode);
  const { setPermissionsMode, openSettings } = useUiStore.getState();
  // A stored mode that matches no option shows as the first one. The rows compare with this result
  // and not with the raw mode, so exactly one is checked.
  const current = PERMISSION_OPTIONS.find(({ id }) => id === mode) ?? PERMISSION_OPTIONS[0];

  return (
    <>
      <Button {...menu.button} size="sm" icon={current.icon} caret="down" title="Permissions mode">
        {current.label}
      </Button>
      <PopoverMenu {...menu.popover} ariaLabel="Permissions mode" width={220}>
        {PERMISSION_OPTIONS.map(({ id, label, icon }) => (
          <MenuRow
            key={id}
            role="menuitemradio"
            icon={icon}
            label={label}
            selected={id === current.id}
            onSelect={menu.closeAnd(() => setPermissionsMode(id))}
          />
        ))}
        <MenuSeparator />
        <MenuRow label="Permission settings" onSelect={menu.closeAnd(() => openSettings('permissions'))} />
      </PopoverMenu>
    </>
  );
}
