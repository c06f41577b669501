/*
 * Shows what waits for the user in a collapsible section, and opens the task or tool behind an
 * item on a click. `useAttentionItems` gathers the stores' data for `taskAttention`, and
 * `AttentionList` filters the result and draws the rows. A click goes through `visit`, whose
 * answer returns to the list as an error line. Read completions leave through the activity store,
 * which feeds the next list.
 */
import { memo, useEffect, useMemo, useState } from 'react';
import {
  Badge,
  Button,
  classes,
  Disclosure,
  ListRow,
  NARROW_VIEWPORT_QUERY,
  Segmented,
  StateLine,
  StatusDot,
} from '#ui/kit';
import {
  type RightPanelToolId,
  useActivityStore,
  useChatStore,
  useInlineApprovalsStore,
  useToastStore,
  useUiStore,
} from '#ui/state';
import styles from './attention.module.css';
import { type AttentionItem, taskAttention } from './items';
import { loadRecentOutcomes } from './recent-outcomes';

type Filter = 'all' | AttentionItem['kind'];

/**
 * "Unread" fits completions because `taskAttention` has already left out the read ones.
 */
const FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'approval', label: 'Approvals' },
  { value: 'failure', label: 'Failures' },
  { value: 'completion', label: 'Unread' },
] as const;

const TOOLS = [
  { tool: 'background', label: 'Background' },
  { tool: 'loop', label: 'Loops' },
  { tool: 'agents', label: 'Agents' },
] as const;

/**
 * Each kind needs a tone here, since the rows look theirs up without a fallback.
 */
const KIND_TONE = { approval: 'warning', failure: 'error', completion: 'accent' } as const;

export function TaskAttention() {
  const items = useAttentionItems();
  // Counts all items, whatever filter is chosen in the list below.
  const count = (
    <Badge variant="count" tone={items.length > 0 ? 'warning' : 'muted'}>
      {items.length}
    </Badge>
  );
  return (
    <section aria-label="Task attention">
      <Disclosure label="Needs attention" trailing={count}>
        <AttentionList items={items} />
      </Disclosure>
    </section>
  );
}

function useAttentionItems(): AttentionItem[] {
  const inDialog = useInlineApprovalsStore((approvals) => approvals.modalQueue);
  const inChips = useInlineApprovalsStore((approvals) => approvals.queue);
  const turns = useChatStore((chat) => chat.turnControlByConversation);
  const { agentRuns: agents, wakeups, readIds } = useActivityStore();
  // Approvals wait either in the dialog queue or as chips, and both count. The result is built
  // anew on each render, so its objects cannot be compared by identity.
  return taskAttention({ approvals: [...inDialog, ...inChips], turns, agents, wakeups, readIds });
}

