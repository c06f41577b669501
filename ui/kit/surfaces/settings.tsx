import { type ReactNode, useId } from 'react';
import { RowLabel } from '../controls/row-label';
import { classes } from '../styling';
import { Card } from './card';
import styles from './settings.module.css';

interface SettingsSectionProps {
  title?: ReactNode;
  description?: ReactNode;
  /** Stands at the far end of the title's line. */
  actions?: ReactNode;
  /** The children are cards or a list of their own. Otherwise each is a row of one card. */
  bare?: boolean;
  className?: string;
  children: ReactNode;
}

export function SettingsSection({ title, description, actions, bare, className, children }: SettingsSectionProps) {
  return (
    <section className={classes(styles.section, className)}>
      {title && (
        <div className="inline">
          <h3 className={classes('grow', styles.heading)}>{title}</h3>
          {actions}
        </div>
      )}
      {description && <p className="hint">{description}</p>}
      {bare ? (
        children
      ) : (
        <Card density="flush" className={styles.rows}>
          {children}
        </Card>
      )}
    </section>
  );
}

interface SettingRowProps {
  label: ReactNode;
  hint?: ReactNode;
  /** The control stands under the label and over the hint, in place of beside them. */
  stacked?: boolean;
  /** Stands at the far end of the label's line, such as a link that resets the value. */
  action?: ReactNode;
  className?: string;
  /** A field or toggle without a name of its own takes the row's label and hint. */
  children?: ReactNode;
}

export function SettingRow({ label, hint, stacked, action, className, children }: SettingRowProps) {
  const id = useId();
  const hintId = hint ? `${id}-hint` : undefined;
  const help = hint && (
    <div id={hintId} className="hint break">
      {hint}
    </div>
  );
  const control = <RowLabel value={{ id, 'aria-describedby': hintId }}>{children}</RowLabel>;
  return (
    <div className={classes('stack', className)}>
      <div className="inline wrap">
        <div className={styles.text}>
          <label className="label" htmlFor={id}>
            {label}
          </label>
          {!stacked && help}
        </div>
        {action}
        {!stacked && control}
      </div>
      {stacked && control}
      {stacked && help}
    </div>
  );
}
