import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react';
import { useId } from 'react';
import { classes, type Tone } from '../styling';
import styles from './icon.module.css';

export interface IconProps {
  icon: LucideIcon;
  /** 16 pixels unless given; "sm" is 14, for use beside text, and "xs" is 10. */
  size?: 'md' | 'sm' | 'xs';
  filled?: boolean;
  tone?: Tone;
  /** For an icon that says something which no text beside it says. Others are hidden from screen readers. */
  label?: string;
  className?: string;
}

export function Icon({ icon: Shape, size, filled, tone, label, className }: IconProps) {
  return (
    <Shape
      className={classes(styles.icon, className)}
      // At ten pixels there is no room for the margin that the drawings have.
      viewBox={size === 'xs' ? '2 2 20 20' : '0 0 24 24'}
      data-size={size}
      data-filled={filled || undefined}
      data-tone={tone}
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    />
  );
}

/** The small mark on something that opens a list. */
export function Caret({ up }: { up?: boolean }) {
  return <Icon icon={up ? ChevronUp : ChevronDown} size="xs" />;
}

export function Logo({ size = 16 }: { size?: number }) {
  const gap = useId();
  return (
    <svg width={size} height={size} viewBox="48 48 160 160" aria-hidden="true">
      <mask id={gap}>
        <path d="M0 0h256v256H0z" fill="#fff" />
        <circle cx="174" cy="82" r="30" fill="#000" />
      </mask>
      <circle cx="128" cy="128" r="65.5" fill="none" stroke="var(--accent)" strokeWidth="21" mask={`url(#${gap})`} />
      <circle cx="174" cy="82" r="20" style={{ fill: 'light-dark(#b8995a, #e6d9b3)' }} />
    </svg>
  );
}
