/*
 * Holds the controls that narrow the list of tasks: search text, project and tab. Each reads its
 * value from the sessions store and writes changes back there, so the controls share no state of
 * their own. When the store reports an error, a line with a retry appears among them.
 */
import { Search, X } from 'lucide-react';
import type { Ref } from 'react';
import type { SessionTab } from '#bridge';
import { classes, IconButton, type Option, Segmented, Select, StateLine, TextField } from '#ui/kit';
import { useProjectsStore, useSessionsStore } from '#ui/state';
import { useCheck } from '../notices/use-check';
import { projectName } from '../projects/names';
import styles from './sessions.module.css';

const SESSION_TABS: Option<SessionTab>[] = [
  { value: 'recent', label: 'Recent' },
  { value: 'pinned', label: 'Pinned' },
  { value: 'archived', label: 'Archived' },
];

/**
 * The select works with strings, but the store uses undefined for all projects and null for tasks
 * without one. These two values stand in for them.
 */
const ALL_PROJECTS = '__all__';
const UNASSIGNED = '__unassigned__';

export function SessionFilters({ searchRef }: { searchRef: Ref<HTMLInputElement> }) {
  const tab = useSessionsStore((sessions) => sessions.tab);
  const error = useSessionsStore((sessions) => sessions.error);
  const { setTab } = useSessionsStore.getState();
  return (
    <div className={classes('stack', styles.filters)} data-gap="4">
      <SessionSearchBar searchRef={searchRef} />
      <ProjectFilter />
      {error && <LoadFailure error={error} />}
      <Segmented label="Kind of tasks" options={SESSION_TABS} value={tab} onChange={setTab} />
    </div>
  );
}

/** Why a database cannot be opened is told by the banner, and not a second time here. */
function LoadFailure({ error }: { error: string }) {
  // Asked when an error first appears. A new error text in the same place does not ask again.
  const { answer } = useCheck(window.api.persistence.getStatus);
  // Waits for the status, so that the detailed error does not flash up before it is known whether
  // the short text should replace it.
  if (!answer) return null;
  // If the status request itself fails, the store's own error is shown.
  return (
    <StateLine state="error" onRetry={useSessionsStore.getState().loadFirstPage} retryLabel="Retry task search">
      {answer.success && answer.data.openError ? 'Could not load tasks' : error}
    </StateLine>
  );
}

function SessionSearchBar({ searchRef }: { searchRef: Ref<HTMLInputElement> }) {
  const query = useSessionsStore((sessions) => sessions.query);
  const { setQuery } = useSessionsStore.getState();
  // An empty query is falsy, so the clear button is there only when there is something to clear.
  return (
    <TextField
      ref={searchRef}
      icon={Search}
      aria-label="Search tasks"
      placeholder="Search tasks…"
      value={query}
      onChange={setQuery}
      trailing={query && <IconButton size="sm" icon={X} label="Clear search" onClick={() => setQuery('')} />}
    />
  );
}

function ProjectFilter() {
  const projectId = useSessionsStore((sessions) => sessions.projectId);
  const projects = useProjectsStore((store) => store.projects);
  // The two empty values must be told apart: undefined gives "All projects", null gives
  // "Unassigned", and an id stands for itself. Using ?? alone would merge the first two.
  const value = projectId === undefined ? ALL_PROJECTS : (projectId ?? UNASSIGNED);
  const options = [
    { value: ALL_PROJECTS, label: 'All projects' },
    { value: UNASSIGNED, label: 'Unassigned' },
    ...projects.map((project) => ({ value: project.id, label: projectName(project) })),
  ];
  // The chosen project may have been archived since. The field must not claim to show all projects then.
  if (!options.some((option) => option.value === value)) options.push({ value, label: 'Missing project' });

  // The reverse of the mapping above, back from the select's strings to the store's undefined,
  // null or id.
  function choose(choice: string) {
    const { setProject } = useSessionsStore.getState();
    if (choice === ALL_PROJECTS) setProject(undefined);
    else setProject(choice === UNASSIGNED ? null : choice);
  }

  return (
    <Select variant="quiet" aria-label="Filter tasks by project" options={options} value={value} onChange={choose} />
  );
}
