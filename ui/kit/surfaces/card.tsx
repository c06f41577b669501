import type { ComponentProps, ReactNode } from 'react';
import { classes, type Tone } from '../styling';
import styles from './card.module.css';
import { Box, type BoxProps } from './panel';

interface CardProps extends BoxProps {
  /** Colours the border. */
  tone?: Tone;
  /** A flush card has no padding. */
  density?: 'compact' | 'flush';
}

/** One object. Never put a card in a card. */
export function Card({ tone, density, className, ...rest }: CardProps) {
  return <Box className={classes(styles.card, className)} data-tone={tone} data-density={density} {...rest} />;
}

interface ChoiceCardProps extends Omit<ComponentProps<'button'>, 'onSelect' | 'role'> {
  label: ReactNode;
  description?: ReactNode;
  /** Without it the card is an ordinary button. */
  selected?: boolean;
  /** Without a role, `selected` makes it a toggle button. Radios stand in an element with the role "radiogroup". */
  role?: 'radio' | 'checkbox';
  density?: 'compact';
  /** The arrow keys stand on it. */
  active?: boolean;
  onSelect?(): void;
}

/** One option with a description. */
export function ChoiceCard({
  label,
  description,
  selected,
  active,
  density,
  onSelect,
  className,
  children,
  ...rest
}: ChoiceCardProps) {
  return (
    <button
      type="button"
      className={classes(styles.card, className)}
      data-density={density}
      data-active={active || undefined}
      onClick={() => onSelect?.()}
      {...{ [rest.role ? 'aria-checked' : 'aria-pressed']: selected }}
      {...rest}
    >
      <span className="label inline">{label}</span>
      {description && <span className="hint">{description}</span>}
      {children}
    </button>
  );
}
