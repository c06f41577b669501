/*
 * Shows the tabs of the current workspace above the body of the active one. Tabs, active id and
 * requests for the focus are read from the UI store, and selecting or closing a tab goes back to
 * that store, so the panel holds no copy that could differ. The body subscribes by itself and is
 * drawn only once the panel and the chat agree on the task. With no active tool, the home view
 * takes its place.
 */
import { ChevronRight } from 'lucide-react';
import { memo, useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { ErrorBoundary, IconButton, Tabs, Toolbar } from '#ui/kit';
import {
  activeResource,
  currentWorkspace,
  TOOL_LABELS,
  useChatStore,
  useUiStore,
  type WorkspaceResource,
  workspaceKey,
} from '#ui/state';
import { AddMenu } from './add-menu';
import { renderToolBody } from './bodies';
import { RightPanelHome } from './home';
import styles from './tool-panel.module.css';

/**
 * The tab strip and the content refer to each other by ids built from these two, so both sides
 * must use the same values.
 */
const TAB_PREFIX = 'workspace-tab';
const CONTENT_ID = 'workspace-content';

export function ToolsPanel({ onCollapse }: { onCollapse(): void }) {
  const tabs = useUiStore((ui) => currentWorkspace(ui).tabs);
  const activeId = useUiStore((ui) => currentWorkspace(ui).activeId);
  const focusRequested = useUiStore((ui) => ui.workspaceFocusRequested);
  const { selectWorkspaceResource, closeWorkspaceResource, consumeWorkspaceFocus } = useUiStore.getState();
  const header = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  // -1 when no tab is active; the content is then named as a plain region.
  const activeIndex = tabs.findIndex(({ id }) => id === activeId);

  // A request is a flag in the store. It is consumed after it has been served, so that a later
  // request changes the flag again and runs this effect.
  useEffect(() => {
    if (!focusRequested) return;
    // A body that has put the focus into one of its own fields keeps it there.
    if (!content.current?.contains(document.activeElement)) content.current?.focus({ preventScroll: true });
    consumeWorkspaceFocus();
  }, [focusRequested, consumeWorkspaceFocus]);

  function closeTab(id: string): void {
    // The tabs must have been drawn anew before the query below runs. Without the flush it could
    // find the tab that is being closed, and the focus would be lost with it.
    flushSync(() => closeWorkspaceResource(id));
    // The tab that is shown now, or the button that adds the next one.
    header.current?.querySelector<HTMLElement>('[aria-selected="true"], [aria-haspopup]')?.focus();
  }

  // The tab's id ends in its position, not in the resource's id: the third tab labels the content
  // as `workspace-tab-2`.
  const naming =
    activeIndex < 0
      ? { role: 'region', 'aria-label': 'Workspace' }
      : { role: 'tabpanel', 'aria-labelledby': `${TAB_PREFIX}-${activeIndex}` };

  return (
    <>
      <Toolbar ref={header} ruled>
        <Tabs
          className="grow"
          label="Workspace resources"
          tabs={tabs.map((tab) => ({ id: tab.id, label: labelOf(tab), title: tab.ref }))}
          activeId={activeId}
          idPrefix={TAB_PREFIX}
          panelId={CONTENT_ID}
          onSelect={selectWorkspaceResource}
          onClose={closeTab}
        />
        <AddMenu />
        <IconButton icon={ChevronRight} label="Collapse panel" onClick={onCollapse} />
      </Toolbar>
      <div ref={content} id={CONTENT_ID} tabIndex={-1} className={styles.content} {...naming}>
        <ActiveBody />
      </div>
    </>
  );
}

/**
 * Files and artifacts can be open several at a time and go by their own titles; the other kinds
 * have one fixed label each.
 */
function labelOf({ kind, title }: WorkspaceResource): string {
  return kind === 'file' || kind === 'artifact' ? title : TOOL_LABELS[kind];
}

/**
 * It takes no props, so a new render of the panel around it, as when a tab is added, does not draw
 * the body again unless one of its own selections has changed.
 */
const ActiveBody = memo(function ActiveBody() {
  const taskId = useUiStore((ui) => ui.activeRightPanelConvId);
  const tool = useUiStore((ui) => ui.activeTool);
  const tab = useUiStore((ui) => activeResource(currentWorkspace(ui)));
  const chatTaskId = useChatStore((chat) => chat.activeConversationId);

  // The panel follows the chat. Until it has, the old task's body would load the new task's data in vain.
  if (taskId !== chatTaskId) return null;
  if (!tool) return <RightPanelHome />;
  // The key joins task and tab, or the tool where there is no tab. A change of either mounts a new
  // boundary, so neither an error nor the state of one body is carried into the next.
  return (
    <ErrorBoundary key={`${workspaceKey(taskId)} ${tab?.id ?? tool}`} what="This panel" fill>
      {renderToolBody(tool, { taskId, tab })}
    </ErrorBoundary>
  );
});
