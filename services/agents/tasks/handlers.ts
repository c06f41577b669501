// "tasks:" names two things: the task graph with its lifecycle, and the runs of sub-agents.

import { type Fields, type SpawnTaskInput, type TaskMetadataAction, tasks } from '#bridge';
import { asString, handle, isRecord, messageOr } from '#services/base';
import { loadTaskGraph } from '../graph/pages';
import { readTaskSnapshot } from '../graph/snapshot';
import { waitForTasks } from '../graph/wait';
import { stopRun } from '../runs/stop';
import { getRun, getRunOutput, listRuns, updateRun } from '../runs/store';
import { TASK_ACTIONS, taskLifecycle } from './lifecycle';
import { spawnTask } from './spawn';

/**
 * Binds each channel to its function along with a fallback message for failures. The first group
 * works on task ids, the second on run ids and passes through withRun where it takes one.
 */
export function registerTasksHandlers(): void {
  // A call without a query is read as an empty one, as is a missing filter for the run list below.
  handle(tasks.graph, (query) => loadTaskGraph(query ?? {}), messageOr('task graph failed'));
  handle(tasks.readGraphTask, (taskId) => readTaskSnapshot(taskId), messageOr('task read failed'));
  handle(tasks.waitGraph, (targets, timeoutMs?) => waitForTasks(targets, { timeoutMs }), messageOr('task wait failed'));
  handle(tasks.updateMetadata, updateMetadata, messageOr('task update failed'));
  handle(tasks.previewDelete, taskLifecycle.previewDelete, messageOr('task delete preview failed'));
  // The actor is given here because the lifecycle assumes 'model' when none is named.
  handle(
    tasks.deleteGraphTask,
    (id, token) => taskLifecycle.delete(id, token, 'user'),
    messageOr('task delete failed'),
  );
  handle(tasks.spawn, spawn, messageOr('spawn failed'));

  handle(tasks.list, (filter?) => listRuns(filter ?? {}), messageOr('list failed'));
  handle(tasks.get, (id) => withRun(id, getRun), messageOr('get failed'));
  handle(tasks.output, (id) => withRun(id, getRunOutput), messageOr('output failed'));
  handle(tasks.stop, (id) => withRun(id, stopRun), messageOr('stop failed'));
  handle(tasks.update, (id, patch) => withRun(id, () => relabel(id, patch)), messageOr('update failed'));
}

function updateMetadata(taskId: string, action: TaskMetadataAction, value?: string) {
  // The declared type does not hold at run time for a value that comes over the bridge, so the
  // action is compared with the known names.
  if (!TASK_ACTIONS.includes(action)) throw new Error('invalid lifecycle action');
  return taskLifecycle.update(taskId, action, value, 'user');
}

function spawn(payload: SpawnTaskInput) {
  if (!isRecord(payload)) throw new Error('payload must be an object');
  return spawnTask(payload);
}

function relabel(id: string, patch: Fields) {
  if (!isRecord(patch)) throw new Error('patch must be an object');
  updateRun(id, patch);
  // Reads the run again after the update, so the answer is what is stored. If there is no such
  // run, withRun turns the null into 'not found'.
  return getRun(id);
}

function withRun<Answer>(id: string, work: (id: string) => Answer | null): Answer {
  if (!asString(id)) throw new Error('id required');
  const answer = work(id);
  // Any falsy answer counts as missing, so `work` must not use 0 or an empty string as a valid
  // result.
  if (!answer) throw new Error('not found');
  return answer;
}
