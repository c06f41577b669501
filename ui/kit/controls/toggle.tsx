import { type ComponentProps, type ReactNode, useId } from 'react';
import { classes } from '../styling';
import { useRowLabel } from './row-label';
import styles from './toggle.module.css';

interface ToggleProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type' | 'children'> {
  /** Stands beside the control. Without it, give `aria-label` or put the control in a `SettingRow`. */
  label?: ReactNode;
  /** A second line under the label. */
  hint?: ReactNode;
  onChange?(checked: boolean): void;
}

export function Checkbox(props: ToggleProps) {
  return <Toggle kind="checkbox" {...props} />;
}

/** Those of one group share a `name`. */
export function Radio(props: ToggleProps) {
  return <Toggle kind="radio" {...props} />;
}

export function Switch(props: ToggleProps) {
  return <Toggle kind="switch" role="switch" aria-checked={props.checked} {...props} />;
}

function Toggle({
  kind,
  label,
  hint,
  onChange,
  className,
  ...rest
}: ToggleProps & { kind: 'checkbox' | 'radio' | 'switch' }) {
  const id = useId();
  const row = useRowLabel(label, rest);
  const input = (
    <input
      type={kind === 'radio' ? 'radio' : 'checkbox'}
      className={classes(styles[kind], !label && className)}
      onChange={(event) => onChange?.(event.target.checked)}
      {...(label && hint ? { 'aria-labelledby': `${id}-label`, 'aria-describedby': `${id}-hint` } : row)}
      {...rest}
    />
  );
  if (!label) return input;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is `input`.
    <label className={classes(styles.labelled, className)}>
      {input}
      <span>
        <span id={`${id}-label`} className={hint ? 'label' : undefined}>
          {label}
        </span>
        {hint && (
          <span id={`${id}-hint`} className="hint">
            {hint}
          </span>
        )}
      </span>
    </label>
  );
}
