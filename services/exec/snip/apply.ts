/*
 * Takes the finished result of a shell command and returns it with shorter output when a filter
 * saves tokens. The command is parsed, an active filter is selected by it, both streams run
 * through the filter's pipelines, and the sizes before and after decide which output is kept.
 * While filtering is switched on, a call ends in a log entry, and a saving adds an event as well.
 */
import type { ShellResult } from '../shell-result';
import { runPipeline } from './actions';
import { parseCommand } from './command-line';
import type { SnipFilter } from './format';
import { listActiveFilters } from './loader';
import { selectFilter } from './select';
import { recordCommandLog, recordSnipEvent, type SnipEvent } from './tracking';

interface SnipContext {
  snipEnabled: boolean;
  bypassThisCall: boolean;
  conversationId?: string;
  /**
   * The time stamp to record; the current time when absent.
   */
  nowMs?: number;
}

interface SnipOutcome {
  /** The record that was passed in, or a copy with shorter `stdout` and `stderr`. */
  result: ShellResult;
  /** Set when the output was shrunk. */
  event: SnipEvent | null;
  /**
   * Stays false when filtering is off altogether, even if the call asked for a bypass.
   */
  bypassed: boolean;
  /** The filter that ran, whether it saved anything or not. */
  matchedFilter: string | null;
}

type Output = Pick<ShellResult, 'stdout' | 'stderr'>;

const CHARS_PER_TOKEN = 4;

/** Shrinks a command's output with the filter that fits, and records what the model receives. Never throws. */
export function applySnip(command: string, result: ShellResult, context: SnipContext): SnipOutcome {
  const outcome: SnipOutcome = { result, event: null, bypassed: false, matchedFilter: null };
  if (!context.snipEnabled) return outcome;

  const call = { ts: context.nowMs ?? Date.now(), command, conversationId: context.conversationId };
  const parsed = parseCommand(command);
  outcome.bypassed = context.bypassThisCall;
  const filter = outcome.bypassed ? undefined : selectFilter(parsed, listActiveFilters());

  if (filter && allowsExitCode(filter, result.exitCode)) {
    outcome.matchedFilter = filter.name;
    const startMs = performance.now();
    const filtered = filterOutput(filter, result);
    const durationMs = Math.round(performance.now() - startMs);
    const savings = measureSavings(result, filtered);
    // A tie is no saving: the raw output stays, though matchedFilter is already set.
    if (savings.tokensAfter < savings.tokensBefore) {
      outcome.result = { ...result, ...filtered };
      outcome.event = { ...call, ...savings, filter: filter.name, durationMs };
      recordSnipEvent(outcome.event);
    }
  }

  // Measured after the filtering, so the log holds the size of what the model gets.
  const tokens = estimateTokens(outcome.result);
  recordCommandLog({ ...call, commandHead: parsed.head, tokens, matchedFilter: outcome.matchedFilter });
  return outcome;
}

function allowsExitCode({ match }: SnipFilter, exitCode: number | null): boolean {
  // A process without an exit code keeps its raw output. An empty exitCodes list fits no code at
  // all.
  return exitCode !== null && (match.exitCodes ?? [0]).includes(exitCode);
}

function filterOutput({ pipeline, stderrPipeline = [] }: SnipFilter, { stdout, stderr }: Output): Output {
  return { stdout: runPipeline(stdout, pipeline), stderr: runPipeline(stderr, stderrPipeline) };
}

function measureSavings(before: Output, after: Output) {
  return {
    bytesBefore: before.stdout.length + before.stderr.length,
    bytesAfter: after.stdout.length + after.stderr.length,
    tokensBefore: estimateTokens(before),
    tokensAfter: estimateTokens(after),
  };
}

function estimateTokens({ stdout, stderr }: Output): number {
  // Each stream is rounded up by itself: 18 and 5 characters make 5 + 2 = 7, where their sum of 23
  // would make 6.
  return Math.ceil(stdout.length / CHARS_PER_TOKEN) + Math.ceil(stderr.length / CHARS_PER_TOKEN);
}
