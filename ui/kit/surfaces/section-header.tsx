import { ChevronRight, type LucideIcon } from 'lucide-react';
import { type HTMLAttributes, type ReactNode, useState } from 'react';
import { Icon } from '../controls/icon';
import { classes } from '../styling';
import styles from './section-header.module.css';

interface SectionHeaderProps extends Omit<HTMLAttributes<HTMLElement>, 'onToggle' | 'children'> {
  label: ReactNode;
  icon?: LucideIcon;
  /** Stands at the far end. A header that toggles is a button itself, so it can hold none. */
  trailing?: ReactNode;
  expanded?: boolean;
  /** Makes the header the button of a disclosure. */
  onToggle?(expanded: boolean): void;
  heading?: 'h2' | 'h3' | 'h4';
}

/** A caption over a list. */
export function SectionHeader({
  label,
  icon,
  trailing,
  expanded = false,
  onToggle,
  heading = 'h2',
  className,
  ...rest
}: SectionHeaderProps) {
  const Label = onToggle ? 'span' : heading;
  const attributes = { className: classes(styles.header, className), ...rest };
  const content = (
    <>
      {icon && <Icon icon={icon} size="sm" />}
      <Label className="truncate">{label}</Label>
      {trailing !== undefined && <span className={styles.trailing}>{trailing}</span>}
    </>
  );
  if (!onToggle) return <div {...attributes}>{content}</div>;
  return (
    <button type="button" aria-expanded={expanded} onClick={() => onToggle(!expanded)} {...attributes}>
      <Icon icon={ChevronRight} size="sm" className={styles.chevron} />
      {content}
    </button>
  );
}

interface DisclosureProps extends Pick<SectionHeaderProps, 'label' | 'icon' | 'trailing' | 'className'> {
  children: ReactNode;
}

/** A header that remembers by itself whether it is open. The children are mounted only while it is. */
export function Disclosure({ className, children, ...header }: DisclosureProps) {
  const [expanded, setExpanded] = useState(false);
  return (
    <div className={className}>
      <SectionHeader expanded={expanded} onToggle={setExpanded} {...header} />
      {expanded && children}
    </div>
  );
}
