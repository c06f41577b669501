/*
 * Draws the attention list, the activity tree and the task control panel, and polls for what the
 * tree shows. The dashboard has the activity store refresh itself; the tree then derives its rows
 * from that store and the chat, workflow and automation stores at each render. Pinned rows move to
 * a tray above the tree. The collapsed flag lives in the activity store and hides the tree and the
 * control panel, but neither the attention list, the tray nor the live count.
 */
import { Star } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import { Badge, ListRow, SectionHeader, StateLine, useNow } from '#ui/kit';
import { useActivityStore, useAutomationsStore, useChatStore, useHooksStore, useWorkflowsStore } from '#ui/state';
import { TaskAttention } from '../attention/task-attention';
import { TaskControlPanel } from '../task-control/task-control-panel';
import styles from './activity.module.css';
import { ActivityNode } from './activity-node';
import { type ActivityEntry, activityEntries, flatten } from './entries';

const REFRESH_INTERVAL_MS = 5000;

/** The top of the sidebar: what waits for the user, and what runs or is scheduled beside the chat. */
export function ActivityDashboard({ className }: { className?: string }) {
  const collapsed = useActivityStore((activity) => activity.collapsed);

  // The actions are read through `getState`, so the effect depends on nothing and runs once per
  // mount. Polling goes on while the section is collapsed, because the live count stays in sight.
  useEffect(() => {
    const { refresh } = useActivityStore.getState();
    void refresh();
    void useHooksStore.getState().load();
    // A hidden window skips its turn. The same function answers the visibility event, so a window
    // that comes back refreshes at once and does not wait up to five seconds for the next tick.
    const refreshInSight = () => document.hidden || void refresh();
    const timer = setInterval(refreshInSight, REFRESH_INTERVAL_MS);
    document.addEventListener('visibilitychange', refreshInSight);
    // Both have to be undone, or an unmounted dashboard would go on polling.
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', refreshInSight);
    };
  }, []);

  return (
    <div className={className}>
      <TaskAttention />
      <ActivityTree collapsed={collapsed} />
      {!collapsed && <TaskControlPanel />}
    </div>
  );
}

function ActivityTree({ collapsed }: { collapsed: boolean }) {
  const pinnedIds = useActivityStore((activity) => activity.pinnedIds);
  const entries = useActivityEntries();
  // Flattened, so that a nested entry, such as an agent of a workflow, can also be found for the
  // tray and counted as live.
  const all = flatten(entries);
  // The tray keeps the order of `pinnedIds`. An id without an entry at the moment yields an empty
  // list and drops out of the tray, but it stays pinned and shows again when its entry returns.
  const pinned = pinnedIds.flatMap((id) => all.find((entry) => entry.id === id) ?? []);
  // Only the top level is filtered: a pinned child also stays in its place under its parent.
  const visible = entries.filter(({ id }) => !pinnedIds.includes(id));
  // Parents and children both count: a running workflow with two running agents makes 3 live.
  const liveCount = all.filter(({ status }) => status === 'running' || status === 'pending').length;
  // Each second draws the tree again, with its elapsed times.
  useNow(1000, !collapsed && liveCount > 0);

  return (
    <section aria-label="Activity">
      <SectionHeader
        label="Activity"
        expanded={!collapsed}
        onToggle={(expanded) => useActivityStore.getState().setCollapsed(!expanded)}
        trailing={
          <Badge variant="count" tone={liveCount > 0 ? 'accent' : 'muted'}>
            {liveCount} live
          </Badge>
        }
      />
      {pinned.length > 0 && <ActivityTray entries={pinned} />}
      {!collapsed && visible.length === 0 && <StateLine>No live activity yet.</StateLine>}
      {!collapsed && visible.length > 0 && (
        <ul className={styles.tree}>
          {visible.map((entry) => (
            <ActivityNode key={entry.id} entry={entry} />
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * A click on a row unpins it, which puts a top-level entry back into the tree.
 */
function ActivityTray({ entries }: { entries: ActivityEntry[] }) {
  return (
    <section aria-label="Watching" className={styles.tray}>
      <SectionHeader label="Watching" heading="h3" trailing={entries.length} />
      {entries.map(({ id, title, kind, status }) => (
        <ListRow
          key={id}
          size="sm"
          icon={Star}
          label={title}
          detail={`${kind} · ${status}`}
          title={`Unpin ${title}`}
          onClick={() => useActivityStore.getState().togglePinned(id)}
        />
      ))}
    </section>
  );
}

/**
 * The automations of the activity store win when there are some; otherwise the list of the
 * automations store fills in.
 */
function useActivityEntries(): ActivityEntry[] {
  const { agentRuns, automations, wakeups, hooks } = useActivityStore();
  const automationsOfSettings = useAutomationsStore((store) => store.automations);
  const workflowRuns = useWorkflowsStore((workflows) => workflows.runs);
  const tasks = useChatStore((chat) => chat.conversations);
  const taskId = useChatStore((chat) => chat.activeConversationId);
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  const startedAt = useChatStore((chat) => chat.streamStartedAt);
  return activityEntries({
    task: useMemo(() => tasks.find(({ id }) => id === taskId), [tasks, taskId]),
    // The text is read and not followed: a chunk must not redraw the sidebar, and a count a second is enough.
    stream: isStreaming ? { startedAt, text: useChatStore.getState().streamingContent } : undefined,
    workflowRuns,
    agentRuns,
    automations: automations.length > 0 ? automations : automationsOfSettings,
    wakeups,
    hooks,
  });
}
