import { ChevronDown, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Spinner } from '../feedback/progress';
import { classes, type Tone } from '../styling';
import styles from './button.module.css';
import { Caret, Icon, type IconProps } from './icon';

interface BaseProps extends ComponentProps<'button'> {
  /** Quiet unless given. A surface has one primary button at most. */
  variant?: 'secondary' | 'primary' | 'danger';
  size?: 'sm' | 'md' | 'lg';
  tone?: Tone;
  /** Shows a spinner and takes no click, but keeps the focus, which a disabled button would lose. */
  busy?: boolean;
}

function BaseButton({ variant, size, tone, busy, disabled, onClick, ...rest }: BaseProps) {
  return (
    <button
      type="button"
      data-variant={variant}
      data-size={size}
      data-tone={tone}
      aria-busy={busy || undefined}
      aria-disabled={busy || undefined}
      disabled={disabled && !busy}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      {...rest}
    />
  );
}

interface ButtonProps extends BaseProps {
  icon?: LucideIcon;
  /** Marks a button that opens a list. */
  caret?: 'down' | 'up';
  /** The text has the ordinary weight. */
  plain?: boolean;
  /** Less room around the text. */
  tight?: boolean;
}

export function Button({ icon, caret, plain, tight, className, children, ...rest }: ButtonProps) {
  return (
    <BaseButton
      className={classes(styles.button, className)}
      data-plain={plain || undefined}
      data-tight={tight || undefined}
      {...rest}
    >
      {rest.busy ? <Spinner /> : icon && <Icon icon={icon} size="sm" />}
      {children}
      {caret && <Caret up={caret === 'up'} />}
    </BaseButton>
  );
}

interface IconButtonProps extends Omit<BaseProps, 'children'> {
  icon: LucideIcon;
  /** The button's name, and its tooltip unless `title` gives another. */
  label: string;
  iconSize?: IconProps['size'];
  filled?: boolean;
}

export function IconButton({ icon, label, iconSize, filled, className, ...rest }: IconButtonProps) {
  const size = iconSize ?? (rest.size === 'sm' ? 'sm' : 'md');
  return (
    <BaseButton className={classes(styles.iconButton, className)} aria-label={label} title={label} {...rest}>
      {rest.busy ? <Spinner /> : <Icon icon={icon} size={size} filled={filled} />}
    </BaseButton>
  );
}

interface SplitButtonProps extends ButtonProps {
  /** The button that opens the alternatives. Its `ref` is the anchor of their menu. */
  menu: Omit<IconButtonProps, 'icon'>;
  children: ReactNode;
}

/** An action and its alternatives. Everything but `menu` describes the action. */
export function SplitButton({ menu, variant = 'secondary', size, className, ...action }: SplitButtonProps) {
  return (
    <span className={classes(styles.splitButton, className)}>
      <Button variant={variant} size={size} {...action} />
      <IconButton icon={ChevronDown} iconSize="xs" variant={variant} size={size} aria-haspopup="menu" {...menu} />
    </span>
  );
}

/** An action inside text. */
export function Link({ size, className, ...rest }: ComponentProps<'button'> & { size?: 'sm' }) {
  return <button type="button" className={classes(styles.link, className)} data-size={size} {...rest} />;
}
