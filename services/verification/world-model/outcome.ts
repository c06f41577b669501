import { asString, cutText, errorMessage, type Fields } from '#bridge';
import { trace } from '#services/db';
import { readSettings } from '#services/settings';
import { isMutatingDescriptor, parsePatch, toolRegistry } from '#services/tools';
import { resolveWorldModelConfig } from './config';
import { expireSearches, recordPatchOutcome, recordShellOutcome } from './observations';
import { shellDirectory, type TaskWorkspace } from './paths';
import { recordSearchCommandOutcome } from './searches';

/** How a search without a match ends. A wrong option, a missing folder and a time-out all end otherwise. */
const SILENT_EXIT_1 = /^Exit: 1 · Duration: \d+ms\n.*\n--- stdout ---\n\(empty\)\n--- stderr ---\n\(empty\)$/s;

interface CallOutcome {
  toolName: string;
  args: Fields;
  result: string;
  status: 'done' | 'error';
}

/** Learns from a call that has run. It never throws. */
export function recordWorldModelOutcome(task: TaskWorkspace, outcome: CallOutcome): void {
  const { toolName, args, status } = outcome;
  try {
    if (resolveWorldModelConfig(readSettings()).mode === 'off') return;
    if (toolName === 'shell_command') recordCommand(task, outcome);
    else if (status !== 'done') return;
    else if (toolName === 'apply_patch') recordPatchOutcome(task, parsePatch(args.patch));
    else if (isMutatingDescriptor(toolRegistry.getById(toolName))) expireSearches(task.conversationId);
  } catch (error) {
    trace('worldModel.outcome-failed', { toolName, error: cutText(errorMessage(error), 200) });
  }
}

function recordCommand(task: TaskWorkspace, { args, result, status }: CallOutcome): void {
  const command = asString(args.command);
  // A leading `cd` has moved the conversation by now, and that is where the rest of the command ran.
  const directory = shellDirectory(task, asString(args.cwd));
  if (!command || !directory) return;
  const succeeded = status === 'done';
  recordShellOutcome(task, command, succeeded, directory);
  if (succeeded || SILENT_EXIT_1.test(result)) recordSearchCommandOutcome(task, command, succeeded, directory);
}
