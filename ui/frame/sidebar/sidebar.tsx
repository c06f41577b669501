/*
 * Draws the sidebar in one of three shapes, chosen from the collapsed flag in the UI store and the
 * width of the window: a rail, a column that can be resized, or a drawer with the rail still
 * behind it. Collapsing, expanding and resizing write to the store, and the parts that read it
 * draw themselves again. `Sidebar` builds the props of the new task button once and hands them to
 * the rail and the top row, so both share one busy state and one guard against double clicks. A
 * search request also goes through the store, which lets it work while the search field is not
 * mounted.
 */
import { ArrowLeft, ArrowRight, ChevronLeft, ChevronRight, Search, SquarePen } from 'lucide-react';
import { type ComponentProps, type ReactNode, type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { Button, IconButton, Modal, NARROW_VIEWPORT_QUERY, Panel, ResizeHandle, Toolbar, useMediaQuery } from '#ui/kit';
import {
  commandById,
  executeCommand,
  navigateTaskHistory,
  SIDEBAR_BOUNDS,
  SIDEBAR_COLLAPSED_PX,
  useNavHistoryStore,
  useProjectsStore,
  useUiStore,
} from '#ui/state';
import { ActivityDashboard } from '../activity/activity-dashboard';
import { NewProjectModal } from '../projects/new-project-modal';
import { ProjectsSection } from '../projects/projects-section';
import { SessionsSidebar } from '../sessions/sessions-sidebar';
import { SidebarFooter } from './footer';
import styles from './sidebar.module.css';

const collapse = () => useUiStore.getState().setSidebarCollapsed(true);
const expand = () => useUiStore.getState().setSidebarCollapsed(false);

/** The column on the left: a rail of icons when collapsed, and a drawer over the content in a narrow window. */
export function Sidebar() {
  const collapsed = useUiStore((ui) => ui.sidebarCollapsed);
  const narrow = useMediaQuery(NARROW_VIEWPORT_QUERY);
  const searchRef = useSearchFocus();
  const [creatingTask, setCreatingTask] = useState(false);
  const [creatingProject, setCreatingProject] = useState(false);
  // In a wide window this does nothing: the column stands beside the content and may stay open
  // after a task is chosen.
  const leaveDrawer = useCallback(() => narrow && collapse(), [narrow]);

  // `Sidebar` stays mounted while collapsed, so the projects load once and not at every expand.
  useEffect(() => {
    useProjectsStore.getState().loadProjects();
  }, []);

  // The button stays busy and the drawer open until the command has finished.
  async function startTask() {
    setCreatingTask(true);
    await executeCommand(commandById('task.new'));
    setCreatingTask(false);
    leaveDrawer();
  }

  // `detail` is 0 for a press by keyboard and 1 for a first click, so both start a task. The
  // second click of a pair has 2 and is dropped.
  const newTask: NewTaskButton = {
    title: 'New task (Ctrl+N)',
    busy: creatingTask,
    // The task is often there before the second half of a double click.
    onClick: (click) => click.detail < 2 && startTask(),
  };

  // The project dialog stands outside the column, so collapsing the sidebar does not unmount it.
  return (
    <>
      {(collapsed || narrow) && <Rail newTask={newTask} />}
      {!collapsed && (
        <Column asDrawer={narrow}>
          <TopRow newTask={newTask} />
          <div className={styles.sections}>
            <ActivityDashboard className={styles.activity} />
            <ProjectsSection className={styles.projects} onNewProject={() => setCreatingProject(true)} />
            <SessionsSidebar className={styles.tasks} searchRef={searchRef} onSelected={leaveDrawer} />
          </div>
          <SidebarFooter />
        </Column>
      )}
      <NewProjectModal open={creatingProject} onClose={() => setCreatingProject(false)} />
    </>
  );
}

type NewTaskButton = Pick<ComponentProps<typeof Button>, 'title' | 'busy' | 'onClick'>;

/**
 * The search button does not touch the field, which is absent while the sidebar is collapsed. It
 * raises a request in the store, and `useSearchFocus` in `Sidebar` expands and focuses.
 */
function Rail({ newTask }: { newTask: NewTaskButton }) {
  return (
    <Panel as="aside" aria-label="Task sidebar" className={styles.rail} style={{ width: SIDEBAR_COLLAPSED_PX }}>
      <IconButton
        size="lg"
        icon={ChevronRight}
        label="Expand sidebar"
        title="Expand sidebar (Ctrl+B)"
        onClick={expand}
      />
      <IconButton size="lg" icon={SquarePen} label="New task" {...newTask} />
      <IconButton
        size="lg"
        icon={Search}
        label="Search"
        title="Search tasks"
        onClick={useUiStore.getState().requestSearchFocus}
      />
      <SidebarFooter iconsOnly />
    </Panel>
  );
}

/** It alone follows the width, so a drag of the handle draws none of the children again. */
function Column({ asDrawer, children }: { asDrawer: boolean; children: ReactNode }) {
  // The children are elements made by `Sidebar`, which does not read the width. They stay the same
  // objects during a drag, and React skips them.
  const width = useUiStore((ui) => ui.sidebarWidth);
  // Closing the drawer is the same as collapsing the sidebar. Drawer and column are different
  // trees to React, so crossing the narrow width mounts the children anew and drops their local
  // state.
  if (asDrawer) {
    return (
      <Modal layer="drawer" placement="left" width={width} aria-label="Navigation" onClose={collapse}>
        {children}
      </Modal>
    );
  }
  return (
    <>
      <Panel as="aside" aria-label="Task sidebar" className={styles.column} style={{ width }}>
        {children}
      </Panel>
      <ResizeHandle
        label="Resize sidebar"
        size={width}
        bounds={SIDEBAR_BOUNDS}
        onResize={useUiStore.getState().setSidebarWidth}
      />
    </>
  );
}

function TopRow({ newTask }: { newTask: NewTaskButton }) {
  // The selectors answer booleans, so a longer history draws the row again only when a button
  // changes between usable and disabled.
  const canGoBack = useNavHistoryStore((history) => history.canGoBack());
  const canGoForward = useNavHistoryStore((history) => history.canGoForward());
  return (
    <Toolbar ruled>
      <IconButton icon={ChevronLeft} label="Collapse sidebar" title="Collapse sidebar (Ctrl+B)" onClick={collapse} />
      <IconButton icon={ArrowLeft} label="Back" disabled={!canGoBack} onClick={() => navigateTaskHistory('back')} />
      <IconButton
        icon={ArrowRight}
        label="Forward"
        disabled={!canGoForward}
        onClick={() => navigateTaskHistory('forward')}
      />
      <Button variant="secondary" icon={SquarePen} className="push" {...newTask}>
        New task
      </Button>
    </Toolbar>
  );
}

/** Opens the sidebar and puts the cursor in the field of this ref whenever a search is asked for. */
function useSearchFocus(): RefObject<HTMLInputElement | null> {
  const searchRef = useRef<HTMLInputElement>(null);
  const token = useUiStore((ui) => ui.searchFocusToken);
  useEffect(() => {
    // Zero means that nobody has asked yet. Without this check the first mount would expand a
    // collapsed sidebar.
    if (token === 0) return;
    expand();
    // The field may not exist until React has drawn the expanded sidebar, so the focus waits for
    // the next frame. A newer request or an unmount cancels the waiting one.
    const frame = requestAnimationFrame(() => searchRef.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [token]);
  return searchRef;
}
