// What the activity feed learns about artifacts: the operations of the interface, and the model's tool calls.

import { errorMessage, type IpcResult } from '#bridge';
import { type ArtifactActivity, request, type ToolCallCard, type ToolCallStatus, useChatStore } from '#ui/state';

const VISUALIZATION_TOOLS = ['create_visualization', 'update_visualization'];
const ARTIFACT_EDIT_TOOLS = ['artifact_propose_edit', 'artifact_update', 'artifact_annotate'];

const STATUSES: Partial<Record<ToolCallStatus, ArtifactActivity['status']>> = {
  pending: 'queued',
  running: 'running',
  success: 'complete',
};

/** The call as an activity, if it is one of the tools that make or change an artifact. */
export function activityFromArtifactTool(call: ToolCallCard): ArtifactActivity | undefined {
  const isVisualization = VISUALIZATION_TOOLS.includes(call.toolName);
  if (!isVisualization && !ARTIFACT_EDIT_TOOLS.includes(call.toolName)) return undefined;
  const status = STATUSES[call.status] ?? 'error';
  return {
    id: `tool:${call.callId}`,
    kind: isVisualization ? 'visualization' : 'artifact-edit',
    label: call.title || call.toolName,
    status,
    detail: call.result,
    error: status === 'error' ? call.result : undefined,
    startedAt: call.startedAt ?? Date.now(),
    finishedAt: status === 'complete' || status === 'error' ? Date.now() : undefined,
  };
}

interface TrackedOperation<Result> extends Pick<ArtifactActivity, 'kind' | 'label'> {
  operation(): Promise<Result>;
}

/** Runs the operation, and keeps its row in the activity feed up to date. A failure is recorded and thrown again. */
export async function runTrackedArtifactActivity<Result>({ kind, label, operation }: TrackedOperation<Result>) {
  const { activeConversationId: taskId, upsertArtifactActivity } = useChatStore.getState();
  const activity = { id: crypto.randomUUID(), kind, label, startedAt: Date.now() };
  function record(progress: Pick<ArtifactActivity, 'status' | 'error' | 'finishedAt'>): void {
    if (useChatStore.getState().activeConversationId === taskId) upsertArtifactActivity({ ...activity, ...progress });
  }

  record({ status: 'queued' });
  await Promise.resolve();
  record({ status: 'running' });
  try {
    const result = await operation();
    record({ status: 'complete', finishedAt: Date.now() });
    return result;
  } catch (error) {
    record({ status: 'error', error: errorMessage(error), finishedAt: Date.now() });
    throw error;
  }
}

/** The data of a request. A failure is thrown, with `fallback` as its message when it has none. */
export async function assertIpcSuccess<Data>(sent: Promise<IpcResult<Data>>, fallback: string): Promise<Data> {
  const answer = await request(sent);
  if (!answer.success) throw new Error(answer.error || fallback);
  return answer.data;
}
