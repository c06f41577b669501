/*
 * Holds two building blocks of the storage page: a labelled status line, and a button that takes
 * its busy and disabled state from the shared storage action.
 */
import type { ComponentProps, ReactNode } from 'react';
import { Button, classes, type Tone } from '#ui/kit';
import styles from './storage.module.css';
import type { Storage } from './use-storage';

/**
 * The dash stands in for null and undefined only, so callers can pass a value that has not loaded
 * yet.
 */
export function StatusRow({ label, tone, children }: { label: string; tone?: Tone; children: ReactNode }) {
  return (
    <dl className={styles.statusRow}>
      <dt className="hint">{label}</dt>
      <dd className={classes('mono break', tone && 'toned')} data-tone={tone}>
        {children ?? '—'}
      </dd>
    </dl>
  );
}

interface ActionButtonProps extends ComponentProps<typeof Button> {
  storage: Storage;
  /** The label under which its action runs. */
  label: string;
  /**
   * Replaces the children while the action of this label runs; without it they stay.
   */
  busyText?: string;
}

export function ActionButton({ storage, label, busyText, disabled, children, ...button }: ActionButtonProps) {
  // `label` must equal the one given to `storage.run`, or the button would miss its own busy
  // state.
  const state = storage.action.button(label, !disabled);
  return (
    <Button size="sm" variant="secondary" {...state} {...button}>
      {(state.busy && busyText) || children}
    </Button>
  );
}
