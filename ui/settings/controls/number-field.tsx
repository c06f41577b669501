/*
 * A number input that keeps typed text as a draft and reports a number only when it is left or
 * Enter is pressed, and a settings row that adds a label, a unit and a reset link to it. The draft
 * hides `value` while it exists. A commit sends it through `rule`, reports what the rule accepts
 * and drops the draft, so the field shows `value` again.
 */
import { type ComponentProps, type KeyboardEvent, type ReactNode, useState } from 'react';
import { Link, SettingRow, TextField, takesKey } from '#ui/kit';
import type { NumberRule } from './number-rules';

interface NumberFieldProps<Value> extends Omit<ComponentProps<typeof TextField>, 'value' | 'onChange' | 'type'> {
  value: Value;
  rule: NumberRule<Value>;
  onCommit(value: Value): void;
}

/** Keeps what is typed until the field is left or Enter is pressed; only then does the rule correct it. */
export function NumberField<Value extends number | null = number>({
  value,
  rule,
  onCommit,
  ...field
}: NumberFieldProps<Value>) {
  const [draft, setDraft] = useState<string>();
  // An emptied field has the draft '', which `??` keeps, so the old number does not jump back
  // while typing.
  const text = draft ?? String(value ?? '');

  function commit() {
    // Number('') would be 0, so an empty field is passed as null and the rule decides what it
    // means.
    const typed = text === '' ? null : Number(text);
    const accepted = Number.isFinite(typed ?? 0) ? rule(typed) : undefined;
    if (accepted !== undefined) onCommit(accepted);
    // The draft goes even if nothing was accepted, which puts the stored number back in view.
    setDraft(undefined);
  }

  function commitOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || !takesKey(event)) return;
    event.preventDefault();
    commit();
  }

  return (
    <TextField type="number" value={text} onChange={setDraft} onBlur={commit} onKeyDown={commitOnEnter} {...field} />
  );
}

interface NumberRowProps
  extends Pick<NumberFieldProps<number>, 'value' | 'rule' | 'onCommit' | 'min' | 'max' | 'step'> {
  label: string;
  hint?: ReactNode;
  /** Stands beside the field. */
  unit?: string;
  /** Adds the link that stores this number. `resetUnit` follows it in the link's text. */
  resetTo?: number;
  resetUnit?: string;
}

export function NumberRow({ label, hint, unit, resetTo, resetUnit = '', min = 0, ...field }: NumberRowProps) {
  const resetText = `reset · ${resetTo}${resetUnit}`;
  // Compared with undefined, so that a reset to 0 still gets its link. The click calls `onCommit`
  // directly and does not pass through `rule`.
  const reset = resetTo !== undefined && (
    <Link size="sm" aria-label={`${resetText}, ${label}`} onClick={() => field.onCommit(resetTo)}>
      {resetText}
    </Link>
  );
  return (
    <SettingRow label={label} hint={hint} action={reset} stacked={Boolean(hint || reset)}>
      <div className="inline">
        <NumberField width={96} min={min} {...field} />
        {unit && <span className="hint">{unit}</span>}
      </div>
    </SettingRow>
  );
}