function AttentionList({ items }: { items: AttentionItem[] }) {
  const [filter, setFilter] = useState<Filter>('all');
  const [visitError, setVisitError] = useState<string>();
  const loadError = useActivityStore((activity) => activity.error);
  const turns = useChatStore((chat) => chat.turnControlByConversation);
  const tasks = useChatStore((chat) => chat.conversations);
  // Looked up once per row, hence a map. A listed task with an empty title becomes "Untitled
  // task", while an item whose owner is missing from the list finds nothing and falls back to the
  // row's "Background work".
  const titles = useMemo(() => new Map(tasks.map(({ id, title }) => [id, title || 'Untitled task'])), [tasks]);
  const shown = items.filter(({ kind }) => filter === 'all' || kind === filter);
  // The effect hands back the function that stops the fetching, so React ends it when the list
  // unmounts.
  useEffect(loadRecentOutcomes, []);

  return (
    <div className={classes('stack', styles.body)} data-gap="4">
      <Segmented<Filter> label="Attention filters" tight options={FILTERS} value={filter} onChange={setFilter} />
      {loadError && (
        <StateLine state="error" retryLabel="Retry activity" onRetry={useActivityStore.getState().refresh}>
          {loadError}
        </StateLine>
      )}
      {visitError && <StateLine state="error">{visitError}</StateLine>}
      {Object.values(turns).some((turn) => turn.hydrationError) && (
        <StateLine>
          <span role="status">Some task statuses are unavailable. Open the task to retry.</span>
        </StateLine>
      )}
      {shown.length === 0 ? (
        <StateLine>Nothing in this view.</StateLine>
      ) : (
        <ul className={styles.list}>
          {shown.map((item) => (
            <AttentionRow key={item.id} {...item} ownerTitle={titles.get(item.owner ?? '')} report={setVisitError} />
          ))}
        </ul>
      )}
      <RecentNotices />
      <div className="inline wrap" data-gap="0">
        {TOOLS.map(({ tool, label }) => (
          <Button key={tool} size="sm" onClick={() => bringIntoView(tool)}>
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}

/**
 * Extends the item so that its fields arrive as separate props. `memo` compares them one by one
 * and skips a row whose texts are equal, though the item object is new.
 */
interface AttentionRowProps extends AttentionItem {
  ownerTitle?: string;
  report(visitError: string | undefined): void;
}

/** Takes the item field by field, so that a list of hundreds draws only the rows that have changed. */
const AttentionRow = memo(function AttentionRow({
  ownerTitle = 'Background work',
  report,
  ...item
}: AttentionRowProps) {
  const detail = `${ownerTitle} · ${item.detail}`;
  return (
    <ListRow
      row={{ as: 'li' }}
      size="sm"
      leading={<StatusDot tone={KIND_TONE[item.kind]} />}
      label={item.title}
      detail={detail}
      title={`${item.title}\n${detail}`}
      onClick={async () => {
        // Clears the message of an earlier visit before the wait, so that it does not stand beside
        // the new attempt.
        report(undefined);
        report(await visit(item));
      }}
    />
  );
});

/** Answers what went wrong, if anything. */
async function visit({ id, owner, kind, destination }: AttentionItem): Promise<string | undefined> {
  // The Customize and project views lie over the task, so they close first. An item without an
  // owner skips all this and goes straight to its tool.
  if (owner) {
    useUiStore.getState().closeCustomize();
    useUiStore.getState().closeProjectView();
    await useChatStore.getState().selectConversation(owner);
    // Read after the wait, because the selection may have changed during it.
    const { activeConversationId, messagesError } = useChatStore.getState();
    // The user has gone elsewhere meanwhile, and has not seen the task.
    if (activeConversationId !== owner) return;
    // Only null means that the messages loaded; an empty string is still an error and gets the
    // general text. Returning here leaves a completion unread, as its task was not shown.
    if (messagesError !== null) return messagesError || 'Could not open task';
  }
  bringIntoView(destination);
  // Reached only once the task is open or there was none to open. The other kinds are not marked,
  // since `taskAttention` ignores `readIds` for them.
  if (kind === 'completion') useActivityStore.getState().markRead(id);
}

/** In a narrow window the sidebar is a drawer, which would cover the task and its tool. */
function bringIntoView(tool: RightPanelToolId | undefined): void {
  const { setSidebarCollapsed, setActiveTool } = useUiStore.getState();
  // Asked at the moment of the click, because this runs outside a component and cannot use the
  // media query hook.
  if (matchMedia(NARROW_VIEWPORT_QUERY).matches) setSidebarCollapsed(true);
  if (tool) setActiveTool(tool);
}

function RecentNotices() {
  const history = useToastStore((toasts) => toasts.history);
  // Without any past toast the whole section is left out, heading included.
  if (history.length === 0) return null;
  return (
    <Disclosure label="Recent notices">
      <ul className={classes('caption break', styles.list, styles.notices)}>
        {history.map(({ id, type, message }) => (
          <li key={id}>
            {type}: {message}
          </li>
        ))}
      </ul>
    </Disclosure>
  );
}
