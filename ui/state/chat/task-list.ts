// The list of tasks is loaded after every turn. With 10,000 tasks it weighs 4 MB and holds up the back end and the
// window alike, so a long list is brought up to date with only the tasks that have changed.

import type { Conversation } from '#bridge';
import { request } from '../request';

/** A shorter list costs too little to be worth the merge. */
const LONG_LIST = 500;
/** A change may be saved a moment after it took its time, by another process of the program. */
const OVERLAP_MS = 5000;

/** The time of the newest change that an answer has told of. */
let knownUntil = 0;

/** Every task, the most recently changed first; undefined after a failure. `listed` gives those known by now. */
export async function fetchTaskList(listed: () => Conversation[]): Promise<Conversation[] | undefined> {
  const tasks = (listed().length >= LONG_LIST && (await withChanges(listed))) || (await wholeList());
  // A task from the future, stamped by a wrong clock, must not hide the changes until then.
  if (tasks) knownUntil = Math.min(tasks[0]?.updatedAt ?? 0, Date.now());
  return tasks;
}

async function wholeList(): Promise<Conversation[] | undefined> {
  const answer = await request(window.api.conversation.list());
  return answer.success ? answer.data : undefined;
}

async function withChanges(listed: () => Conversation[]): Promise<Conversation[] | undefined> {
  const answer = await request(window.api.conversation.listChanged(knownUntil - OVERLAP_MS));
  if (!answer.success) return undefined;
  const { changed, total } = answer.data;
  const changedIds = new Set(changed.map(({ id }) => id));
  const tasks = [...changed, ...listed().filter(({ id }) => !changedIds.has(id))];
  // Only the count tells of a task that was deleted elsewhere, or imported with its old dates.
  return tasks.length === total ? tasks.sort((a, b) => b.updatedAt - a.updatedAt) : undefined;
}
