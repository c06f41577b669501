/*
 * Keeps automations in a table and translates between its rows and the Automation objects that the
 * handlers, the runner and the scheduler use. A trigger is stored as its kind, its JSON and a cron
 * text, and toAutomation puts it together again on the way out. Edits go through createAutomation
 * and updateAutomation, which also set the schedule, while the progress of runs is written through
 * saveProgress. The scheduler asks listDueAutomationIds for ids and then reads each automation
 * anew.
 */
import { randomUUID } from 'node:crypto';
import type { Automation, AutomationInput, AutomationPatch, AutomationTrigger } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { transaction } from '#services/db';
import { table } from '../store/table';
import {
  cronForTrigger,
  DEFAULT_RETRY_POLICY,
  legacyCronTrigger,
  parseAutomationTrigger,
  parseStoredAutomationTrigger,
  serializeAutomationTrigger,
} from '../triggers/parse';
import { initialNextRunAt } from '../triggers/times';

/**
 * One list feeds the columns, the GoalBinding type and the fields that an edit may write, so a
 * name added here reaches all three.
 */
const GOAL_FIELDS = [
  'goalId',
  'goalConversationId',
  'loopMaxIterations',
  'loopMaxWallclockMs',
  'loopTokenBudget',
] as const;
/**
 * The rowid settles the order of rows created in the same millisecond.
 */
const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC';

type GoalBinding = Partial<Pick<Automation, (typeof GOAL_FIELDS)[number]>>;
type Row = Omit<Automation, 'trigger' | 'enabled'> & {
  enabled: number;
  triggerKind: string;
  triggerConfigJson: string;
};

/** What the runner keeps on an automation. */
export type Progress = Partial<
  Pick<Automation, 'lastRunAt' | 'lastResult' | 'lastTriggerKey' | 'nextRunAt' | 'retryAttempt' | 'retryAt'>
> & {
  /** Switches the automation off. */
  disabledReason?: 'one-shot-completed' | 'one-shot-failed';
};

const automations = table<Row>('automations', [
  'id',
  'label',
  'cron',
  'prompt',
  'model',
  'enabled',
  'createdAt',
  'lastRunAt',
  'lastResult',
  'triggerKind',
  'triggerConfigJson',
  'nextRunAt',
  'lastTriggerKey',
  'retryAttempt',
  'retryAt',
  'disabledReason',
  ...GOAL_FIELDS,
]);

const reportedUnreadable = perRun(() => new Set<string>());

/** Its runs go with it. */
export const deleteAutomation = automations.remove;

export function getAutomation(id: string): Automation | null {
  const row = automations.get(id);
  return row && toAutomation(row);
}

export function listAutomations(): Automation[] {
  return automations.select(NEWEST_FIRST).map(toAutomation);
}

/** While a retry is pending, the next run does not count. */
export function listDueAutomationIds(now: number): string[] {
  // With retry_at 500 and next_run_at 200 a row is not due at 300. When both are null the
  // comparison yields null, and the row is left out.
  const clause = `WHERE enabled AND coalesce(retry_at, next_run_at) <= ? ${NEWEST_FIRST}`;
  return automations.select(clause, now).map(({ id }) => id);
}

export function createAutomation(input: AutomationInput & GoalBinding): Automation {
  const trigger = input.trigger ? parseAutomationTrigger(input.trigger) : legacyCronTrigger(input.cron);
  const createdAt = Date.now();
  const row = automations.insert({
    ...editableFields(input),
    ...triggerFields(trigger, input.cron),
    id: randomUUID(),
    createdAt,
    nextRunAt: initialNextRunAt(trigger, createdAt),
  });
  return toAutomation(row);
}

/** A new trigger or cron text starts the schedule afresh. Switching on or off leaves it as it is. */
export function updateAutomation(id: string, patch: AutomationPatch & GoalBinding): Automation | null {
  const stored = automations.get(id);
  if (!stored) return null;
  const newTrigger = triggerOfPatch(patch);
  // A new trigger spares the stored one from being parsed, which is how a row with an unreadable
  // trigger can be mended; without one the parse throws.
  const trigger = newTrigger ?? parseStoredAutomationTrigger(stored.triggerConfigJson, stored.cron);
  // The patch holds a boolean and the row a number, hence the 1 or 0 below. A row that stays off
  // keeps its reason, such as one-shot-completed; switching on clears it.
  const enabled = patch.enabled ?? stored.enabled;
  // A null label or prompt becomes undefined and so keeps the stored text, while a null model
  // passes through and is written.
  const row = automations.update(id, {
    ...editableFields({ ...patch, label: patch.label ?? undefined, prompt: patch.prompt ?? undefined }),
    ...triggerFields(trigger, patch.cron ?? stored.cron),
    ...(newTrigger && { nextRunAt: initialNextRunAt(newTrigger, Date.now()), retryAttempt: 0, retryAt: null }),
    enabled: enabled ? 1 : 0,
    disabledReason: enabled ? null : (stored.disabledReason ?? 'disabled'),
  });
  return row && toAutomation(row);
}

/** Writes these fields and no others, so it undoes no edit that was saved meanwhile. */
export function saveProgress(id: string, progress: Progress): void {
  automations.update(id, { ...progress, ...(progress.disabledReason && { enabled: 0 }) });
}

/** Gives a next run to the enabled automations that wait for nothing. */
export function initializeAutomationNextRuns(now: number): void {
  transaction(() => {
    const idle = automations.select('WHERE enabled AND next_run_at IS NULL AND retry_at IS NULL').map(toAutomation);
    for (const { id, enabled, trigger } of idle) {
      // For a row with an unreadable trigger, toAutomation answers off although the column says
      // on, and such a row gets no next run.
      if (enabled) saveProgress(id, { nextRunAt: initialNextRunAt(trigger, now) });
    }
  });
}

function triggerOfPatch({ trigger, cron }: AutomationPatch): AutomationTrigger | undefined {
  if (trigger !== undefined) return parseAutomationTrigger(trigger);
  return cron === undefined ? undefined : legacyCronTrigger(cron);
}

function editableFields(input: AutomationPatch & GoalBinding): Partial<Row> {
  // Undefined means not given and leaves the column alone; null counts as given, so it can clear a
  // ceiling.
  const given = (['label', 'prompt', 'model', ...GOAL_FIELDS] as const).filter((field) => input[field] !== undefined);
  return Object.fromEntries(given.map((field) => [field, input[field]]));
}

function triggerFields(trigger: AutomationTrigger, cron: string | undefined): Partial<Row> {
  return {
    cron: cronForTrigger(trigger, cron ?? ''),
    triggerKind: trigger.kind,
    triggerConfigJson: serializeAutomationTrigger(trigger),
  };
}

/** A row whose trigger cannot be read counts as switched off. It can be deleted, or given a new trigger. */
function toAutomation({ triggerKind, triggerConfigJson, ...row }: Row): Automation {
  try {
    return { ...row, enabled: row.enabled !== 0, trigger: parseStoredAutomationTrigger(triggerConfigJson, row.cron) };
  } catch (error) {
    if (!reportedUnreadable().has(row.id)) {
      console.warn(`[automations] skipping ${row.id}, whose trigger cannot be read:`, errorMessage(error));
      reportedUnreadable().add(row.id);
    }
    // This trigger exists in the returned object alone; the stored JSON and the enabled column
    // stay as they were.
    const trigger = { kind: 'schedule', cron: row.cron, ...DEFAULT_RETRY_POLICY } as const;
    return { ...row, enabled: false, disabledReason: 'disabled', trigger };
  }
}
