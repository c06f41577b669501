import { event, unbuiltRequest } from '../declare';
import type {
  InlineWorkflowInput,
  SavedWorkflow,
  WorkflowListing,
  WorkflowMeta,
  WorkflowProgressEvent,
} from '../records/workflows';

export const workflows = {
  list: unbuiltRequest<[], WorkflowListing>('workflows:list', 0),
  validate: unbuiltRequest<[input: { script: string }], WorkflowMeta>('workflows:validate', 1),
  save: unbuiltRequest<[input: { script: string }], SavedWorkflow>('workflows:save', 1),
  runInline: unbuiltRequest<[input: InlineWorkflowInput], { runId: string }>('workflows:runInline', 1),
  run: unbuiltRequest<[input: { name: string; args?: unknown }], { runId: string; name: string }>('workflows:run', 1),
  stop: unbuiltRequest<[runId: string], { stopped: true }>('workflows:stop', 1),
  onProgress: event<WorkflowProgressEvent>('workflow:progress'),
};
