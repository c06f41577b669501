import type { ComponentType, ReactNode } from 'react';
import { Button, onDemand, StateLine } from '#ui/kit';
import { type RightPanelToolId, useUiStore, type WorkspaceResource } from '#ui/state';

/** What the body of a tab receives. Neither changes while it lives: it is made anew for each task and tab. */
export interface BodyProps {
  /** Null on the new-task screen. */
  taskId: string | null;
  tab?: WorkspaceResource;
}

const body = onDemand<BodyProps>;

const BODIES: Record<RightPanelToolId, ComponentType<BodyProps>> = {
  files: body(async () => (await import('../files/files-panel')).FilesPanel),
  sidechat: NotAvailable,
  browser: body(async () => (await import('../browser/browser-panel')).BrowserPanel),
  review: NotAvailable,
  terminal: TerminalOpener,
  environment: NotAvailable,
  sources: NotAvailable,
  artifacts: NotAvailable,
  plan: NotAvailable,
  background: NotAvailable,
  afterAction: NotAvailable,
  loop: NotAvailable,
  agents: NotAvailable,
};

const ArtifactPanel = onDemand(async () => (await import('../artifact/artifact-panel')).ArtifactPanel);

export function renderToolBody(tool: RightPanelToolId, props: BodyProps): ReactNode {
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

function NotAvailable() {
  return <StateLine fill>Not available yet</StateLine>;
}
