// A turn's visualizations wait here, by correlation id, for the assistant message that will carry them.

import type { VisualizationState } from '#bridge';
import { perRun } from '#platform';

const pendingArtifacts = perRun(() => new Map<string, Map<string, VisualizationState>>());

/** Keeps the latest state of each call. */
export function upsertPendingArtifact(correlationId: string | undefined, state: VisualizationState): void {
  if (!correlationId) return;
  const byCall = pendingArtifacts().get(correlationId) ?? new Map();
  pendingArtifacts().set(correlationId, byCall.set(state.callId, state));
}

/** Takes the turn's states away, in the order in which their calls began. Undefined when there are none. */
export function drainPendingArtifacts(correlationId: string | undefined): VisualizationState[] | undefined {
  if (!correlationId) return undefined;
  const byCall = pendingArtifacts().get(correlationId);
  pendingArtifacts().delete(correlationId);
  return byCall && [...byCall.values()];
}
