/*
 * Passes research progress to its store as it arrives, and turns each completion or failure that
 * names both its run and its task into one last record.
 */
import type { Off, ResearchEvent, ResearchStage } from '#bridge';
import { useResearchRunsStore } from '#ui/state';

const NO_COUNTS = {
  sourcesFound: 0,
  sourcesFetched: 0,
  claimsExtracted: 0,
  claimsAccepted: 0,
  claimsDisputed: 0,
  elapsedMs: 0,
};

export function wireResearch(): Off[] {
  const { research } = window.api;
  const { ingest } = useResearchRunsStore.getState();

  function end({ runId, conversationId }: ResearchEvent, stage: ResearchStage, error?: string): void {
    // The store takes one shape of record, so an ending carries zeros for the counts.
    if (runId && conversationId) ingest({ runId, conversationId, stage, error, ...NO_COUNTS });
  }

  return [
    research.onProgress(ingest),
    research.onCompleted((event) => end(event, 'done')),
    research.onFailed((event) => end(event, 'failed', event.error)),
  ];
}
