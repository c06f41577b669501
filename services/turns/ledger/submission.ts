/*
 * Turns an unknown value into a `Submission` with every key present, or throws at the first fault.
 * Unknown keys are looked for before any value is read; the values then go through their checks in
 * a fixed order, which decides the fault that is reported. The list of allowed keys also defines
 * the type and the comparison that recognises a retry, so a key added there takes part in all
 * three.
 */
import type { FollowUp, FollowUpActor } from '#bridge';
import { isRecord } from '#services/base';
import { validateTurnInputItems } from './input';
import { invalidInput, Refusal, requireId, unknownKey } from './refusal';

const FOLLOW_UP_KEYS = [
  'conversationId',
  'deliveryMode',
  'input',
  'expectedTurnId',
  'clientUserMessageId',
  'actor',
  'sourceConversationId',
  'sourceTaskId',
  'targetAgentRunId',
] as const;

/** A steer runs within its turn, and a queued follow-up with the model and skills of the turn before it. */
const SETTINGS_OVERRIDE_KEYS = [
  'model',
  'workspace',
  'workspacePath',
  'approvalMode',
  'sandbox',
  'sandboxMode',
  'skillIds',
  'activeSkillIds',
  'turnKind',
];

/** The part of a follow-up that its submitter decides. */
export type Submission = Pick<FollowUp, (typeof FOLLOW_UP_KEYS)[number]>;

/** Throws a `Refusal` for the first fault. */
export function validateFollowUpSubmission(raw: unknown): Submission {
  if (!isRecord(raw)) throw invalidInput('follow-up submission must be an object');
  const field = unknownKey(raw, FOLLOW_UP_KEYS);
  if (field !== undefined) {
    // A known setting gets its own reason, so `model` is reported as an override and `other` as an
    // unsupported field.
    throw SETTINGS_OVERRIDE_KEYS.includes(field)
      ? new Refusal('settingsOverride', `follow-up submissions cannot override ${field}`, { field })
      : invalidInput(`unsupported follow-up field: ${field}`, field);
  }
  const conversationId = requireId(raw.conversationId, 'conversationId');
  const { deliveryMode } = raw;
  if (deliveryMode !== 'steer' && deliveryMode !== 'queue') {
    throw invalidInput('deliveryMode must be steer or queue', 'deliveryMode');
  }
  const input = validateTurnInputItems(raw.input);
  // A queued follow-up must leave the key out altogether: null is refused as well, although null
  // is what the result then holds.
  if (deliveryMode === 'queue' && raw.expectedTurnId !== undefined) {
    throw invalidInput('Queue cannot target an active turn', 'expectedTurnId');
  }
  // A key that was left out becomes null, while an explicit null goes to `requireId` like any
  // other value.
  const optionalId = (key: string) => (raw[key] === undefined ? null : requireId(raw[key], key));
  // The properties are evaluated from top to bottom, so their order decides which of several
  // faults is thrown.
  return {
    conversationId,
    deliveryMode,
    input,
    expectedTurnId:
      deliveryMode === 'steer'
        ? requireId(raw.expectedTurnId, 'expectedTurnId', 'Steer requires expectedTurnId')
        : null,
    clientUserMessageId: optionalId('clientUserMessageId'),
    actor: validateActor(raw.actor),
    sourceConversationId: optionalId('sourceConversationId'),
    sourceTaskId: optionalId('sourceTaskId'),
    targetAgentRunId: optionalId('targetAgentRunId'),
  };
}

/**
 * The default stands in for undefined alone, so a null actor is refused.
 */
function validateActor(actor: unknown = 'user'): FollowUpActor {
  if (actor === 'user' || actor === 'model' || actor === 'system') return actor;
  throw invalidInput('actor is not supported', 'actor');
}

/** Whether the submission is a retry of the one that made this follow-up. */
export function requestMatchesRecord(submission: Submission, followUp: FollowUp): boolean {
  // The values are compared as JSON text because `input` is an array of objects, which `===` would
  // compare by identity. Key order inside an item therefore counts: the same fields in another
  // order make a different request.
  return FOLLOW_UP_KEYS.every((key) => JSON.stringify(submission[key]) === JSON.stringify(followUp[key]));
}
