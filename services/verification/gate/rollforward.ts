import { asString, type Fields } from '#bridge';
import { isMutatingDescriptor, toolRegistry } from '#services/tools';
import { changesDirectory, isKnownReadOnly } from '../world-model/commands';
import type { TaskWorkspace } from '../world-model/paths';
import { type Overlay, validateArgs } from './validate';
import type { WorldModelVerdict } from './verdict';

interface PlannedCall {
  toolName: string;
  /** Null when they are no JSON object. */
  args: Fields | null;
}

type RollforwardResult =
  { ok: true } | { ok: false; firstViolation: { index: number; toolName: string; verdict: WorldModelVerdict } };

/** Tests each call against the workspace as the calls before it would leave it, for as long as that can be told. */
export function rollforwardCalls(calls: PlannedCall[], task: TaskWorkspace): RollforwardResult {
  const overlay: Overlay = new Map();
  for (const [index, { toolName, args }] of calls.entries()) {
    if (!args) continue;
    const verdict = validateArgs(toolName, args, task, overlay);
    if (!verdict.applicable) return { ok: false, firstViolation: { index, toolName, verdict } };
    if (!isForeseeable(toolName, args)) break;
  }
  return { ok: true };
}

function isForeseeable(toolName: string, args: Fields): boolean {
  if (toolName === 'apply_patch') return true;
  if (toolName !== 'shell_command') return !isMutatingDescriptor(toolRegistry.getById(toolName));
  const command = asString(args.command) ?? '';
  return isKnownReadOnly(command) && !changesDirectory(command);
}
