/*
 * Wraps a native range input in its label, so that a click on the text reaches the input, and
 * reports changes as numbers.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classes } from '../styling';
import styles from './slider.module.css';

interface SliderProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type'> {
  /** Stands above the track. Without it, give `aria-label`. */
  label?: ReactNode;
  value: number;
  onChange(value: number): void;
}

export function Slider({ label, onChange, className, ...rest }: SliderProps) {
  // `className` styles the label; `value`, `min`, `aria-label` and the like go to the input.
  return (
    <label className={classes(styles.slider, className)}>
      {label && <span className="label">{label}</span>}
      <input type="range" onChange={(event) => onChange(event.target.valueAsNumber)} {...rest} />
    </label>
  );
}
