// The right panel follows the open task, and opens for a tool, a plan or an artifact.

import type { Off } from '#bridge';
import { request, toast, useChatStore, usePlanStore, useUiStore } from '#ui/state';

const openTaskId = () => useChatStore.getState().activeConversationId;

export function wireRightPanel(): Off[] {
  // Read once, as the subscriptions below keep using the same actions.
  const { autoOpenRightPanel, hydrateRightPanelForConv, revealTool } = useUiStore.getState();
  // The subscriptions report later changes only, so the task that is open already is handled here.
  hydrateRightPanelForConv(openTaskId());
  return [
    useChatStore.subscribe((now, before) => {
      // A new conversation list counts too: the open task may have moved to another project while
      // its id stayed the same.
      if (now.activeConversationId !== before.activeConversationId || now.conversations !== before.conversations) {
        followOpenTask();
      }
    }),
    useUiStore.subscribe(({ activeTool }, before) => {
      const taskId = openTaskId();
      // Closing a tool leaves activeTool empty, and that must not open the panel.
      if (taskId && activeTool && activeTool !== before.activeTool) autoOpenRightPanel(taskId);
    }),
    usePlanStore.subscribe(({ planModeActive }, before) => {
      const taskId = openTaskId();
      // Acts just on the step from off to on, so other changes in the plan store do not bring the
      // panel back while plan mode lasts.
      if (!taskId || !planModeActive || before.planModeActive) return;
      autoOpenRightPanel(taskId);
      revealTool('plan');
    }),
  ];
}

/** The transcript's code blocks and links call it. */
export function wireArtifactOpener(): Off[] {
  window.__openArtifact = openArtifact;
  return [() => delete window.__openArtifact];
}

function followOpenTask(): void {
  const { activeConversationId: taskId, conversations } = useChatStore.getState();
  // Null when no task is open, when the list does not hold it yet, or when it has no project.
  const projectId = conversations.find(({ id }) => id === taskId)?.projectId ?? null;
  const { activeRightPanelConvId, activeWorkspaceProjectId, hydrateRightPanelForConv } = useUiStore.getState();
  // The list is also replaced for reasons that do not concern this task. Comparing first spares
  // the panel a needless hydration.
  if (taskId !== activeRightPanelConvId || projectId !== activeWorkspaceProjectId) {
    hydrateRightPanelForConv(taskId, projectId);
  }
}

/**
 * Saves the artifact, then opens it in the panel. The task is noted before the request, because
 * the user may select another one while it runs, and the artifact must not open over that one.
 */
async function openArtifact(type: string, source: string): Promise<void> {
  const taskId = openTaskId();
  const saved = await request(window.api.artifact.render(type, source, { preview: false }));
  // False after a failed request. An answer without an id takes the same way to the error toast,
  // with the general text.
  const artifactId = saved.success && saved.data.artifactId;
  if (!artifactId) {
    toast.error(
      `Error: ${(!saved.success && saved.error) || 'The artifact could not be saved. Try opening it again.'}`,
    );
  } else if (taskId === openTaskId()) {
    useUiStore.getState().openWorkspaceResource('artifact', artifactId, `${type} artifact`);
  }
}
