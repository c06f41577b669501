/*
 * Maps each tool of the right panel to the component that draws its body. Most panels are wrapped
 * around a dynamic import, while the review and environment panels and the terminal opener are
 * bound directly. `renderToolBody` is the way in: it picks an artifact's own panel or the tool's
 * entry, and hands on the task and tab.
 */
import type { ComponentType, ReactNode } from 'react';
import { EnvironmentPanel, ReviewPanel } from '#ui/git';
import { Button, onDemand, StateLine } from '#ui/kit';
import { type RightPanelToolId, useUiStore, type WorkspaceResource } from '#ui/state';

/** What the body of a tab receives. Neither changes while it lives: it is made anew for each task and tab. */
export interface BodyProps {
  /** Null on the new-task screen. */
  taskId: string | null;
  tab?: WorkspaceResource;
}

const body = onDemand<BodyProps>;

/**
 * The `Record` type makes the compiler demand an entry for every tool id. The components are made
 * once here, since making them during a render would give React a new type each time and lose the
 * panel's state.
 */
const BODIES: Record<RightPanelToolId, ComponentType<BodyProps>> = {
  files: body(async () => (await import('../files/files-panel')).FilesPanel),
  sidechat: body(async () => (await import('../side-chat/side-chat-panel')).SideChatPanel),
  browser: body(async () => (await import('../browser/browser-panel')).BrowserPanel),
  review: ReviewPanel,
  terminal: TerminalOpener,
  environment: () => <EnvironmentPanel />,
  sources: body(async () => (await import('../sources/sources-panel')).SourcesPanel),
  artifacts: body(async () => (await import('../sources/artifacts-panel')).ArtifactsPanel),
  plan: body(async () => (await import('../plan/plan-tool-panel')).PlanToolPanel),
  background: body(async () => (await import('../background/background-tasks-panel')).BackgroundTasksPanel),
  afterAction: body(async () => (await import('../after-action/after-action-panel')).AfterActionPanel),
  loop: body(async () => (await import('../loops/loops-panel')).LoopsPanel),
  agents: body(async () => (await import('../agents/agents-panel')).AgentsPanel),
};

const ArtifactPanel = onDemand(async () => (await import('../artifact/artifact-panel')).ArtifactPanel);

export function renderToolBody(tool: RightPanelToolId, props: BodyProps): ReactNode {
  // Checked before the table, so an artifact tab shows its artifact whatever `tool` says.
  if (props.tab?.kind === 'artifact') return <ArtifactPanel artifactId={props.tab.ref} />;
  const Body = BODIES[tool];
  return <Body {...props} />;
}

function TerminalOpener() {
  return (
    <StateLine fill>
      <Button variant="secondary" onClick={() => useUiStore.getState().setTerminalOpen(true)}>
        Open terminal below the workspace
      </Button>
    </StateLine>
  );
}
