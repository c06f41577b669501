// What the three columns are made of.

import { Search } from 'lucide-react';
import type { ReactNode } from 'react';
import { counted, StateLine, TextField, Toolbar } from '#ui/kit';
import styles from './parts.module.css';

export function ColumnBody({ bar, children }: { bar: ReactNode; children: ReactNode }) {
  return (
    <>
      <Toolbar ruled className={styles.bar}>
        {bar}
      </Toolbar>
      <div className={styles.list}>{children}</div>
    </>
  );
}

interface FilterFieldProps {
  noun: string;
  count: number;
  value: string;
  onChange(value: string): void;
}

export function FilterField({ noun, count, ...field }: FilterFieldProps) {
  const placeholder = `Filter ${counted(count, noun)}…`;
  return (
    <TextField
      className={styles.filter}
      icon={Search}
      aria-label={`Filter ${noun}s`}
      placeholder={placeholder}
      {...field}
    />
  );
}

interface NoRowsProps {
  error?: string | null;
  onRetry(): void;
  children: string;
}

/** Stands in place of an empty list. One that could not be read must not pass for empty. */
export function NoRows({ error, onRetry, children }: NoRowsProps) {
  if (!error) return <StateLine fill>{children}</StateLine>;
  return (
    <StateLine fill state="error" onRetry={onRetry}>
      {error}
    </StateLine>
  );
}

/** A row with a switch before it. */
export function SwitchedRow({ children }: { children: ReactNode }) {
  return <li className={styles.switchedRow}>{children}</li>;
}
