/*
 * Runs research in the background: start returns a runId, which status and cancel take, and
 * progress, completion and failure arrive as events. Finished reports are read or downloaded by
 * filename instead.
 */
import { event, request } from '../declare';
import type { ResearchArtifactEntry, ResearchReport } from '../records/knowledge';
import type {
  ActiveResearchRun,
  DeepResearchOutcome,
  ResearchEvent,
  ResearchProgress,
  ResearchStartRequest,
} from '../records/research';

/**
 * status can answer null, so callers must not assume a known run. download may leave out path, so
 * check saved first.
 */
export const research = {
  start: request<[request: ResearchStartRequest], { runId: string }>('research:start', 1),
  cancel: request<[runId: string], { cancelled: boolean }>('research:cancel', 1),
  status: request<[runId: string], ResearchProgress | null>('research:status', 1),
  list: request<[], { activeRuns: ActiveResearchRun[]; artifacts: ResearchArtifactEntry[] }>('research:list', 0),
  read: request<[filename: string], ResearchReport>('research:read', 1),
  download: request<[filename: string], { saved: boolean; path?: string }>('research:download', 1),
  onProgress: event<ResearchProgress>('research:progress'),
  onCompleted: event<DeepResearchOutcome>('research:completed'),
  onFailed: event<ResearchEvent & { error: string }>('research:failed'),
};
