// The world model refuses or repairs calls that cannot work in the workspace as it was last seen. It only spares the
// model a failure, so when it fails itself, the call goes on.

import type { ApiToolCall, EventType, Fields } from '#bridge';
import { asString, cutText, errorMessage, isRecord, parseJson } from '#services/base';
import { trace } from '#services/db';
import { recordEvent } from '#services/event-log';
import { readSettings } from '#services/settings';
import {
  batchNotExecutedResult,
  checkSearchRedundancy,
  isWorldModelTurnDowngraded,
  modeAtLeast,
  recordInterventionAndMaybeDowngrade,
  repairToolCall,
  resolveWorldModelConfig,
  rollforwardCalls,
  type TaskWorkspace,
  validateArgs,
  verdictToolResult,
  type WorldModelVerdict,
} from '#services/verification';
import { type CallingTurn, type CheckedCall, type GateAnswer, type ToolCallResolution, taskWorkspaceOf } from './call';

interface Subject {
  callId: string;
  toolName: string;
}

/** The answers to all calls, when one of them would fail after those before it. Then none of them runs. */
export function refuseBatch(calls: ApiToolCall[], turn: CallingTurn): ToolCallResolution[] | undefined {
  const { conversationId } = turn;
  const batchSize = calls.length;
  try {
    // A single call has none before it that could spoil it, so its own gate is enough.
    if (batchSize < 2 || !isChecking(turn)) return undefined;
    // This runs before the arguments are checked, so the text may be anything the model wrote.
    // What does not parse to an object is passed on as null, and keeps its place so that the
    // indexes still match `calls`.
    const planned = calls.map(({ function: { name, arguments: text } }) => {
      const args = parseJson(text);
      return { toolName: name, args: isRecord(args) ? args : null };
    });
    const rolled = rollforwardCalls(planned, taskWorkspaceOf(turn));
    // The first call is left to its own gate, which may repair it.
    if (rolled.ok || rolled.firstViolation.index === 0) return undefined;

    // The index counts from 0. When the first call deletes a file and the second updates it, the
    // index is 1: the second call gets the verdict, and the first is told that the batch did not
    // run.
    const { index, toolName, verdict } = rolled.firstViolation;
    const subject = { callId: calls[index]?.id ?? '', toolName };
    const facts = { batch: true, batchSize, violationIndex: index, ...verdictFacts(verdict) };
    report('world_model.verdict', subject, facts, turn);
    trace('resolveToolCallWindows.rollforward-blocked', {
      conversationId,
      batchSize,
      violationIndex: index,
      tool: toolName,
    });
    // However many calls are held back, the batch counts as one intervention, booked on the call
    // that would fail.
    countIntervention(subject, turn);
    return calls.map(({ id }, position) => ({
      callId: id,
      result: position === index ? verdictToolResult(toolName, verdict) : batchNotExecutedResult(index, toolName),
    }));
  } catch (error) {
    trace('resolveToolCallWindows.rollforward-failed', { conversationId, error: cutText(errorMessage(error), 200) });
    return undefined;
  }
}

/**
 * Answers the arguments to run with, or a refusal. It is asked before `runCall`, so a refused call
 * gets no start event, no approval and no audit row, and a repaired one shows its new arguments in
 * all of them.
 */
export function gateCall(call: CheckedCall, turn: CallingTurn): GateAnswer {
  const subject = { callId: call.id, toolName: call.tool.id };
  try {
    return (isChecking(turn) && intervene(subject, call.args, turn)) || { args: call.args };
  } catch (error) {
    const about = { ...subject, conversationId: turn.conversationId };
    trace('resolveToolCall.world-model-gate-failed', { ...about, error: cutText(errorMessage(error), 200) });
    return { args: call.args };
  }
}

