// What the form holds, and what of it is sent.

import type { Automation, AutomationPatch, AutomationTiming } from '#bridge';

export const MIN_INTERVAL_SECONDS = 30;
const DEFAULT_INTERVAL_SECONDS = 300;
const HOUR_MS = 3_600_000;

/** It keeps the fields of every kind of trigger, so that switching back shows them again. */
export interface AutomationDraft {
  label: string;
  prompt: string;
  /** Empty for the default model. */
  model: string;
  enabled: boolean;
  triggerKind: AutomationTiming['kind'];
  cron: string;
  /** Local time, as "2030-01-31T09:00". */
  at: string;
  everySeconds: string;
  eventName: string;
}

const FIELD_OF_KIND = { schedule: 'cron', one_shot: 'at', event: 'eventName', monitor: 'everySeconds' } as const;

export function emptyDraft(): AutomationDraft {
  return {
    label: '',
    prompt: '',
    model: '',
    enabled: true,
    triggerKind: 'schedule',
    cron: '*/5 * * * *',
    at: localMinute(Date.now() + HOUR_MS),
    everySeconds: String(DEFAULT_INTERVAL_SECONDS),
    eventName: '',
  };
}

export function draftOf({ label, prompt, model, enabled, cron, trigger }: Automation): AutomationDraft {
  return {
    label,
    prompt,
    model: model ?? '',
    enabled,
    triggerKind: trigger.kind,
    cron: trigger.kind === 'schedule' ? (trigger.cron ?? '') : cron,
    at: trigger.kind === 'one_shot' ? localMinute(trigger.at) : '',
    everySeconds: String(('everySeconds' in trigger && trigger.everySeconds) || DEFAULT_INTERVAL_SECONDS),
    eventName: trigger.kind === 'event' ? trigger.eventName : '',
  };
}

/** Null when the field of the chosen kind holds nothing that could fire. Only the back end can judge a cron text. */
export function timingOf(draft: AutomationDraft, cronValid: boolean): AutomationTiming | null {
  const kind = draft.triggerKind;
  const at = new Date(draft.at).getTime();
  const eventName = draft.eventName.trim();
  const everySeconds = Number(draft.everySeconds);
  switch (kind) {
    case 'schedule':
      return cronValid ? { kind, cron: draft.cron } : null;
    case 'one_shot':
      return at > Date.now() ? { kind, at } : null;
    case 'event':
      return eventName ? { kind, eventName } : null;
    case 'monitor':
      return everySeconds >= MIN_INTERVAL_SECONDS ? { kind, everySeconds } : null;
  }
}

/**
 * A trigger in a patch starts the schedule afresh and drops a pending retry, so an untouched one is left out. So is an
 * untouched `enabled`: a reminder may have fired while the form was open. Null when the changed trigger is not valid.
 */
export function patchOf(draft: AutomationDraft, stored: Automation, cronValid: boolean): AutomationPatch | null {
  const opened = draftOf(stored);
  const patch = {
    label: draft.label.trim(),
    prompt: draft.prompt,
    model: draft.model.trim() || null,
    ...(draft.enabled !== opened.enabled && { enabled: draft.enabled }),
  };
  const field = FIELD_OF_KIND[draft.triggerKind];
  if (draft.triggerKind === opened.triggerKind && draft[field] === opened[field]) return patch;

  const timing = timingOf(draft, cronValid);
  const { maxAttempts, retryDelaySeconds } = stored.trigger;
  const anchor = 'startAt' in stored.trigger && { startAt: stored.trigger.startAt };
  return timing && { ...patch, trigger: { ...timing, ...anchor, maxAttempts, retryDelaySeconds } };
}

function localMinute(at: number): string {
  return new Date(at - new Date(at).getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}
