import type { ReactNode } from 'react';
import { classes } from '../styling';
import styles from './segmented.module.css';
import { moveBetweenTabs } from './tabs';

interface SegmentedProps<Value extends string> {
  /** The name of the group. */
  label: string;
  options: readonly { value: Value; label: ReactNode; title?: string; disabled?: boolean }[];
  value: Value | null | undefined;
  onChange(value: Value): void;
  /** As a tab list it is one stop for Tab, and the arrow keys choose. Otherwise it is a group of toggle buttons. */
  tablist?: boolean;
  /** Less room beside each word, for a narrow column. */
  tight?: boolean;
  disabled?: boolean;
  className?: string;
}

/** One of a few views or values. */
export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  const { label, options, value, onChange, tablist, tight, disabled, className } = props;
  const tabStop = options.find((option) => option.value === value) ?? options[0];
  const group = {
    'aria-label': label,
    ...(tablist ? { role: 'tablist', onKeyDown: moveBetweenTabs } : { role: 'group' }),
  };
  return (
    <div className={classes(styles.segmented, className)} data-tight={tight || undefined} {...group}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          title={option.title}
          disabled={disabled || option.disabled}
          onClick={() => onChange(option.value)}
          {...(tablist
            ? { role: 'tab', 'aria-selected': option.value === value, tabIndex: option === tabStop ? 0 : -1 }
            : { 'aria-pressed': option.value === value })}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
