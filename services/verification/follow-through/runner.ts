// A model wrote the commands of a goal, from a prompt that may hold anything. So each needs the same consent as if
// the model had called the shell with it.

import { randomUUID } from 'node:crypto';
import { isPlanModeActive } from '#services/conversations';
import { executeShellCommand, shellCommandTool } from '#services/exec';
import { fireHooks, inspectShellCommand, permissionsService, policyWorkspace } from '#services/tools';
import { checkApprovalsOfTurn } from '../world-model/budget';
import type { TaskWorkspace } from '../world-model/paths';
import type { PredicateResult } from './predicates';

const COMMAND_TIMEOUT_MS = 120_000;

export type CommandOutcome = Omit<PredicateResult, 'predicate'>;
export type CommandRunner = (command: string) => Promise<CommandOutcome>;

export interface CheckedTurn extends TaskWorkspace {
  correlationId: string;
  signal: AbortSignal;
}

/**
 * For a command that gave no verdict. The flag keeps hasFailed from counting it, so the goal ends
 * up unchecked and not unmet.
 */
export function notChecked(detail: string): CommandOutcome {
  return { met: false, unchecked: true, detail };
}

export function makeShellCommandRunner(turn: CheckedTurn): CommandRunner {
  const { conversationId, workspaceRoot, signal } = turn;
  // Holds the answers by exact command text. A command that differs by one space is asked about
  // again.
  const approvals = checkApprovalsOfTurn(conversationId);
  return async (command) => {
    // Rejects instead of returning an outcome; the budgeted runner of the evaluation turns that
    // into an unchecked one.
    signal.throwIfAborted();
    const { verdict, reason } = await inspectShellCommand(command, 'auto', signal);
    // Refused without asking the user. Any other verdict than "safe" still goes to approval,
    // marked as dangerous.
    if (verdict === 'dangerous') return notChecked(`refused to run: ${reason}`);
    // Read for each command, as the mode can change during a turn, and before the approval, so
    // that nobody is asked about a command that would not run.
    if (isPlanModeActive(conversationId)) return notChecked('plan mode is active');
    // Tests with has, since a stored refusal is false and must count as an answer. Otherwise the
    // user would be asked again.
    if (!approvals.has(command)) approvals.set(command, await isApproved(command, verdict !== 'safe', turn));
    if (!approvals.get(command)) return notChecked('not approved');
    const call = { conversationId, toolName: shellCommandTool.descriptor.name, args: { command }, cwd: workspaceRoot };
    const { blocked, blockReason } = await fireHooks('preToolUse', call, signal);
    // The turn may have been aborted while the approval or the hooks were pending, and the command
    // must not start after that.
    signal.throwIfAborted();
    if (blocked) return notChecked(`blocked by hook: ${blockReason}`);

    // Without the conversation's id, the check neither starts in the task's directory nor moves it.
    const args = { command, timeout_ms: COMMAND_TIMEOUT_MS };
    const { timedOut, error, exitCode } = await executeShellCommand(args, workspaceRoot, undefined, signal);
    // A timeout counts as a failure, because the command did run. The goal becomes unmet.
    if (timedOut) return { met: false, detail: 'timed out' };
    // An error means there is no exit code to judge by, so the command stays unchecked. Without
    // one, exit 0 is met and exit 1 has failed.
    return error ? notChecked(`failed to run: ${error}`) : { met: exitCode === 0, detail: `exit ${exitCode}` };
  };
}

async function isApproved(command: string, dangerous: boolean, turn: CheckedTurn): Promise<boolean> {
  const { conversationId, correlationId, workspaceRoot, signal } = turn;
  const { id, name, providerId, providerKind, risks } = shellCommandTool.descriptor;
  const { decision } = await permissionsService.requestApprovalDetailed(
    {
      callId: `goal-check:${randomUUID()}`,
      toolId: id,
      name,
      serverId: providerId,
      providerKind,
      risks: dangerous ? [...risks, 'destructive'] : risks,
      args: { command },
      conversationId,
      correlationId,
      workspacePath: policyWorkspace({ conversationId, workspacePath: workspaceRoot }),
      ...(dangerous && { dangerous }),
    },
    signal,
  );
  // Whatever is not an explicit "allow" counts as a refusal.
  return decision === 'allow';
}