/** Nothing when the call may go on as it is. */
function intervene(subject: Subject, args: Fields, turn: CallingTurn): GateAnswer | undefined {
  const task = taskWorkspaceOf(turn);
  const { callId, toolName } = subject;
  const search =
    toolName === 'shell_command' ? checkSearchRedundancy(task, String(args.command), asString(args.cwd)) : undefined;
  // A repeated search is refused outright, with no attempt at repair. It counts as an intervention
  // but is not reported as a verdict.
  if (search?.redundant) {
    trace('resolveToolCall.redundant-search', { callId, conversationId: turn.conversationId });
    countIntervention(subject, turn);
    return { refusal: search.message };
  }

  const verdict = validateArgs(toolName, args, task);
  if (verdict.applicable) return undefined;
  // The repair is tried first, and its undefined means that it is switched off or found no way,
  // which leaves the refusal. Either answer uses up one intervention.
  const answer = repair(subject, args, task, turn) ?? refuse(subject, verdict, turn);
  countIntervention(subject, turn);
  return answer;
}

function repair(subject: Subject, args: Fields, task: TaskWorkspace, turn: CallingTurn): GateAnswer | undefined {
  const { conversationId } = turn;
  const { mode, repairBudget } = config();
  // The budget has two uses: 0 or less switches repairs off here, and `countIntervention` passes
  // the same number on as the limit for a turn. Refusals count against it too.
  if (!modeAtLeast(mode, 'repair') || repairBudget <= 0) return undefined;
  const repaired = repairToolCall(subject.toolName, args, task);
  if (repaired.outcome !== 'repaired') return undefined;

  const { notes: edits, editsUsed } = repaired;
  report('world_model.repair', subject, { edits, editsUsed }, turn);
  trace('resolveToolCall.world-model-repaired', { ...subject, conversationId, edits: edits.map(({ kind }) => kind) });
  const details = edits.map(({ detail }) => detail).join('; ');
  // The caller runs these arguments without checking them against the tool's schema again. The
  // note travels beside the result, because the call that ran is no longer the one the model
  // wrote.
  return { args: repaired.args, note: `World model auto-corrected this call before running it: ${details}.` };
}

function refuse(subject: Subject, verdict: WorldModelVerdict, turn: CallingTurn): GateAnswer {
  const { conversationId } = turn;
  const facts = verdictFacts(verdict);
  report('world_model.verdict', subject, facts, turn);
  trace('resolveToolCall.world-model-verdict', { ...subject, conversationId, violations: facts.violationKinds });
  return { refusal: verdictToolResult(subject.toolName, verdict) };
}

/**
 * The settings are asked for at each use and not kept for the turn, so a change can take effect
 * between two calls.
 */
function config() {
  return resolveWorldModelConfig(readSettings());
}

/**
 * `verify` is the lowest mode that checks at all. `repair` ranks above it and therefore passes
 * here too.
 */
function isChecking({ conversationId }: CallingTurn): boolean {
  return modeAtLeast(config().mode, 'verify') && !isWorldModelTurnDowngraded(conversationId);
}

/** A turn that has used up its budget of interventions goes on unchecked. */
function countIntervention({ callId, toolName }: Subject, { conversationId, correlationId }: CallingTurn): void {
  recordInterventionAndMaybeDowngrade(conversationId, config().repairBudget, callId, toolName, correlationId);
}

function verdictFacts({ violations }: WorldModelVerdict) {
  // A violation without a path adds nothing, so this list can be shorter than the kinds. Two
  // violations of which one has a path give two kinds and one path, and the positions do not
  // correspond.
  const paths = violations.flatMap(({ path }) => path ?? []);
  return { violationKinds: violations.map(({ kind }) => kind), paths, blocked: true };
}

function report(type: EventType, { callId, toolName }: Subject, facts: Fields, turn: CallingTurn): void {
  recordEvent({
    type,
    actorKind: 'system',
    conversationId: turn.conversationId,
    correlationId: turn.correlationId,
    toolCallId: callId,
    entityKind: 'tool',
    entityId: toolName,
    payload: { tool: toolName, ...facts },
  });
}
