/*
 * Looks a project up by id in the store, makes it the selected one, and shows its facts and
 * conversations in a dialog. Opening a listed conversation or starting a new one ends the same
 * way: the conversation is selected, the dialog closes and the composer gets the focus. If the id
 * matches no project, a small dialog says so.
 */
import { Folder } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Project } from '#bridge';
import { Button, classes, Dialog, focusComposer, Icon, ListRow, StateLine } from '#ui/kit';
import { useChatStore, useProjectsStore } from '#ui/state';
import { projectName } from './names';
import styles from './project-home.module.css';

/** One project with its tasks, over the main window. */
export function ProjectHome({ projectId, onClose }: { projectId: string; onClose(): void }) {
  // Looked up on each store change, so a project that leaves the list while the dialog is open
  // turns it into the "not found" one.
  const project = useProjectsStore((store) => store.projects.find(({ id }) => id === projectId));

  useEffect(() => {
    void useProjectsStore.getState().selectProject(projectId);
  }, [projectId]);

  if (project) return <Home project={project} onClose={onClose} />;
  return (
    <Dialog
      aria-label="Project not found."
      width={320}
      onClose={onClose}
      closeOnBackdrop={false}
      footer={
        <Button variant="secondary" onClick={onClose}>
          Close
        </Button>
      }
    >
      <p>Project not found.</p>
    </Dialog>
  );
}

function Home({ project, onClose }: { project: Project; onClose(): void }) {
  const conversations = useChatStore((chat) => chat.conversations);
  // Filtered again only when the conversations or the project change, and not when the starting
  // state does.
  const tasks = useMemo(() => conversations.filter((task) => task.projectId === project.id), [conversations, project]);
  const [starting, setStarting] = useState(false);

  // The order counts: select first, then close, then focus. Focusing before the dialog is gone
  // would let its closing take the focus away again.
  function openTask(id: string) {
    useChatStore.getState().selectConversation(id);
    // The closing dialog gives the focus back to the project's row, where a typed blank would open it again.
    flushSync(onClose);
    focusComposer();
  }

  // While the start is pending, the dialog has no close handler and the rows are disabled, so the
  // user cannot open another conversation that the new one would then replace.
  async function startTask() {
    setStarting(true);
    const id = await useProjectsStore.getState().startTask(project.id);
    setStarting(false);
    // Without an id no conversation was started, and the dialog stays open for another try.
    if (id) openTask(id);
  }

  return (
    <Dialog
      title={projectName(project)}
      closeLabel="Close"
      width={600}
      onClose={starting ? undefined : onClose}
      footer={
        <>
          <code className="hint grow truncate" title={project.slug}>
            {project.slug}
          </code>
          <Button variant="primary" busy={starting} onClick={startTask}>
            {starting ? 'Starting...' : 'Start new session'}
          </Button>
        </>
      }
    >
      {project.description && <p className={styles.description}>{project.description}</p>}
      <Facts project={project} taskCount={tasks.length} />
      {tasks.length === 0 ? (
        <StateLine fill className={styles.empty}>
          <p>No sessions yet.</p>
          <p>Start a new session in this project to begin working.</p>
        </StateLine>
      ) : (
        <ul className={styles.tasks}>
          {tasks.map((task) => (
            <ListRow
              key={task.id}
              row={{ as: 'li' }}
              label={task.title || 'Untitled session'}
              trailing={<span className="caption push">{task.messageCount}</span>}
              disabled={starting}
              onClick={() => openTask(task.id)}
            />
          ))}
        </ul>
      )}
    </Dialog>
  );
}

/**
 * Path and last opening are left out when absent. The dates follow the user's locale, and the
 * count reads "1 session" but "0 sessions".
 */
function Facts({ project: { path, createdAt, lastOpenedAt }, taskCount }: { project: Project; taskCount: number }) {
  return (
    <div className={classes('inline wrap hint', styles.facts)}>
      {path && (
        <span className="inline" data-gap="6" title={path}>
          <Icon icon={Folder} size="sm" />
          <span className="truncate">{path}</span>
        </span>
      )}
      <span>Created {new Date(createdAt).toLocaleDateString()}</span>
      {lastOpenedAt !== null && <span>Last opened {new Date(lastOpenedAt).toLocaleDateString()}</span>}
      <span>
        {taskCount} {taskCount === 1 ? 'session' : 'sessions'}
      </span>
    </div>
  );
}
