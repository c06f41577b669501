/*
 * Answers the interface's requests to list, create and remove worktrees. A listing goes straight
 * to git, while both changes pass through `runRecorded`, which awaits a checked plan, runs its git
 * command and records one event for the outcome. A failure is recorded first and then thrown, so
 * the caller sees the same message the event holds. The planners do the checking of arguments; the
 * one check that needs git, for commits on no branch, is added here to the removal's plan.
 */
import { type WorktreeCreateArgs, type WorktreeRemoveArgs, worktree } from '#bridge';
import { asString, errorMessage, handle } from '#services/base';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { runGit } from '../run-git';
import { holdsUnbranchedCommits, listWorktrees, realFolder } from './list';
import { folderOf, planWorktreeCreate, planWorktreeRemove, type WorktreeCommand, type WorktreePlan } from './plans';

/** What the event says besides the outcome. */
interface WorktreeDetail {
  path?: string;
  branch?: string;
  cwd?: string;
  force?: boolean;
  gitCode?: number;
  rejectedAt?: 'plan' | 'throw';
}

const EVENT_TYPES = { create: 'worktree.created', remove: 'worktree.removed' } as const;
type Change = keyof typeof EVENT_TYPES;

export function registerWorktreeHandlers(): void {
  handle(worktree.list, (args) => listWorktrees(folderOf(args)));
  handle(worktree.create, createWorktree);
  handle(worktree.remove, removeWorktree);
}

async function createWorktree(args: WorktreeCreateArgs) {
  // Read before anything is checked, so that a refused request is still recorded with what it
  // asked for.
  const sent = { ...placeOf(args), branch: asString(args?.branch) };
  const { wtPath } = await runRecorded('create', sent, async () => planWorktreeCreate(args));
  // Spelt as the list spells it, so that a task made for the worktree is known to live there.
  return { path: realFolder(wtPath), branch: args.branch };
}

async function removeWorktree(args: WorktreeRemoveArgs): Promise<true> {
  const force = args?.force === true;
  // The check runs inside the plan step, so its refusal is recorded like any other. `plan.ok` is
  // tested first because a refused plan has no `value`, and `force` skips the search for commits
  // altogether.
  await runRecorded('remove', { ...placeOf(args), force }, async () => {
    const plan = planWorktreeRemove(args);
    if (!plan.ok || force || !(await holdsUnbranchedCommits(plan.value.cwd, plan.value.wtPath))) return plan;
    return { ok: false, error: 'Worktree has commits that are on no branch. Create a branch there first.' };
  });
  return true;
}

function placeOf(args?: WorktreeRemoveArgs): WorktreeDetail {
  return { path: asString(args?.path), cwd: asString(args?.cwd) };
}

/** Plans a change and runs it. However it ends, one event says so. */
async function runRecorded(
  change: Change,
  sent: WorktreeDetail,
  makePlan: () => Promise<WorktreePlan>,
): Promise<WorktreeCommand> {
  const arrivedAt = Date.now();
  // Returns `never`, which lets the compiler treat `plan` as present and accepted after the calls
  // below.
  function fail(error: string, detail: WorktreeDetail): never {
    emitWorktreeEvent(change, arrivedAt, { ...sent, ...detail }, error);
    throw new Error(error);
  }

  // Since `makePlan` is async, even a planner that throws at once, say while destructuring missing
  // arguments, arrives here as a rejection and is recorded as "throw".
  const plan = await makePlan().catch((error) => fail(errorMessage(error), { rejectedAt: 'throw' }));
  if (!plan.ok) fail(plan.error, { rejectedAt: 'plan' });
  const { cwd, wtPath: path, gitArgs } = plan.value;
  const { code, stderr } = await runGit(gitArgs, cwd);
  // From here on the planned path and folder replace the ones sent: a relative "x" is recorded as
  // the absolute folder git was given.
  if (code !== 0) fail(stderr.trim() || `${change} failed`, { path, cwd, gitCode: code });
  emitWorktreeEvent(change, arrivedAt, { ...sent, path, cwd });
  return plan.value;
}

function emitWorktreeEvent(change: Change, arrivedAt: number, detail: WorktreeDetail, error?: string): void {
  recordEvent({
    type: EVENT_TYPES[change],
    actorKind: 'user',
    severity: error ? 'error' : 'info',
    workspacePath: detail.cwd,
    entityKind: 'worktree',
    entityId: detail.path,
    payload: { ok: !error, ...detail, durationMs: Date.now() - arrivedAt, errorPreview: boundedJsonPreview(error) },
  });
}
