import { Check, ChevronRight, ExternalLink, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Icon } from '../controls/icon';
import { classes, type Tone } from '../styling';
import styles from './menu-row.module.css';

interface MenuRowProps extends Omit<ComponentProps<'button'>, 'onSelect' | 'role' | 'children'> {
  label: ReactNode;
  /** A second line. */
  detail?: ReactNode;
  icon?: LucideIcon;
  /** Any other mark before the label. */
  leading?: ReactNode;
  trailing?: ReactNode;
  /** A word at the far end that stays beside the tick, which replaces `trailing`. */
  status?: ReactNode;
  shortcut?: string;
  selected?: boolean;
  /** The row that the arrow keys are on, in a list whose focus stays in a text field. */
  active?: boolean;
  hasSubmenu?: boolean;
  /** The row opens something outside the application. */
  external?: boolean;
  tone?: Tone;
  role?: 'menuitem' | 'menuitemradio' | 'menuitemcheckbox' | 'option';
  onSelect?(): void;
}

export function MenuRow({
  label,
  detail,
  icon,
  leading,
  trailing,
  status,
  shortcut,
  selected = false,
  active,
  hasSubmenu,
  external,
  tone,
  role = 'menuitem',
  onSelect,
  className,
  ...rest
}: MenuRowProps) {
  const state = role === 'menuitem' ? {} : { [role === 'option' ? 'aria-selected' : 'aria-checked']: selected };
  const mark = hasSubmenu ? ChevronRight : selected && Check;
  return (
    <button
      type="button"
      role={role}
      aria-disabled={rest.disabled || undefined}
      aria-haspopup={hasSubmenu ? 'menu' : undefined}
      className={classes(styles.row, className)}
      data-tone={tone}
      data-active={active || undefined}
      onClick={() => onSelect?.()}
      {...state}
      {...rest}
    >
      {icon && <Icon icon={icon} size="sm" />}
      {leading}
      <span className={styles.text}>
        <span className="truncate">{label}</span>
        {detail && <small className="truncate">{detail}</small>}
      </span>
      {external && <Icon icon={ExternalLink} size="sm" />}
      {status}
      {shortcut && <kbd>{shortcut}</kbd>}
      {mark ? <Icon icon={mark} size="sm" /> : trailing}
    </button>
  );
}

export function MenuSeparator() {
  return <div className={styles.separator} aria-hidden="true" />;
}

export function MenuSectionLabel({ children }: { children: ReactNode }) {
  return <div className={styles.label}>{children}</div>;
}
