/*
 * Lets a model list, create, change, delete and run saved automations through tool calls.
 * Arguments pass through small checking helpers, whose errors name the tool, before anything is
 * written or run. One tool serves both creation and update, and the presence of an id decides
 * between them. Cron texts and triggers take the same path in both cases, and results go back as
 * JSON text. Listing is the one call that needs no approval.
 */
import type { Automation, AutomationPatch, AutomationTrigger, Fields } from '#bridge';
import { type NativeTool, nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { runAutomation } from '../automations/runner';
import { listAutomationRuns } from '../automations/runs';
import {
  createAutomation,
  deleteAutomation,
  getAutomation,
  listAutomations,
  updateAutomation,
} from '../automations/store';
import { cronError } from '../triggers/cron';
import { parseAutomationTrigger } from '../triggers/parse';

/**
 * The raw arguments of creation and update alike. `trigger` is loosened to plain fields because it
 * arrives with snake_case names and becomes an `AutomationTrigger` only in `parseToolTrigger`.
 */
interface UpdateArgs extends Omit<AutomationPatch, 'trigger'> {
  automation_id?: string;
  trigger?: Fields;
}

/**
 * Shared by the tools, and optional as it stands here: a tool that cannot do without the id lists
 * it as required in its own schema.
 */
const AUTOMATION_ID_SCHEMA = {
  automation_id: {
    type: 'string',
    description: 'The exact automation id, as returned by automation_list or automation_update.',
  },
};

/**
 * The schema demands `kind` alone and does not tie the other fields to a kind. A new snake_case
 * field must also be mapped in `parseToolTrigger`, or it reaches the parser under its snake_case
 * name only.
 */
const TRIGGER_SCHEMA = {
  description: 'A typed trigger configuration. Only the fields that are relevant to the selected kind are used.',
  ...objectSchema(
    {
      kind: { type: 'string', enum: ['one_shot', 'schedule', 'event', 'monitor'] },
      at: { type: 'number', description: 'one_shot: epoch milliseconds of the one run.' },
      cron: { type: 'string', description: 'schedule: five-field cron expression.' },
      every_seconds: { type: 'number', description: 'schedule or monitor: fixed interval, minimum 30.' },
      event_name: { type: 'string', description: 'event: exact named event to match.' },
      start_at: { type: 'number', description: 'schedule or monitor: optional epoch-ms anchor.' },
      max_attempts: { type: 'number', description: 'Bounded attempts per trigger occurrence.' },
      retry_delay_seconds: { type: 'number', description: 'Base retry delay in seconds.' },
    },
    ['kind'],
  ),
};

export const automationTools: NativeTool[] = [
  nativeTool<{ automation_id?: string }>(
    {
      name: 'automation_list',
      title: 'List automations',
      description: 'List the saved automations and their latest run result. With an id: that one and its recent runs.',
      inputSchema: objectSchema(AUTOMATION_ID_SCHEMA),
      risks: ['read'],
      requiresApproval: false,
      parallelizable: true,
      lazy: true,
    },
    ({ automation_id }) =>
      toJson(automation_id === undefined ? listAutomations() : withRuns(givenId('automation_list', automation_id))),
  ),
  nativeTool<UpdateArgs>(
    {
      name: 'automation_update',
      title: 'Create or update automation',
      description:
        'Create one automation when automation_id is omitted, or update one exact saved automation when it is given. Creation needs label, prompt, and cron or trigger. Only the declared fields are accepted.',
      inputSchema: objectSchema({
        ...AUTOMATION_ID_SCHEMA,
        label: { type: 'string', description: 'A human-readable label.' },
        cron: {
          type: 'string',
          description: 'Five-field cron expression: minute hour day-of-month month day-of-week.',
        },
        prompt: { type: 'string', description: 'The prompt that is sent when the automation runs.' },
        model: {
          type: ['string', 'null'],
          description: 'A saved model id; null restores the default automation model.',
        },
        enabled: { type: 'boolean', description: 'Whether scheduled execution is enabled.' },
        trigger: TRIGGER_SCHEMA,
      }),
      risks: ['write'],
      requiresApproval: true,
      lazy: true,
    },
    (args) => toJson(args.automation_id === undefined ? create(args) : update(args.automation_id, args)),
  ),
  nativeTool<{ automation_id: string }>(
    {
      name: 'automation_delete',
      title: 'Delete automation',
      description: 'Permanently delete one exact saved automation by its id.',
      inputSchema: objectSchema(AUTOMATION_ID_SCHEMA, ['automation_id']),
      risks: ['write', 'destructive'],
      requiresApproval: true,
      lazy: true,
    },
    ({ automation_id }) => {
      // Checked before the deletion, so that an unknown id ends in an error and not in `deleted:
      // true`. The id that is deleted and reported is the trimmed one.
      const automationId = existingId('automation_delete', automation_id);
      deleteAutomation(automationId);
      return JSON.stringify({ deleted: true, automationId });
    },
  ),
  nativeTool<{ automation_id: string }>(
    {
      name: 'automation_run_now',
      title: 'Run automation now',
      description:
        'Run one exact saved automation immediately through the existing runner, then return its updated record and latest run result.',
      inputSchema: objectSchema(AUTOMATION_ID_SCHEMA, ['automation_id']),
      risks: ['write', 'network'],
      requiresApproval: true,
      lazy: true,
    },
    async ({ automation_id }) => {
      const id = existingId('automation_run_now', automation_id);
      // The order of the two parts matters: `withRuns` is evaluated only after the run has been
      // awaited, so the record and the runs are read afterwards. If `runAutomation` rejects, the
      // tool call fails and neither is read.
      return toJson({ outcome: await runAutomation(id), ...withRuns(id) });
    },
  ),
];

function create(args: UpdateArgs): Automation {
  const label = required('automation_update', 'label', args.label);
  const prompt = required('automation_update', 'prompt', args.prompt);
  // A trigger takes precedence, and a cron given beside it is not even checked. With neither,
  // `validCron` throws that "cron" is required, so an automation is not created without a timing.
  const timing = args.trigger ? { trigger: parseToolTrigger(args.trigger) } : { cron: validCron(args.cron) };
  return createAutomation({ label, prompt, model: trimmedText(args.model) || null, ...timing });
}

/**
 * Leaves alone what is undefined and checks what is given. The patch is complete before the store
 * is called, so one bad field means that none of the others is written either.
 */
function update(automationId: string, { label, cron, prompt, model, enabled, trigger }: UpdateArgs): Automation | null {
  // A blank id is refused here and does not fall back to creation, because the caller tests for
  // undefined alone.
  const id = existingId('automation_update', givenId('automation_update', automationId));
  const patch: AutomationPatch = {};
  if (label !== undefined) patch.label = required('automation_update', 'label', label);
  if (cron !== undefined) patch.cron = validCron(cron);
  if (prompt !== undefined) patch.prompt = required('automation_update', 'prompt', prompt);
  // Null and blank text both become null, which the schema offers as the way back to the default
  // model. An omitted model stays out of the patch and so keeps its value.
  if (model !== undefined) patch.model = trimmedText(model) || null;
  if (enabled !== undefined) patch.enabled = enabled;
  if (trigger !== undefined) patch.trigger = parseToolTrigger(trigger);
  // Counts the named fields, not their values: `enabled: false` or a null model is an update,
  // while an id alone is an error.
  if (Object.keys(patch).length === 0) throw new Error('automation_update: supply at least one field to update.');
  return updateAutomation(id, patch);
}

function parseToolTrigger(trigger: Fields): AutomationTrigger {
  // The spread comes first, so one-word fields such as `kind`, `at` and `cron` pass unchanged, and
  // the renamed ones are laid over it. An `every_seconds` of 60 arrives as `everySeconds: 60`. A
  // caller's own `everySeconds` is overwritten, with undefined if `every_seconds` is missing.
  return parseAutomationTrigger({
    ...trigger,
    everySeconds: trigger.every_seconds,
    eventName: trigger.event_name,
    startAt: trigger.start_at,
    maxAttempts: trigger.max_attempts,
    retryDelaySeconds: trigger.retry_delay_seconds,
  });
}

/**
 * Answers the cleaned text, which is what gets stored. A missing or blank cron fails in
 * `required`, before the syntax is looked at.
 */
function validCron(value: string | undefined): string {
  const cron = required('automation_update', 'cron', value);
  const error = cronError(cron);
  if (error) throw new Error(`automation_update: invalid cron: ${error}`);
  return cron;
}

/** For an id that may be left out, but not blank. */
function givenId(tool: string, value: string): string {
  if (!value.trim()) throw new Error(`${tool}: "automation_id" must be a non-empty string.`);
  return value.trim();
}

/**
 * Answers the cleaned id, and callers must go on with that one: the raw argument may carry spaces
 * that were ignored in the lookup.
 */
function existingId(tool: string, value: string): string {
  const id = required(tool, 'automation_id', value);
  if (!getAutomation(id)) throw new Error(`${tool}: no automation with id "${id}".`);
  return id;
}

/**
 * Throws for missing and for blank text alike, so an update cannot empty a label or a prompt.
 */
function required(tool: string, field: string, value: string | undefined): string {
  const text = trimmedText(value);
  if (!text) throw new Error(`${tool}: "${field}" is required.`);
  return text;
}

/**
 * Reads both at the moment of the call and does not itself check that the id exists;
 * `automation_run_now` has done so beforehand.
 */
function withRuns(id: string): Fields {
  return { automation: getAutomation(id), runs: listAutomationRuns(id) };
}

function toJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
