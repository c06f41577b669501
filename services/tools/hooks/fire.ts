import type { HookContext, HookEvent, HookLogEntry, HookRecord } from '#bridge';
import { runScriptHook } from './script-hook';
import { startShellHook } from './shell-hook';
import { listHooksForEvent } from './store';

interface HookFireResult {
  blocked: boolean;
  blockReason?: string;
  logs: HookLogEntry[];
}

/**
 * Runs the enabled hooks of an event, oldest first, and never rejects. Scripts are awaited, shell hooks only started.
 * A "preToolUse" script that fails blocks the call, and so does one that the signal cuts short.
 */
export async function fireHooks(
  event: HookEvent,
  context: HookContext = {},
  signal?: AbortSignal,
): Promise<HookFireResult> {
  const logs: HookLogEntry[] = [];
  let blockReason: string | undefined;
  for (const hook of readableHooks(event)) {
    const tag = `[hook ${event}:${hook.label}]`;
    if (hook.language === 'shell') {
      if (!signal?.aborted) startShellHook(hook, context, tag);
      continue;
    }
    const { thrown, logs: written } = await runScriptHook(hook, context, signal);
    if (thrown !== undefined) written.push({ hookId: hook.id, hookLabel: hook.label, kind: 'error', message: thrown });
    for (const { kind, message } of written) console[kind](`${tag} ${message}`);
    logs.push(...written);
    if (event === 'preToolUse') blockReason ??= thrown;
  }
  return { blocked: blockReason !== undefined, blockReason, logs };
}

function readableHooks(event: HookEvent): HookRecord[] {
  try {
    return listHooksForEvent(event);
  } catch (error) {
    console.error('[hooks] list failed:', error);
    return [];
  }
}
