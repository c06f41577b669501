import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Icon } from '../controls/icon';
import { classes, tooltipOf } from '../styling';
import styles from './list-row.module.css';
import { Box, type BoxProps } from './panel';

interface ListRowProps extends Omit<ComponentProps<'button'>, 'children'> {
  label: ReactNode;
  /** A second line. */
  detail?: ReactNode;
  icon?: LucideIcon;
  /** Marks before and after the label, on its line. */
  leading?: ReactNode;
  trailing?: ReactNode;
  /** Buttons that show on hover and on keyboard focus. */
  actions?: ReactNode;
  /** Buttons that always show, before the others. */
  fixedActions?: ReactNode;
  selected?: boolean;
  size?: 'sm';
  /** Props of the whole row, such as `as: 'li'` or drag handlers. All others but `className` go to its main button. */
  row?: BoxProps;
}

export function ListRow({
  label,
  detail,
  icon,
  leading,
  trailing,
  actions,
  fixedActions,
  selected = false,
  size,
  row,
  className,
  ...main
}: ListRowProps) {
  const state = main.role ? { 'aria-selected': selected } : { 'aria-current': selected || undefined };
  return (
    <Box className={classes(styles.row, className)} data-size={size} {...row}>
      <button type="button" className={styles.main} title={tooltipOf(label)} {...state} {...main}>
        {icon && <Icon icon={icon} size="sm" />}
        <span className={styles.text}>
          <span className="inline" data-gap="6">
            {leading}
            <span className="truncate">{label}</span>
            {trailing}
          </span>
          {detail && <span className="caption truncate">{detail}</span>}
        </span>
      </button>
      {fixedActions && <div className={styles.actions}>{fixedActions}</div>}
      {actions && <div className={classes(styles.actions, styles.onDemand)}>{actions}</div>}
    </Box>
  );
}
