/*
 * Lets the user wait for, rename, pin, put away, steer, interrupt or delete the selected task.
 * Each of these goes through `run`, which holds the lock, sends the request, handles the answer
 * and then has the parent reload the graph, from which the new `node` comes back as a prop.
 * Deletion takes two steps: a preview is loaded first, and its token is sent with the deletion.
 * The running turn comes from the chat store and not from the graph, and the controls for it show
 * only while there is one.
 */
import { type FormEvent, type MouseEvent, useEffect, useState } from 'react';
import type { IpcResult, TaskDeletePreview, TaskGraphNode, TaskMetadataAction } from '#bridge';
import { Button, Card, classes, TextField } from '#ui/kit';
import { request, toast, useChatStore } from '#ui/state';
import styles from './task-control.module.css';

/**
 * In milliseconds. The label "Wait 30s" states the same time and must change with it.
 */
const WAIT_MS = 30_000;

/** The controls of the selected task. One action runs at a time. */
export function TaskActions({ node, reload }: { node: TaskGraphNode; reload(): Promise<void> }) {
  const { entityId: conversationId, pinned, unreadCount = 0 } = node.metadata;
  // Undefined while no turn runs, which hides the Interrupt button and the steering form.
  const expectedTurnId = useRunningTurnId(conversationId);
  // The name of the action under way, or undefined. It serves as the lock and also tells which
  // button is busy.
  const [running, setRunning] = useState<string>();
  const [title, setTitle] = useState(node.title);
  const [steering, setSteering] = useState('');
  const [preview, setPreview] = useState<TaskDeletePreview>();
  const { tasks, turn } = window.api;

  // Another task, or a new title from a reload, replaces what was typed and drops the preview. A
  // reload that brings the same id and title leaves both alone.
  useEffect(() => {
    setTitle(node.title);
    setPreview(undefined);
  }, [node.id, node.title]);

  async function run<Data>(action: string, send: () => Promise<IpcResult<Data>>, then: (data: Data) => void) {
    // The button of the running action is not disabled, so a second press can still arrive. It is
    // dropped here.
    if (running) return;
    setRunning(action);
    const answer = await request(send());
    // `then` runs before the reload, so its toast does not wait for the graph. The lock is held
    // until the reload is over. A failed action shows its error and reloads nothing.
    if (answer.success) {
      then(answer.data);
      await reload();
    } else {
      toast.error(answer.error || 'Task action failed');
    }
    setRunning(undefined);
  }

  /** The pressed button is busy and not disabled, so that it keeps the focus. */
  const buttonOf = (action: string, usable = true) =>
    ({
      variant: 'secondary',
      size: 'sm',
      busy: running === action,
      disabled: running !== action && (running !== undefined || !usable),
    }) as const;

  // Holds the lock while it waits, so the other actions can be disabled for up to 30 seconds. Any
  // reason but "changed" is told as a timeout.
  const wait = () =>
    run(
      'wait',
      () => tasks.waitGraph([{ taskId: node.id }], WAIT_MS),
      ({ reason }) => toast.info(reason === 'changed' ? 'Task changed' : 'Task wait timed out'),
    );

  // `value` is given for a rename; the other actions need just their name.
  const update = (action: TaskMetadataAction, value?: string) =>
    run(
      action,
      () => tasks.updateMetadata(node.id, action, value),
      () => {
        toast.success(`Task ${action} complete`);
        // The chat store keeps its own list of conversations, which the reload of the graph does
        // not touch. Nothing waits for it.
        void useChatStore.getState().loadConversations();
      },
    );

  // Takes the id as a parameter because the button is drawn only when there is one. Here it is
  // surely a string, while the outer one may be undefined.
  const interrupt = (expectedTurnId: string) =>
    run(
      'interrupt',
      () => turn.interrupt({ conversationId, expectedTurnId }),
      () => toast.success('Turn interrupted'),
    );

  const steer = () =>
    run(
      'steer',
      () =>
        turn.steer({
          conversationId,
          deliveryMode: 'steer',
          expectedTurnId,
          input: [{ type: 'text', text: steering.trim() }],
          actor: 'user',
        }),
      () => {
        // `steering` is the text as it was when sent. If the user sent "stop" and has typed "stop
        // now" since, the two differ and the new text stays.
        setSteering((typed) => (typed === steering ? '' : typed));
        toast.success('Steering delivered to the active turn');
      },
    );

  // Sends the token of the very preview whose counts are on the screen.
  const deleteTree = ({ previewToken }: TaskDeletePreview) =>
    run(
      'delete',
      () => tasks.deleteGraphTask(node.id, previewToken),
      ({ conversationIds }) => {
        setPreview(undefined);
        toast.success('Task tree permanently deleted');
        const { forgetConversation, loadConversations } = useChatStore.getState();
        // The ids come from the answer, not from the preview, so the store drops what was reported
        // as deleted. This covers the whole tree, not just the selected task.
        for (const id of conversationIds) forgetConversation(id);
        void loadConversations();
      },
    );

  const updateButton = (action: TaskMetadataAction, label: string) => (
    <Button {...buttonOf(action)} onClick={() => update(action)}>
      {label}
    </Button>
  );
  // Archived and closed tasks are offered Restore in place of Archive, and no Close.
  const putAway = node.status === 'archived' || node.status === 'closed';

  return (
    <div className={classes('stack', styles.actions)} data-gap="6">
      <div className="inline wrap" data-gap="4">
        <Button
          variant="secondary"
          size="sm"
          onClick={() => useChatStore.getState().selectConversation(conversationId)}
        >
          Open
        </Button>
        <Button {...buttonOf('wait')} onClick={wait}>
          Wait 30s
        </Button>
        {pinned ? updateButton('unpin', 'Unpin') : updateButton('pin', 'Pin')}
        {putAway ? updateButton('restore', 'Restore') : updateButton('archive', 'Archive')}
        {!putAway && updateButton('close', 'Close')}
        {expectedTurnId && (
          <Button {...buttonOf('interrupt')} onClick={() => interrupt(expectedTurnId)}>
            Interrupt
          </Button>
        )}
      </div>
      <form className="inline" data-gap="4" onSubmit={submitting(() => update('rename', title))}>
        <TextField className="grow" aria-label="Task title" value={title} onChange={setTitle} />
        <Button {...buttonOf('rename', title.trim() !== '')} size="md" type="submit">
          Rename
        </Button>
      </form>
      {expectedTurnId && (
        <form className="inline" data-gap="4" onSubmit={submitting(steer)}>
          <TextField
            className="grow"
            aria-label="Steering message"
            placeholder="Steer the active turn…"
            value={steering}
            onChange={setSteering}
          />
          <Button {...buttonOf('steer', steering.trim() !== '')} size="md" type="submit">
            Steer
          </Button>
        </form>
      )}
      {/* A preview may arrive after another task was selected. */}
      {preview?.taskId === node.id ? (
        <Card tone="error" density="compact" className="stack">
          <p className="hint">{describeDeletion(preview)}</p>
          <div className="inline wrap" data-gap="4">
            <Button
              {...buttonOf('delete', preview.activeNodeIds.length === 0)}
              variant="danger"
              onClick={singleClick(() => deleteTree(preview))}
            >
              Delete permanently
            </Button>
            <Button size="sm" autoFocus onClick={singleClick(() => setPreview(undefined))}>
              Cancel
            </Button>
          </div>
        </Card>
      ) : (
        <Button {...buttonOf('preview')} onClick={() => run('preview', () => tasks.previewDelete(node.id), setPreview)}>
          Preview permanent deletion
        </Button>
      )}
      {unreadCount > 0 && (
        <p className="caption">
          {unreadCount} unread task {unreadCount === 1 ? 'event' : 'events'} will be delivered on the task's next turn.
        </p>
      )}
    </div>
  );
}

