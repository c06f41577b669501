/*
 * Tests the follow-through check against a real database, a temporary workspace and real shell
 * commands. Goals are recorded with `want`, checked with `check`, and then looked at from three
 * sides: the answer of the check, the goals in the plan and the ledger entries that later checks
 * still hold the model to. The helpers read the shared `input` when they are called, so each test
 * works on the conversation and folder that were made just before it.
 */
import { existsSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { hooks, tools } from '#bridge';
import { createConversation, listGoals } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { permissionsService, registerHooksHandlers, upsertPolicy } from '#services/tools';
import { useDatabase } from '#tests/database';
import { tempFolder, writeFiles } from '#tests/temp';
import { beginWorldModelTurn } from '../world-model/budget';
import { type FollowThroughInput, runFollowThroughCheck } from './check';
import { orderSubtasks } from './effort';
import { getOpenLedgerEntries, recordExtractedGoals } from './ledger';
import { evaluateFilePredicate, type FilePredicate, type GoalPredicate } from './predicates';

const desktop = useDatabase();
let input: FollowThroughInput;

beforeEach(() => {
  // Nothing keeps the controller, so this signal never aborts. The test of Stop passes its own.
  const { signal } = new AbortController();
  const task = { conversationId: createConversation('m').id, workspaceRoot: tempFolder() };
  input = { ...task, correlationId: 'c', signal, maxRounds: 2, atRoundCap: false };
  writeFiles(input.workspaceRoot, { 'src/a.ts': 'bug' });
});

const exists = (path: string) => ({ kind: 'file-exists', path }) as const;
const succeeds = (command: string) => ({ kind: 'command-succeeds', command }) as const;
/**
 * Each call records one goal. What is already true at this moment is left out, so files have to be
 * written before it.
 */
const want = (title: string, ...predicates: GoalPredicate[]) =>
  recordExtractedGoals(input.conversationId, [{ title, targets: [], predicates }], input.workspaceRoot);
const check = (more?: Partial<FollowThroughInput>) => runFollowThroughCheck({ ...input, ...more });
/**
 * Keyed by title, so two goals with the same title would show up as one.
 */
const statuses = () =>
  Object.fromEntries(listGoals(input.conversationId).map((goal) => [goal.title, goal.lifecycleStatus]));
const file = (name: string) => join(input.workspaceRoot, name);
const shellPolicy = (decision: 'allow' | 'deny') =>
  upsertPolicy({ scope: 'global', subjectKind: 'tool', subject: 'shell_command', decision });

test.each<[FilePredicate, boolean, string]>([
  [{ kind: 'file-absent', path: 'src' }, false, 'file still present'],
  [{ kind: 'file-absent', path: '../x' }, false, 'path "../x" is outside the workspace'],
  [{ kind: 'file-not-contains', path: 'gone', needle: 'x' }, true, 'file missing'],
  [{ kind: 'file-not-contains', path: 'src', needle: 'x' }, false, 'not a regular file'],
  [{ kind: 'file-not-contains', path: 'src/a.ts', needle: 'bug' }, false, 'needle still present'],
  [{ kind: 'file-contains', path: 'link', needle: 'import' }, false, 'path "link" is outside the workspace'],
])('%j', (predicate, met, detail) => {
  // The link leads to this very test file, which does contain `import`. Following it would meet
  // the last predicate, so the refusal can come only from the check of the path.
  symlinkSync(import.meta.filename, file('link'));
  expect(evaluateFilePredicate(predicate, input.workspaceRoot)).toMatchObject({ met, detail });
});

test('only what is not true yet becomes a goal, and a goal asked for again is not doubled', () => {
  want('Fix a', exists('src/a.ts'));
  want('Add b', exists('src/a.ts'), exists('b.ts'));
  want('Add b', exists('src/b.ts'));
  want('Add b', exists('src/a.ts'));
  // "Fix a" is already true and leaves no goal. "Add b" keeps only `b.ts` of its two predicates,
  // and the description still tells of that first request.
  expect(listGoals(input.conversationId)).toMatchObject([{ title: 'Add b', description: 'Checks: b.ts exists' }]);
  // The second "Add b" replaced the predicate with `src/b.ts`. The third asks for something that
  // is true already, and changes nothing.
  expect(getOpenLedgerEntries(input.conversationId)).toMatchObject([{ predicates: [exists('src/b.ts')] }]);
});

test('a goal that is never met is blocked when the rounds are spent', async () => {
  want('Add b', exists('b.ts'));
  // With two rounds allowed, the third check counts round 3, which is over the limit, and reports
  // 3 - 1 = 2 rounds. The fourth finds no goal left to hold the model to, so it has no note and
  // records no event.
  const notes = [await check(), await check(), await check(), await check()].map(({ systemNote }) => systemNote);
  expect(notes).toEqual([
    'Follow-through round 1/2: 1 goal(s) unmet — continuing.',
    'Follow-through round 2/2: 1 goal(s) unmet — continuing.',
    expect.stringContaining('ended after 2 round(s) with 1 goal(s) unmet: Add b.'),
    undefined,
  ]);
  expect(listGoals(input.conversationId)).toMatchObject([{ blocker: 'UNMET: file-exists b.ts (file missing)' }]);
  expect(listEvents({ type: 'world_model.followthrough', order: 'asc' })).toMatchObject([
    { payload: { phase: 'continue', round: 1, goals: 1, unmet: 1 } },
    { payload: { phase: 'continue' } },
    { payload: { phase: 'exhausted', round: 3 }, severity: 'warning' },
  ]);

  beginWorldModelTurn(input.conversationId);
  want('Add c', exists('c.ts'));
  // The new turn starts counting again: this is round 1, the cap ends it at once, and 1 - 1 = 0
  // rounds are reported. Without the reset it would be round 4.
  expect((await check({ atRoundCap: true })).systemNote).toContain('after 0 round(s)');
});

test('three commands run, each once, and a goal that could not be checked stays open without a complaint', async () => {
  shellPolicy('allow');
  // Appends, so the file shows how often and in which order the commands ran.
  const log = (word: string) => succeeds(`echo ${word} >> log`);
  want('Refused', succeeds('git reset --hard'));
  want('Met', log('a'), log('b'), log('a'), log('c'));
  want('Over budget', log('c'), log('d'));
  // "Met" uses up the three commands with a, b and c, as the second a reuses the first result.
  // "Over budget" can reuse c, but d would be the fourth. The `git reset` does not run even though
  // the policy allows the shell, and takes nothing from the three.
  expect(await check()).toEqual({ continue: false });
  expect(readFileSync(file('log'), 'utf8')).toBe('a\nb\nc\n');
  expect(statuses()).toEqual({ Refused: 'open', Met: 'completed', 'Over budget': 'open' });
  // The unchecked goals stay open in the plan but leave the ledger, so later checks do not return
  // to them.
  expect(getOpenLedgerEntries(input.conversationId)).toEqual([]);
});

test.each([
  ['a policy', () => shellPolicy('deny')],
  [
    'a hook',
    () => {
      // The policy has to allow the shell here, so that only the hook stands in the way.
      shellPolicy('allow');
      registerHooksHandlers();
      const command = "if (toolName === 'shell_command' && /published/.test(args.command)) throw 'no'";
      return desktop.call(hooks.create, { event: 'preToolUse', label: 'Guard', command });
    },
  ],
])('a command that %s forbids does not run, and is not held against the model', async (_, forbid) => {
  await forbid();
  want('Publish', succeeds('touch published'), exists('b.ts'));
  // The missing file makes the goal unmet, so that there is a complaint to look at. The pattern
  // ties the title directly to the line about the file and ends there, which leaves no room for a
  // line about the forbidden command.
  expect((await check()).complaint).toMatch(/Goal: Publish\n- UNMET file-exists b.ts: file missing$/);
  expect(existsSync(file('published'))).toBe(false);
});

test('the user is asked about a command once in a turn', async () => {
  const asked = () => desktop.received(tools.onApprovalRequired);
  async function checkAsked(times: number) {
    // Not awaited yet, because the check waits for the approval that is given below.
    const checked = check();
    await expect.poll(asked).toHaveLength(times);
    permissionsService.respond({ callId: asked().at(-1)!.callId, decision: 'allow', scope: 'once' });
    return checked;
  }
  want('Pass', succeeds('exit 3'));
  expect((await checkAsked(1)).complaint).toContain('- UNMET command-succeeds exit 3: exit 3');
  // Nobody answers a question here, so the check can finish only by not asking again. The new turn
  // below does ask, which makes the count two.
  expect((await check()).continue).toBe(true);
  beginWorldModelTurn(input.conversationId);
  await checkAsked(2);
  expect(asked()[1]).toMatchObject({ toolId: 'shell_command', args: { command: 'exit 3' } });
});

test('Stop ends the running command, starts no other and decides nothing', async () => {
  shellPolicy('allow');
  // The `tail` never ends by itself, so the check settles only if Stop ends the command. The file
  // `started` shows that it is running.
  want('Slow', succeeds('touch started; tail -f /dev/null'), succeeds('touch second'), exists('b.ts'));
  const stop = new AbortController();
  // At the cap, a decision about the missing `b.ts` would bring a note and block the goal. The
  // bare answer and the open status show that none was made.
  const checked = check({ signal: stop.signal, atRoundCap: true });
  await expect.poll(() => existsSync(file('started'))).toBe(true);
  stop.abort();
  // The elements are evaluated from left to right, so the file and the status are read after the
  // check has settled.
  expect([await checked, existsSync(file('second')), statuses()]).toEqual([
    { continue: false },
    false,
    { Slow: 'open' },
  ]);
});

// Targets that do not exist come last, and those of one folder stand together: in the third row
// `lib/2` moves ahead of `doc/1` to join `lib/1`. The second row shows that the order given is
// kept where nothing else decides, as sorting by name would put `doc/1` first.
test.each([
  [['nowhere.ts', 'src/a.ts'], 'src/a.ts nowhere.ts'],
  [['lib/2', 'doc/1'], 'lib/2 doc/1'],
  [['lib/1', 'doc/1', 'lib/2'], 'lib/1 lib/2 doc/1'],
  [['x.ts', 'lib/1', 'doc/1', 'lib/2', 'doc/2', 'src/a.ts', 'lib/3'], 'lib/1 lib/2 lib/3 doc/1 doc/2 src/a.ts x.ts'],
])('goals about %j are worked in the order %s', (targets, order) => {
  // `src/a.ts` exists from the setup, while `nowhere.ts` and `x.ts` are left missing on purpose.
  writeFiles(input.workspaceRoot, { 'lib/1': '', 'lib/2': '', 'lib/3': '', 'doc/1': '', 'doc/2': '' });
  const items = targets.map((target) => ({ targets: [target] }));
  expect(orderSubtasks(items, input).flatMap((item) => item.targets)).toEqual(order.split(' '));
});
