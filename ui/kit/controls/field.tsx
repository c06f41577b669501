import type { LucideIcon } from 'lucide-react';
import { type AriaAttributes, type ComponentProps, type ReactNode, useId, type WheelEvent } from 'react';
import { classes, type Tone } from '../styling';
import styles from './field.module.css';
import { Caret, Icon } from './icon';
import { useRowLabel } from './row-label';

interface FieldProps {
  /** Stands above the box. Without it, give `aria-label` or put the field in a `SettingRow`. */
  label?: ReactNode;
  hint?: ReactNode;
  /** Stands below the box and marks the value as invalid. */
  error?: ReactNode;
  /** No box until the field is hovered or focused. */
  variant?: 'quiet';
  /** Colours the border and the text, for a value that is a state. */
  tone?: Tone;
  mono?: boolean;
  /** For a text area: it grows into the free height of a flex column. */
  fill?: boolean;
  width?: number | string;
  className?: string;
}

type Native<Tag extends 'input' | 'textarea' | 'select'> = Omit<ComponentProps<Tag>, 'onChange' | 'width'> & FieldProps;

/** Parts the props into the attributes of the native control and the box with its texts that goes around it. */
function useField<Props extends FieldProps & AriaAttributes & { id?: string }>(props: Props) {
  const { label, hint, error, variant, tone, mono, fill, width, className, ...native } = props;
  const ownId = useId();
  const row = useRowLabel(label, native);
  const id = native.id ?? row?.id ?? ownId;
  const [hintId, errorId] = [`${ownId}-hint`, `${ownId}-error`];
  const descriptions = [row?.['aria-describedby'], hint && hintId, error && errorId].filter(Boolean).join(' ');

  const control = {
    'aria-invalid': error ? true : undefined,
    'aria-describedby': descriptions || undefined,
    ...native,
    id,
  };
  const surround = (content: ReactNode) => (
    <div className={classes(styles.labelled, className)} style={{ width }} data-fill={fill || undefined}>
      {label && (
        <label className="label" htmlFor={id}>
          {label}
        </label>
      )}
      <div className={styles.field} data-variant={variant} data-tone={tone} data-mono={mono || undefined}>
        {content}
      </div>
      {hint && (
        <p id={hintId} className="hint">
          {hint}
        </p>
      )}
      {error && (
        <p id={errorId} role="alert" className="hint toned" data-tone="error">
          {error}
        </p>
      )}
    </div>
  );
  return { control, surround };
}

interface TextFieldProps extends Native<'input'> {
  icon?: LucideIcon;
  /** Stands in the box after the text: a unit, or a small button. */
  trailing?: ReactNode;
  onChange?(value: string): void;
}

export function TextField({ icon, trailing, onChange, ...props }: TextFieldProps) {
  const { control, surround } = useField(props);
  return surround(
    <>
      {icon && <Icon icon={icon} size="sm" />}
      <input
        // The browser must neither fill in a key nor remember what was typed.
        autoComplete={props.type === 'password' ? 'new-password' : 'off'}
        spellCheck={false}
        onWheel={props.type === 'number' ? keepNumber : undefined}
        onChange={(event) => onChange?.(event.target.value)}
        {...control}
      />
      {trailing}
    </>,
  );
}

/** The wheel steps a focused number field, unless the field is read-only at that moment. */
function keepNumber({ currentTarget: input }: WheelEvent<HTMLInputElement>): void {
  if (input.readOnly) return;
  input.readOnly = true;
  setTimeout(() => {
    input.readOnly = false;
  });
}

export function TextArea({ onChange, ...props }: Native<'textarea'> & { onChange?(value: string): void }) {
  const { control, surround } = useField(props);
  return surround(
    <textarea rows={3} spellCheck={!props.mono} onChange={(event) => onChange?.(event.target.value)} {...control} />,
  );
}

export interface Option<Value extends string = string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

interface SelectProps<Value extends string> extends Native<'select'> {
  value?: Value;
  /** Children, such as groups of options, follow these. */
  options?: readonly Option<Value>[];
  onChange?(value: Value): void;
}

export function Select<Value extends string>({ options, onChange, children, ...props }: SelectProps<Value>) {
  const { control, surround } = useField(props);
  return surround(
    <>
      <select onChange={(event) => onChange?.(event.target.value as Value)} {...control}>
        {options?.map(({ value, label, disabled }) => (
          <option key={value} value={value} disabled={disabled}>
            {label}
          </option>
        ))}
        {children}
      </select>
      <Caret />
    </>,
  );
}
