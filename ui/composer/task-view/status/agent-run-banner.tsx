/*
 * Draws a status button for the open task and, when expanded, a panel with stream figures, the
 * configurable status line and shortcuts to tools and settings. Facts from the chat and approval
 * stores go through currentTaskStatus, which picks the one label and tone to show. ChatView keys
 * the banner by task, so the panel starts closed after each switch.
 */
import { useState } from 'react';
import { Button, ErrorBoundary, StateLine, StatusDot } from '#ui/kit';
import { useChatStore, useInlineApprovalsStore, useUiStore } from '#ui/state';
import styles from './status.module.css';
import { StatusLine } from './status-line';
import { StreamStatusLine, TokenTicker } from './stream-figures';
import { currentTaskStatus } from './task-status';

/**
 * The const assertion keeps the ids as literal types. Links infers its Id from them, so an id that
 * the matching open function does not accept fails to compile.
 */
const TOOL_LINKS = [
  ['Plan and progress', 'plan'],
  ['After action', 'afterAction'],
  ['Background work', 'background'],
] as const;

const SETTINGS_LINKS = [
  ['Context budgets', 'seedBudget'],
  ['Tool settings', 'tools'],
  ['Automation settings', 'automations'],
  ['Storage and recovery', 'persistence'],
] as const;

/** One line on what the task is doing. Its details, with their timers, exist only while they are open. */
export function AgentRunBanner({ owner }: { owner: string | null }) {
  const [isOpen, setOpen] = useState(false);
  // Undefined both without an owner and for a task the store holds no turn state for;
  // currentTaskStatus handles the two cases separately.
  const state = useChatStore((chat) => (owner ? chat.turnControlByConversation[owner] : undefined));
  const sending = useChatStore((chat) => chat.isStreaming);
  const phase = useChatStore((chat) => chat.runPhase);
  // Calls are counted by callId, because one call may appear more than once across the queues: a
  // and b inline plus b in the modal queue give 2. The selector returns a plain number, so the
  // arrays and the set it builds on each run do not cause re-renders.
  const approvalCount = useInlineApprovalsStore(({ queue, modalQueue }) => {
    const waiting = [...queue, ...modalQueue].filter((request) => request.conversationId === owner);
    return new Set(waiting.map((request) => request.callId)).size;
  });
  const { label, tone } = currentTaskStatus({ owner, state, sending, phase, approvalCount });

  return (
    <section aria-label="Task status">
      <button type="button" className={styles.summary} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <StatusDot tone={tone} />
        <span role="status" data-task-status={label} data-tone={tone} className="toned truncate">
          {label}
        </span>
        <span className="push">Details</span>
      </button>
      {isOpen && (
        <div className={styles.details}>
          {owner && state?.hydrationError && (
            <StateLine
              state="error"
              retryLabel="Retry status"
              onRetry={() => useChatStore.getState().hydrateTurnControl(owner)}
            >
              {state.hydrationError}
            </StateLine>
          )}
          <ErrorBoundary what="The task's diagnostics">
            <div className="inline wrap">
              <StreamStatusLine />
              <TokenTicker />
            </div>
            <StatusLine />
          </ErrorBoundary>
          <Links links={TOOL_LINKS} onOpen={useUiStore.getState().setActiveTool} />
          <Links links={SETTINGS_LINKS} onOpen={useUiStore.getState().openSettings} />
        </div>
      )}
    </section>
  );
}

/**
 * The label doubles as the React key, so labels must be unique within one list.
 */
function Links<Id>({ links, onOpen }: { links: readonly (readonly [string, Id])[]; onOpen(id: Id): void }) {
  return (
    <div className={styles.links}>
      {links.map(([label, id]) => (
        <Button key={label} size="sm" plain tight onClick={() => onOpen(id)}>
          {label}
        </Button>
      ))}
    </div>
  );
}
