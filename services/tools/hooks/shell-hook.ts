import { spawn } from 'node:child_process';
import type { HookContext, HookEvent, HookRecord } from '#bridge';
import { cutText, errorMessage } from '#services/base';
import { PROMPT_CAP } from './script-hook';

/** Nothing waits for a shell hook and it may outlive the program, so it shares no pipe and no process group with it. */
export function startShellHook({ event, command }: HookRecord, context: HookContext, logTag: string): void {
  try {
    const env = hookEnvironment(event, context);
    const detached = process.platform !== 'win32';
    spawn(command, { shell: true, cwd: env.OSKAVEL_HOOK_CWD, env, detached, stdio: 'ignore', windowsHide: true })
      .on('error', ({ message }) => console.error(`${logTag} error:`, message))
      .on('exit', (code) => code && console.warn(`${logTag} exited ${code}`))
      .unref();
  } catch (error) {
    console.error(`${logTag} spawn failed:`, errorMessage(error));
  }
}

function hookEnvironment(event: HookEvent, { conversationId, toolName, promptBody, cwd }: HookContext) {
  return {
    ...process.env,
    OSKAVEL_HOOK_EVENT: event,
    OSKAVEL_HOOK_TIMESTAMP: String(Date.now()),
    OSKAVEL_HOOK_CONVERSATION_ID: conversationId,
    OSKAVEL_HOOK_TOOL_NAME: toolName,
    OSKAVEL_HOOK_PROMPT_BODY: promptBody ? cutText(promptBody, PROMPT_CAP) : undefined,
    OSKAVEL_HOOK_CWD: cwd || process.cwd(),
  };
}
