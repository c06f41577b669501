/*
 * Edits a draft of one automation and sends it as a new automation or as a patch. Every field
 * writes to the single `draft` state, and the chosen trigger kind decides which trigger field is
 * drawn. On submit, `send` turns the draft into a request with the helpers from the draft module,
 * and `save` closes the form on success or points to the trigger field if that cannot be sent.
 */
import { type FormEvent, useRef, useState } from 'react';
import { type Automation, DEFAULT_AUTOMATION_MODEL } from '#bridge';
import { Button, Card, Checkbox, type Option, Select, TextArea, TextField } from '#ui/kit';
import { useAutomationsStore } from '#ui/state';
import { FieldGrid, useAction } from '../controls';
import { CronEditor } from './cron-editor';
import { type AutomationDraft, draftOf, emptyDraft, MIN_INTERVAL_SECONDS, patchOf, timingOf } from './draft';

const KIND_OPTIONS: Option<AutomationDraft['triggerKind']>[] = [
  { value: 'schedule', label: 'Schedule' },
  { value: 'one_shot', label: 'Reminder (one shot)' },
  { value: 'event', label: 'Event' },
  { value: 'monitor', label: 'Monitor interval' },
];

/** `stored` is the automation as it was when the form opened; without it the form makes a new one. */
export function AutomationForm({ stored, onClose }: { stored?: Automation; onClose(): void }) {
  // Read once, on mounting: a later change of `stored` does not reach the draft, so the parent
  // must give a new key to start over.
  const [draft, setDraft] = useState(() => (stored ? draftOf(stored) : emptyDraft()));
  // Stays false until `CronEditor` reports, so a new schedule cannot be sent before its first
  // check. An edit that leaves the cron text alone does not depend on it.
  const [cronValid, setCronValid] = useState(false);
  // Shared by the trigger fields of all kinds. Just one of them is mounted at a time, so it points
  // at the one on screen.
  const triggerField = useRef<HTMLInputElement>(null);
  const action = useAction();
  const { label, prompt, model, triggerKind } = draft;

  // Builds on the draft of the current draw, so two calls in one event would lose the first; pass
  // all changed fields in one patch.
  const change = (patch: Partial<AutomationDraft>) => setDraft({ ...draft, ...patch });
  // Limited to the text fields, since the handler passes on a string.
  const bound = (field: Exclude<keyof AutomationDraft, 'enabled' | 'triggerKind'>) => ({
    value: draft[field],
    onChange: (text: string) => change({ [field]: text }),
  });

  /** Null when the trigger is not valid. */
  function send(): Promise<unknown> | null {
    const { create, update } = useAutomationsStore.getState();
    if (stored) {
      const patch = patchOf(draft, stored, cronValid);
      // A null patch is passed on without calling the store.
      return patch && update(stored.id, patch);
    }
    const trigger = timingOf(draft, cronValid);
    // An empty model becomes undefined here, while a patch uses null to clear a stored one.
    // `enabled` is not sent, as its checkbox is shown only for a stored automation.
    return trigger && create({ label: label.trim(), prompt, model: model.trim() || undefined, trigger });
  }

  function save(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    void action.run('save', async () => {
      // Null means nothing was sent, while a promise is truthy whatever it resolves to; hence the
      // two separate checks. If it resolves to something falsy, the form stays open with the draft
      // intact. The submit button skips the browser's own validation, so an interval of 29 seconds
      // gets as far as this and moves the focus.
      const saved = send();
      if (!saved) triggerField.current?.focus();
      else if (await saved) onClose();
    });
  }

  return (
    <Card
      as="form"
      aria-label={stored ? 'Edit automation' : 'New automation'}
      className="stack"
      data-gap="12"
      onSubmit={save}
    >
      <FieldGrid>
        <TextField label="Label" placeholder="Friendly name" autoFocus {...bound('label')} />
        <Select
          label="Trigger"
          options={KIND_OPTIONS}
          value={triggerKind}
          onChange={(kind) => change({ triggerKind: kind })}
        />
      </FieldGrid>
      {triggerKind === 'schedule' && <CronEditor ref={triggerField} onValidity={setCronValid} {...bound('cron')} />}
      {triggerKind === 'one_shot' && (
        <TextField
          ref={triggerField}
          type="datetime-local"
          label="Remind at"
          hint="A new time must lie in the future."
          {...bound('at')}
        />
      )}
      {triggerKind === 'event' && (
        <TextField
          ref={triggerField}
          label="Event name"
          mono
          placeholder="for example: repository.push"
          {...bound('eventName')}
        />
      )}
      {triggerKind === 'monitor' && (
        <TextField
          ref={triggerField}
          type="number"
          label="Every seconds"
          min={MIN_INTERVAL_SECONDS}
          hint={`At least ${MIN_INTERVAL_SECONDS}.`}
          {...bound('everySeconds')}
        />
      )}
      <TextField
        label="Model"
        mono
        placeholder={`(optional — defaults to ${DEFAULT_AUTOMATION_MODEL})`}
        {...bound('model')}
      />
      <TextArea label="Prompt" placeholder="Body sent to the model on each fire" {...bound('prompt')} />
      <div className="inline">
        {stored && <Checkbox label="Enabled" checked={draft.enabled} onChange={(enabled) => change({ enabled })} />}
        <Button className="push" onClick={onClose}>
          Cancel
        </Button>
        <Button
          type="submit"
          variant="primary"
          formNoValidate
          {...action.button('save', Boolean(label.trim() && prompt.trim()))}
        >
          {stored ? 'Save' : 'Create'}
        </Button>
      </div>
    </Card>
  );
}
