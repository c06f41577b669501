/*
 * Lists the projects that are not archived as rows in a section, with a button that leaves
 * creating a new one to the caller. Clicking a row opens the project's view, and its menu runs
 * actions on the projects store or the UI store. Choosing rename swaps the row for a form until
 * that is done.
 */
import { Folder, Plus, Star } from 'lucide-react';
import type { Project } from '#bridge';
import { confirmAction, Icon, IconButton, ListRow, SectionHeader, StateLine, useMenu } from '#ui/kit';
import { useProjectsStore, useUiStore } from '#ui/state';
import { ActionsMenu, type RowAction } from '../sidebar/actions-menu';
import { RenameForm } from '../sidebar/rename-form';
import { useRenaming } from '../sidebar/use-renaming';
import { projectName } from './names';

export function ProjectsSection({ onNewProject, className }: { onNewProject(): void; className?: string }) {
  const projects = useProjectsStore((store) => store.projects);
  return (
    <section aria-label="Projects" className={className}>
      <SectionHeader
        label="Projects"
        trailing={<IconButton size="sm" icon={Plus} label="New project" onClick={onNewProject} />}
      />
      {projects.length === 0 && <StateLine>Add a project to group your work.</StateLine>}
      {projects.map((project) => !project.archived && <ProjectShortcut key={project.id} project={project} />)}
    </section>
  );
}

function ProjectShortcut({ project }: { project: Project }) {
  const { id, pinned, path } = project;
  const name = projectName(project);
  // The selector yields a boolean, so a change of the active project redraws only the rows that
  // gain or lose the mark.
  const active = useProjectsStore((store) => store.activeProjectId === id);
  const menu = useMenu('bottom-end');
  const { renaming, nameRef, startRenaming, stopRenaming } = useRenaming();
  // Both stores are read here without subscribing, because only their actions are used.
  const store = useProjectsStore.getState();
  const ui = useUiStore.getState();

  // This early return must stay below the hooks, since React needs them called in the same order
  // on each render. The form gets the stored name and not the "Untitled project" placeholder,
  // which would otherwise be offered as text to edit.
  if (renaming) {
    const save = (newName: string) => store.renameProject(id, newName);
    return <RenameForm label="Rename project" name={project.name} onSave={save} onDone={stopRenaming} />;
  }

  async function confirmAndArchive() {
    // Archives only once the user has confirmed.
    if (await confirmAction(`Archive "${name}"? Tasks are retained.`)) await store.archiveProject(id);
  }

  // The three actions that work on the project's folder are disabled when it has no path. Pinning
  // sends the opposite of the state last drawn.
  const actions: RowAction[] = [
    { label: 'New task in project', run: () => store.startTask(id) },
    { label: 'Rename project', run: startRenaming },
    { label: pinned ? 'Unpin project' : 'Pin project', run: () => store.pinProject(id, !pinned) },
    { label: 'Open folder', disabled: !path, run: () => store.openFolder(id) },
    { label: 'Copy path', disabled: !path, run: () => store.copyPath(id) },
    { label: 'Manage worktrees', disabled: !path, run: () => ui.openWorktreeModal(id) },
    { label: 'Archive project', run: confirmAndArchive },
  ];

  return (
    <ListRow
      ref={nameRef}
      label={name}
      leading={
        <Icon size="sm" tone="muted" {...(pinned ? { icon: Star, filled: true, label: 'Pinned' } : { icon: Folder })} />
      }
      selected={active}
      onClick={() => ui.openProjectView(id)}
      fixedActions={<ActionsMenu label="Project actions" subject={name} actions={actions} minWidth={190} menu={menu} />}
    />
  );
}
