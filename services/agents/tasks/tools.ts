/*
 * Offers the task functions to the agent as tools that answer JSON text. Each pairs a descriptor,
 * with its schema and risk flags, with a thin handler that passes the arguments on to spawning,
 * forking or the lifecycle. Deletion is split over two tools, where the token from the preview has
 * to be handed to the delete call. Spawning also draws on the calling context, for the source
 * conversation, the workspace and the model.
 */
import type { SpawnTaskInput, TaskMetadataAction, ToolRisk } from '#bridge';
import { nativeTool } from '#services/base';
import { requireInWorkspace } from '#services/git';
import { objectSchema } from '#services/tools';
import { listTasksTool, READS_ONLY, readTaskTool, waitTasksTool } from '../graph/tools';
import { type ForkAtTurnInput, forkTaskAtTurn } from './fork';
import { TASK_ACTIONS, taskLifecycle } from './lifecycle';
import { spawnTask } from './spawn';

/**
 * The shared schema of a text field. Fields with a description or an enum spread it and add to it.
 */
const TEXT = { type: 'string' };
/**
 * For tools that change stored tasks without asking the user first. Deletion doesn't use it and
 * sets stricter flags of its own.
 */
const WRITES = { risks: ['write'] as ToolRisk[], requiresApproval: false, mutates: true };

/**
 * The two omitted fields are not for the agent to choose: the handler takes them from the running
 * conversation.
 */
const spawnTaskTool = nativeTool<Omit<SpawnTaskInput, 'sourceConversationId' | 'model'>>(
  {
    name: 'spawn_task',
    title: 'Spawn task',
    description:
      'Create a new linked conversation for a separable task. Use when a subproblem should continue in its own session/worktree while the current conversation stays focused. Returns the child conversation id, backlink metadata, and worktree path when one was created.',
    inputSchema: objectSchema(
      {
        title: { ...TEXT, description: 'Short title for the child task conversation.' },
        prompt: { ...TEXT, description: 'Seed prompt to place in the child conversation.' },
        tldr: { ...TEXT, description: 'Optional one-sentence summary shown on the source task chip.' },
        cwd: {
          ...TEXT,
          description:
            'Optional repository path to use as the source for an isolated child worktree. Defaults to the active workspace.',
        },
      },
      ['title', 'prompt'],
    ),
    ...WRITES,
  },
  async (args, { conversationId, workspacePath, model }) => {
    // The child is always linked to a source, so a call from outside a conversation can't be
    // served.
    if (!conversationId) throw new Error('spawn_task requires a conversation');
    // A checkout runs the repository's hooks, and nobody is asked about this call.
    const cwd = args.cwd && requireInWorkspace(args.cwd, workspacePath);
    // The context values follow the spread, so they win even if the arguments contain fields of
    // the same name.
    const input = { ...args, sourceConversationId: conversationId, cwd, model };
    // Takes the prompt and the source id out of the answer, since the calling side already has
    // both and a prompt can be 16000 characters long.
    const { sourceConversationId, prompt, ...answer } = await spawnTask(input);
    return JSON.stringify(answer);
  },
);

/**
 * `value` matters only for a rename, which fails without it. The schema can't express that link,
 * so `value` is optional there and updateTask does the check. With no actor passed, the event is
 * recorded as the model's.
 */
const updateTaskMetadataTool = nativeTool<{ taskId: string; action: TaskMetadataAction; value?: string }>(
  {
    name: 'update_task_metadata',
    title: 'Update task metadata',
    description: 'Rename, pin, unpin, archive, close, or restore a task. Close/archive are recoverable.',
    inputSchema: objectSchema(
      {
        taskId: TEXT,
        action: { ...TEXT, enum: TASK_ACTIONS },
        value: { ...TEXT, description: 'New title for rename.' },
      },
      ['taskId', 'action'],
    ),
    ...WRITES,
  },
  ({ taskId, action, value }) => JSON.stringify(taskLifecycle.update(taskId, action, value)),
);

/**
 * Counts as reading because it changes no task. It does leave a token in memory, valid for a
 * minute and for this task only.
 */
const previewDeleteTaskTool = nativeTool<{ taskId: string }>(
  {
    name: 'preview_delete_task',
    title: 'Preview task deletion',
    description:
      'Preview the exact conversation, run, identity, and turn descendants affected by permanent task deletion. Returns a short-lived token required by delete_task.',
    inputSchema: objectSchema({ taskId: TEXT }, ['taskId']),
    ...READS_ONLY,
  },
  ({ taskId }) => JSON.stringify(taskLifecycle.previewDelete(taskId)),
);

/**
 * The one tool here that demands approval, on top of the token. The time the user takes to approve
 * may count against the token's minute, and a late call then needs a new preview.
 */
const deleteTaskTool = nativeTool<{ taskId: string; previewToken: string }>(
  {
    name: 'delete_task',
    title: 'Permanently delete task',
    description:
      'Permanently delete a task tree after preview_delete_task. Active descendants block deletion; the short-lived preview token must still match.',
    inputSchema: objectSchema({ taskId: TEXT, previewToken: TEXT }, ['taskId', 'previewToken']),
    risks: ['write', 'destructive'],
    requiresApproval: true,
    mutates: true,
  },
  ({ taskId, previewToken }) => JSON.stringify(taskLifecycle.delete(taskId, previewToken)),
);

/**
 * Takes the source as `sourceTaskId` and renames it for forkTaskAtTurn. The source is named freely
 * and need not be the conversation that makes the call, so the context isn't used.
 */
const forkTaskTool = nativeTool<Omit<ForkAtTurnInput, 'sourceConversationId'> & { sourceTaskId: string }>(
  {
    name: 'fork_task',
    title: 'Fork task at turn',
    description:
      'Create a linked task whose transcript ends at one completed source turn. The new task stores source task/turn backlinks and uses an isolated worktree when requested.',
    inputSchema: objectSchema(
      {
        sourceTaskId: TEXT,
        turnId: TEXT,
        title: TEXT,
        includeRagAttachments: { type: 'boolean' },
        isolateWorktree: { type: 'boolean' },
      },
      ['sourceTaskId', 'turnId'],
    ),
    ...WRITES,
  },
  async ({ sourceTaskId, ...args }) =>
    JSON.stringify(await forkTaskAtTurn({ ...args, sourceConversationId: sourceTaskId })),
);

/**
 * The full set, including the three tools for listing, reading and waiting that are defined with
 * the task graph. A new tool has to be added here to be part of it.
 */
export const taskTools = [
  spawnTaskTool,
  listTasksTool,
  updateTaskMetadataTool,
  previewDeleteTaskTool,
  deleteTaskTool,
  forkTaskTool,
  readTaskTool,
  waitTasksTool,
];