/**
 * Asks for the turn state only if the store has no entry for this task. The effect reads the store
 * without subscribing, so it runs again for another task but not for every change; the selector
 * below picks up the result.
 */
function useRunningTurnId(taskId: string): string | undefined {
  useEffect(() => {
    const { turnControlByConversation, hydrateTurnControl } = useChatStore.getState();
    if (!turnControlByConversation[taskId]) void hydrateTurnControl(taskId);
  }, [taskId]);
  return useChatStore((chat) => chat.turnControlByConversation[taskId]?.activeTurn?.turnId);
}

/** The preview's buttons may stand under the pointer before the second half of a double click. */
function singleClick(act: () => void) {
  // A press by keyboard has a `detail` of 0 and passes, as does a first click with 1.
  return (click: MouseEvent) => click.detail < 2 && act();
}

/**
 * Without `preventDefault` the browser would submit the form itself and load the page anew. Enter
 * in the field comes through here as well as the button.
 */
function submitting(act: () => void) {
  return (event: FormEvent) => {
    event.preventDefault();
    act();
  };
}

/**
 * Two conversations, no runs, one identity and five turns give "2 conversation(s), 0 run(s), 1
 * identity(s), 5 turn(s)." One active node is enough for the blocking sentence, and the same
 * condition disables the delete button.
 */
function describeDeletion({ conversationIds, agentRunIds, identityIds, turnIds, activeNodeIds }: TaskDeletePreview) {
  return (
    `${conversationIds.length} conversation(s), ${agentRunIds.length} run(s), ` +
    `${identityIds.length} identity(s), ${turnIds.length} turn(s). ` +
    (activeNodeIds.length > 0 ? 'Active descendants block deletion.' : 'This cannot be undone.')
  );
}
