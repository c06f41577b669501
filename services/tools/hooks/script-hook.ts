import type { Fields, HookContext, HookLogEntry, HookRecord, HookTestRequest, HookTestResult } from '#bridge';
import { cutText, errorMessage } from '#services/base';
import { runScript } from '../scripts/run-script';
import { timeoutOrDefault } from './store';

const RESULT_CAP = 8192;
export const PROMPT_CAP = 4096;
/** A script that logs in a loop would otherwise fill the memory before its time is up. */
const MAX_LOG_ENTRIES = 1000;
const MAX_LOG_CHARS = 1_000_000;

/** Runs in the interpreter, and gives a hook its globals. */
const SETUP = `(host, { event, conversationId, toolName, args, result, promptBody, cwd }) => {
  const asText = (value) => {
    try {
      return typeof value === 'string' ? value : JSON.stringify(value) ?? '';
    } catch {
      return String(value);
    }
  };
  const logger = (kind) => (...values) => void host('log', kind, values.map(asText).join(' '));
  const log = logger('log');
  const console = { log, warn: log, error: logger('error') };
  Object.assign(globalThis, { event, conversationId, toolName, args, result, promptBody, cwd, log, console });
}`;

type ScriptHook = Pick<HookRecord, 'id' | 'label' | 'event' | 'command' | 'timeoutMs'>;

/** Never rejects: a syntax error, a throw and the time-out are all answered as `thrown`. */
export async function runScriptHook(
  hook: ScriptHook,
  context: HookContext,
  signal?: AbortSignal,
): Promise<HookTestResult> {
  const { logs, log } = boundedLog(hook);
  try {
    await runScript({
      name: `oskavel-hook-${hook.label.replace(/[^\w-]/g, '_').slice(0, 40)}`,
      setup: SETUP,
      input: sandboxValues(hook, context),
      source: `void (function () { 'use strict'; ${hook.command}\n})()`,
      functions: { log },
      timeoutMs: hook.timeoutMs,
      signal,
    });
    return { logs };
  } catch (error) {
    return { thrown: errorMessage(error), logs };
  }
}

/** Tries code out as a script hook. Nothing is stored. */
export function testHook({ code, event, context, timeoutMs }: HookTestRequest): Promise<HookTestResult> {
  const hook = { id: 'test', label: 'test', event, command: code, timeoutMs: timeoutOrDefault(timeoutMs) };
  return runScriptHook(hook, context ?? {});
}

function sandboxValues({ event }: ScriptHook, context: HookContext): Fields {
  const { conversationId, toolName, args, result, promptBody, cwd } = context;
  return {
    event,
    conversationId,
    toolName,
    args,
    result: result && cutText(result, RESULT_CAP),
    promptBody: promptBody && cutText(promptBody, PROMPT_CAP),
    cwd: cwd ?? '',
  };
}

function boundedLog({ id: hookId, label: hookLabel }: ScriptHook) {
  const logs: HookLogEntry[] = [];
  let room = MAX_LOG_CHARS;

  function log(kind: unknown, text: unknown): void {
    if (room <= 0) return;
    const message = String(text);
    logs.push({ hookId, hookLabel, kind: kind === 'error' ? 'error' : 'log', message: cutText(message, room) });
    room = logs.length < MAX_LOG_ENTRIES ? room - message.length : 0;
    if (room <= 0) logs.push({ hookId, hookLabel, kind: 'log', message: 'The log is full; the rest is left out.' });
  }

  return { logs, log };
}
