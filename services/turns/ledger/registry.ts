// The turns of this process. Stop settles a turn at once, which frees its task for the next one, while its work
// may need a moment more to save what it has. So a turn is kept here until whoever runs it releases it.

import type { SettledStatus } from '#bridge';
import { perRun } from '#platform';
import { recoverBeforeTurn } from './recovery';
import { Refusal } from './refusal';
import { type NewRuntime, TurnRuntime } from './runtime';
import { createTurn, settleTurn } from './turns';

/** Work that ignores its signal must not keep a task from going on, or from being deleted. */
const IDLE_WAIT_MS = 3000;

export class TurnStillRunningError extends Error {}

const registry = perRun(() => ({
  /** Each turn with the callbacks of those who wait for its release. */
  turns: new Map<TurnRuntime, (() => void)[]>(),
  shuttingDown: false,
}));

/** Starts the one running turn of a task. Whoever registers a turn must see to it that `finalizeTurn` follows. */
function register(input: NewRuntime): TurnRuntime {
  const { conversationId, correlationId } = input;
  if (registry().shuttingDown) throw new Error('turn-runtime: application is shutting down');
  const active = lookupActive(conversationId);
  if (active) {
    throw new TurnStillRunningError(
      `turn-runtime: conversation ${conversationId} already has running turn ${active.turnId}`,
    );
  }
  recoverBeforeTurn(conversationId);
  const runtime = new TurnRuntime(input);
  createTurn({ id: runtime.turnId, conversationId, correlationId, kind: runtime.kind, startedAt: runtime.startedAt });
  registry().turns.set(runtime, []);
  return runtime;
}

function lookupActive(conversationId: string): TurnRuntime | null {
  return turnsOf(conversationId).find(({ status }) => status === 'running') ?? null;
}

/** The running turn, if it is the one that a request expects and can take the action. Else throws a `Refusal`. */
function lookupExpected(conversationId: string, expectedTurnId: string, action: 'steer' | 'interrupt'): TurnRuntime {
  const runtime = lookupActive(conversationId);
  if (!runtime) throw new Refusal('noActiveTurn', `There is no active turn to ${action}.`, { expectedTurnId });
  const ids = { expectedTurnId, activeTurnId: runtime.turnId };
  if (runtime.turnId !== expectedTurnId) {
    throw new Refusal('turnMismatch', 'The active turn no longer matches the requested turn.', ids);
  }
  if (action === 'steer' && runtime.kind !== 'regular') {
    throw new Refusal('nonSteerableTurn', `Turn kind ${runtime.kind} cannot be steered.`, ids);
  }
  return runtime;
}

/** False when the turn was settled before. When the write fails, the turn is settled in memory all the same. */
function settle(runtime: TurnRuntime, status: SettledStatus, completedAt: number): boolean {
  if (!runtime.markSettled(status)) return false;
  settleTurn(runtime.turnId, status, completedAt);
  return true;
}

/** The turn's work has ended. */
function release(runtime: TurnRuntime): void {
  const { turns } = registry();
  for (const resolve of turns.get(runtime) ?? []) resolve();
  turns.delete(runtime);
}

/** Resolves when the work of the task's present turns has ended, that of interrupted ones included, or after 3 s. */
function whenIdle(conversationId: string): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, IDLE_WAIT_MS).unref();
    void whenReleased(turnsOf(conversationId)).then(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}

/** Refuses new turns from now on, aborts the others and resolves when their work has ended. */
function shutdown(): Promise<void> {
  registry().shuttingDown = true;
  const runtimes = [...registry().turns.keys()];
  const released = whenReleased(runtimes);
  for (const runtime of runtimes) runtime.abort();
  return released;
}

async function whenReleased(runtimes: TurnRuntime[]): Promise<void> {
  const { turns } = registry();
  await Promise.all(runtimes.map((runtime) => new Promise<void>((resolve) => turns.get(runtime)?.push(resolve))));
}

function turnsOf(conversationId: string): TurnRuntime[] {
  return [...registry().turns.keys()].filter((runtime) => runtime.conversationId === conversationId);
}

export const turnRuntimeRegistry = { register, lookupActive, lookupExpected, settle, release, whenIdle, shutdown };
