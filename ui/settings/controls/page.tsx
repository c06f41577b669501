import type { ComponentProps, ReactNode } from 'react';
import { SettingRow, Switch } from '#ui/kit';
import styles from './page.module.css';

interface SettingsPageProps {
  title: string;
  description?: ReactNode;
  /** Stands at the far end of the title's line. */
  actions?: ReactNode;
  children?: ReactNode;
}

/** The root of every page: its heading, then its sections. */
export function SettingsPage({ title, description, actions, children }: SettingsPageProps) {
  return (
    <div className={styles.page}>
      <header className="stack" data-gap="6">
        <div className="inline wrap">
          <h2 className={styles.title}>{title}</h2>
          {actions}
        </div>
        {description && <p className="hint">{description}</p>}
      </header>
      {children}
    </div>
  );
}

/** Fields side by side, for as many as there is room. */
export function FieldGrid({ children }: { children: ReactNode }) {
  return <div className={styles.fieldGrid}>{children}</div>;
}

/** A row of a `SettingsSection`. A click anywhere on it works the switch. */
export function SwitchRow({ label, hint, ...toggle }: ComponentProps<typeof Switch>) {
  return (
    <SettingRow label={label} hint={hint} className={styles.switchRow}>
      <Switch {...toggle} />
    </SettingRow>
  );
}
