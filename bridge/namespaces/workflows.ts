/*
 * Validates, saves, runs and stops workflows. Both run calls return a runId, which stop takes,
 * while progress arrives as events.
 */
import { event, request } from '../declare';
import type {
  InlineWorkflowInput,
  SavedWorkflow,
  WorkflowListing,
  WorkflowMeta,
  WorkflowProgressEvent,
} from '../records/workflows';

/**
 * runInline takes its own input, run a workflow's name. The event prefix is workflow:, without the
 * s.
 */
export const workflows = {
  list: request<[], WorkflowListing>('workflows:list', 0),
  validate: request<[input: { script: string }], WorkflowMeta>('workflows:validate', 1),
  save: request<[input: { script: string }], SavedWorkflow>('workflows:save', 1),
  runInline: request<[input: InlineWorkflowInput], { runId: string }>('workflows:runInline', 1),
  run: request<[input: { name: string; args?: unknown }], { runId: string; name: string }>('workflows:run', 1),
  stop: request<[runId: string], { stopped: true }>('workflows:stop', 1),
  onProgress: event<WorkflowProgressEvent>('workflow:progress'),
};
