/*
 * Lays out a message with an icon, optional actions and an optional dismiss button. The tone picks
 * the colour, the fallback icon and how urgently screen readers announce the text. It keeps no
 * state, so after `onDismiss` the parent must stop rendering it.
 */
import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert, X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { IconButton } from '../controls/button';
import { Icon } from '../controls/icon';
import { classes, type Tone } from '../styling';
import styles from './banner.module.css';

/**
 * A tone without an entry, such as the default accent, falls through to `Info`.
 */
const ICONS: Partial<Record<Tone, LucideIcon>> = { success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

interface BannerProps extends ComponentProps<'div'> {
  tone?: Tone;
  /** In place of the tone's own icon. */
  icon?: LucideIcon;
  /** Small buttons. They move under the text where there is no room beside it. */
  actions?: ReactNode;
  onDismiss?(): void;
  dismissLabel?: string;
}

/** A condition that lasts. */
export function Banner({
  tone = 'accent',
  icon,
  actions,
  onDismiss,
  dismissLabel = 'Dismiss',
  className,
  children,
  ...rest
}: BannerProps) {
  // `rest` is spread after `role` and `data-tone`, so a caller can replace either, for example to
  // keep an error from interrupting as an alert.
  return (
    <div
      role={tone === 'error' ? 'alert' : 'status'}
      className={classes(styles.banner, className)}
      data-tone={tone}
      {...rest}
    >
      <Icon icon={icon ?? ICONS[tone] ?? Info} />
      <div className={styles.content}>
        <div className={styles.text}>{children}</div>
        {actions && (
          <div className="inline wrap" data-gap="4">
            {actions}
          </div>
        )}
      </div>
      {onDismiss && <IconButton icon={X} size="sm" label={dismissLabel} onClick={() => onDismiss()} />}
    </div>
  );
}
