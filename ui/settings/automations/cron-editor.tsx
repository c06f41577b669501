/*
 * Edits a cron expression as free text or from a preset, and shows what the back end makes of it.
 * Each change of `value` schedules a check through the store; the answer sets the status line and
 * goes to the parent through `onValidity`. The expression itself stays with the parent.
 */
import { type Ref, useEffect, useState } from 'react';
import type { CronValidation } from '#bridge';
import { formatTimestamp, Select, TextField } from '#ui/kit';
import { useAutomationsStore } from '#ui/state';
import styles from './automations.module.css';

/**
 * Every keystroke restarts this wait, so the back end is asked only after a pause in typing.
 */
const VALIDATION_DELAY_MS = 150;

/**
 * The select is held at the empty value, so it springs back to the first entry after each choice
 * and the same preset can be picked again.
 */
const PRESETS = [
  { label: 'Presets…', value: '' },
  { label: 'Every 5 min', value: '*/5 * * * *' },
  { label: 'Every hour', value: '0 * * * *' },
  { label: 'Daily 09:00', value: '0 9 * * *' },
  { label: 'Weekdays 09:00', value: '0 9 * * 1-5' },
  { label: 'Midnight', value: '0 0 * * *' },
];

interface CronEditorProps {
  value: string;
  onChange(expression: string): void;
  /** Its identity must be stable. */
  onValidity(valid: boolean): void;
  ref?: Ref<HTMLInputElement>;
}

export function CronEditor({ value, onChange, onValidity, ref }: CronEditorProps) {
  const [validation, setValidation] = useState<CronValidation>();

  useEffect(() => {
    // Clearing the timer cannot stop a check that is already under way. The flag discards its late
    // answer, which would otherwise describe an older text.
    let current = true;
    const timer = setTimeout(async () => {
      const answer = await useAutomationsStore.getState().validateCron(value);
      if (!current) return;
      setValidation(answer);
      onValidity(answer.valid);
    }, VALIDATION_DELAY_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [value, onValidity]);

  // Before the first answer nothing counts as failed, so a fresh field is not marked invalid.
  const failed = validation?.valid === false;
  return (
    <div className="stack" data-gap="4">
      <div className={`inline ${styles.cron}`}>
        <TextField
          ref={ref}
          className="grow"
          label="Cron"
          mono
          placeholder="*/5 * * * *"
          aria-invalid={failed}
          value={value}
          onChange={onChange}
        />
        <Select aria-label="Cron presets" width={144} options={PRESETS} value="" onChange={onChange} />
      </div>
      <p role="status" className={failed ? 'hint break toned' : 'hint'} data-tone={failed ? 'error' : undefined}>
        {statusOf(validation)}
      </p>
    </div>
  );
}

function statusOf(validation: CronValidation | undefined): string {
  // Covers both no answer yet and a rejection without a message.
  if (!validation?.valid) return validation?.error || 'Type a cron expression';
  const { description, nextFireAt } = validation;
  return (description ?? 'Valid cron expression') + (nextFireAt ? ` · next fire ${formatTimestamp(nextFireAt)}` : '');
}
