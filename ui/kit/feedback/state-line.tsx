import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../controls/button';
import { Icon } from '../controls/icon';
import { classes } from '../styling';
import { Spinner } from './progress';
import styles from './state-line.module.css';

const ROLES = { empty: undefined, loading: 'status', error: 'alert' };

interface StateLineProps {
  state?: keyof typeof ROLES;
  /** Centred in the room of a whole view, in place of one line in a list. */
  fill?: boolean;
  icon?: LucideIcon;
  onRetry?(): void;
  retryLabel?: string;
  /** Any other button. */
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** Says that there is nothing to show, that it is loading, or that it failed. */
export function StateLine({
  state = 'empty',
  fill,
  icon,
  onRetry,
  retryLabel = 'Retry',
  action,
  className,
  children,
}: StateLineProps) {
  return (
    <div role={ROLES[state]} className={classes(styles.state, className)} data-fill={fill || undefined}>
      {state === 'loading' ? <Spinner /> : icon && <Icon icon={icon} />}
      <div>{children}</div>
      {onRetry && (
        <Button variant="secondary" size={fill ? 'md' : 'sm'} onClick={() => onRetry()}>
          {retryLabel}
        </Button>
      )}
      {action}
    </div>
  );
}
