// What a script can have the back end do. An abort terminates the script, so none of these is called after one.

import type { AskUserInput, AskUserOption } from '#bridge';
import { asString, isRecord, listOf, MAX_TIMER_MS, trimmedText } from '#services/base';
import type { Script } from '#services/tools';
import { type Run, report } from './run';
import { runAgentStep } from './step';

/**
 * The keys are the names that the script's globals pass to `host`, so both sides must change
 * together.
 */
export function operationsOf(run: Run): Script['functions'] {
  const { deps, budget, signal } = run;
  return {
    agent: (prompt, options) => runAgentStep(run, prompt, options),
    askUser: (input) => deps.askUser(toQuestion(input), signal),
    phase(title) {
      // A blank title leaves the current phase as it was.
      if (!trimmedText(title)) return;
      run.phase = String(title);
      report(run, { kind: 'phase', phase: run.phase });
    },
    log: (message) => report(run, { kind: 'log', message: String(message), phase: run.phase }),
    listMemory: deps.memory.list,
    writeMemory: deps.memory.write,
    deleteMemory(name) {
      if (!trimmedText(name)) throw new Error('memory.delete(name): name must be a non-empty string');
      return deps.memory.delete(trimmedText(name));
    },
    spent: budget.spent,
    remaining: budget.remaining,
    byTier: budget.byTier,
    ...timersUntil(signal),
  };
}

/**
 * The timers run on this side, outside the script's thread, so the end of that thread does not
 * clear them. The signal does.
 */
function timersUntil(signal: AbortSignal): Script['functions'] {
  const timers = new Map<unknown, NodeJS.Timeout>();
  // The promise of a stopped timer never settles, so its callback in the script is never reached.
  const stopTimer = (id: unknown) => {
    clearTimeout(timers.get(id));
    timers.delete(id);
  };
  signal.addEventListener('abort', () => [...timers.keys()].forEach(stopTimer));
  return {
    stopTimer,
    startTimer: (id, delayMs) =>
      new Promise((resolve) => {
        // A longer delay is cut to the longest a timer can hold, as Node would otherwise fire
        // after 1 ms. An absent delay ends up as 1 ms.
        timers.set(id, setTimeout(resolve, Math.min(Number(delayMs), MAX_TIMER_MS)));
      }).then(() => stopTimer(id)),
  };
}

/**
 * Fields of the wrong type fall back to a default instead of failing. The number of options is not
 * checked here.
 */
function toQuestion(input: unknown): AskUserInput {
  if (!isRecord(input)) throw new Error('askUser(input): input must be an object');
  return {
    question: asString(input.question) ?? '',
    header: asString(input.header) ?? '',
    options: listOf(input.options).flatMap(toOption),
    multiSelect: Boolean(input.multiSelect),
    timeoutMs: typeof input.timeoutMs === 'number' ? input.timeoutMs : undefined,
  };
}

/**
 * The empty array makes `flatMap` drop the option: 'a' and ' ' leave only 'a'.
 */
function toOption(option: unknown): AskUserOption | [] {
  if (!isRecord(option) || !trimmedText(option.label)) return [];
  const { label, description, preview } = option;
  return { label: trimmedText(label), description: asString(description), preview: asString(preview) };
}
