// Advances the due loops. Ticks never overlap and a tick takes its loops in turn, so one iteration runs at a time.

import type { Loop } from '#bridge';
import { perRun } from '#platform';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { gcSpillDir } from '#services/tools';
import { turnRuntimeRegistry } from '#services/turns';
import { readLoopConfig } from '../config';
import { getLoop, listDueLoops } from '../store/loops';
import { sweepStaleIterationState } from '../store/runs';
import { ticker } from '../ticker';
import { type LoopIterationOutcome, runLoopIteration } from './iteration';

const SPILL_GC_THROTTLE_MS = 3_600_000;

const timer = ticker(30_000, '[loops] controller tick failed:', tickLoops);
const state = perRun(() => ({ tick: null as Promise<void> | null, lastSpillGcAt: 0 }));

export function startLoopController(): void {
  if (timer.isRunning()) return;
  sweepAtStart();
  timer.start();
  void timer.tick();
}

/** An iteration under way is left alone, but no further one begins. */
export const stopLoopController = timer.stop;

export async function tickLoops(now = Date.now()): Promise<void> {
  const controller = state();
  if (controller.tick) return;
  controller.tick = advanceDueLoops(now).finally(() => {
    controller.tick = null;
  });
  await controller.tick;
}

export function getInFlightLoopWork(): Promise<void> | null {
  return state().tick;
}

async function advanceDueLoops(now: number): Promise<void> {
  const { enabled, maxConcurrent } = readLoopConfig();
  if (!enabled) return;
  const due = listDueLoops(now)
    .filter((loop) => canRun(loop, now))
    .slice(0, maxConcurrent);
  if (due.length > 0) cleanSpills(now);
  for (const { id } of due) {
    if (timer.isStopped() || !readLoopConfig().enabled) return;
    try {
      // The loops before it may have taken many minutes.
      const loop = getLoop(id);
      if (loop && canRun(loop, now)) recordIteration(loop, await runLoopIteration(loop));
    } catch (error) {
      console.error('[loops] iteration failed:', error);
    }
  }
}

/** A loop whose task is busy stays due. */
function canRun({ status, nextFireAt, conversationId }: Loop, now: number): boolean {
  return status === 'running' && (nextFireAt ?? now) <= now && !turnRuntimeRegistry.lookupActive(conversationId);
}

function recordIteration(loop: Loop, { error, ...outcome }: LoopIterationOutcome): void {
  recordEvent({
    type: error === undefined ? 'loop.iteration' : 'loop.iteration.error',
    actorKind: 'system',
    severity: error === undefined ? 'info' : 'warning',
    conversationId: loop.conversationId,
    entityKind: 'loop',
    entityId: loop.id,
    payload: { iteration: loop.iteration + 1, ...outcome, error: boundedJsonPreview(error) },
  });
}

/** Loops can run for days, and the spilled tool results are otherwise cleaned only at the start. */
function cleanSpills(now: number): void {
  if (now - state().lastSpillGcAt < SPILL_GC_THROTTLE_MS) return;
  state().lastSpillGcAt = now;
  try {
    gcSpillDir();
  } catch (error) {
    console.error('[loops] spill gc failed:', error);
  }
}

function sweepAtStart(): void {
  try {
    const { items, runs } = sweepStaleIterationState(Date.now());
    if (items + runs === 0) return;
    console.warn(`[loops] startup sweep: re-queued ${items} stranded backlog item(s), closed ${runs} orphaned run(s)`);
  } catch (error) {
    console.error('[loops] startup sweep failed:', error);
  }
}
