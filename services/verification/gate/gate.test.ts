/*
 * Tests the gate on real files: the verdict on single calls, the check of a batch in order, and
 * the repair of calls that miss their file or text. Small helpers build patch and shell calls and
 * pass them on with the task. Each test gets a workspace of its own, since several tests change
 * its files.
 */
import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Fields } from '#bridge';
import { executeApplyPatch } from '#services/tools';
import { tempFolder, writeFiles } from '#tests/temp';
import { recordShellOutcome } from '../world-model/observations';
import type { TaskWorkspace } from '../world-model/paths';
import { repairToolCall } from './repair';
import { rollforwardCalls } from './rollforward';
import { validateArgs } from './validate';
import { verdictToolResult } from './verdict';

let task: TaskWorkspace;

beforeEach(() => {
  task = { workspaceRoot: tempFolder(), conversationId: 'task' };
  // Each file serves a case: tabs.c has a byte-order mark, "\r\n" and tabs, twice.c holds the same
  // statement at two indentations, and odd.c lies in a directory with a space in its name.
  writeFiles(task.workspaceRoot, {
    'README.md': 'one\ntwo\nthree\n',
    'src/a.c': 'int a;\n',
    'src/data.c': '',
    'src/tabs.c': '\uFEFFif (a) {\r\n\tb();\r\n}\r\n',
    'src/twice.c': '\tb();\n\t\tb();\n',
    'my dir/odd.c': 'odd\n',
  });
});
// Puts back the clock that the last test replaces. The void drops the return value.
afterEach(() => void vi.restoreAllMocks());

type Call = { toolName: string; args: Fields };

const patch = (...blocks: string[]): Call => ({
  toolName: 'apply_patch',
  args: { patch: ['*** Begin Patch', ...blocks, '*** End Patch'].join('\n') },
});
/**
 * The lines carry their own prefix of space, "+" or "-". A further "@@" among them starts a second
 * hunk.
 */
const update = (path: string, ...lines: string[]) => [`*** Update File: ${path}`, '@@', ...lines].join('\n');
const shell = (command: string, cwd?: string): Call => ({ toolName: 'shell_command', args: { command, cwd } });
/**
 * Each call gets a new task object, so nothing remembered by object identity carries over from one
 * call to the next.
 */
const validate = ({ toolName, args }: Call) => validateArgs(toolName, args, { ...task });
const repair = ({ toolName, args }: Call) => repairToolCall(toolName, args, { ...task });
const refusal = (call: Call) => JSON.parse(verdictToolResult(call.toolName, validate(call)));

describe('the verdict', () => {
  // Some paths exist once quotes, escapes and the working directory are taken into account.
  // Others, such as a glob, "~" or "$HOME", must not be refused as missing files. The two updates
  // of README.md pass because the second is matched against the result of the first, where "one"
  // has become "1".
  test.each([
    shell('cat missing.txt | head'),
    shell('cat /nowhere/missing.txt'),
    shell('cat src/*.css'),
    shell('cat "my dir/odd.c"'),
    shell('cat my\\ dir/odd.c'),
    shell('cat ~/.config/app/a.c'),
    shell('cat $HOME/a.c'),
    shell('cat README.md # not missing.txt'),
    shell('type python3.11'),
    shell('cat a.c ../README.md', 'src'),
    patch(update('README.md', '-one', '+1'), update('README.md', ' 1', '-two')),
    patch(update('src/tabs.c', ' if (a) {', '-\tb();')),
  ])('lets $args pass', (call) => {
    expect(validate(call).applicable).toBe(true);
  });

  // There is no README.md in src, so the first call fails although the root has one. In the fifth,
  // the first update already removes "one" and the second finds nothing to match.
  test.each([
    [shell('cat "README.md"', 'src'), 'exists'],
    [patch('*** Add File: README.md'), 'absent'],
    [patch(update('gone.c', '-a')), 'exists'],
    [patch(update('../x.c', '-a')), 'within-workspace'],
    [patch(update('README.md', '-one'), update('README.md', '-one')), 'anchors'],
    [patch('nonsense'), 'malformed-patch'],
  ])('refuses %j for one reason', (call, kind) => {
    // The array must match in length too, so a second violation would fail the test.
    expect(refusal(call).violations).toMatchObject([{ kind, severity: 'blocking' }]);
  });

  test('quotes the file as the earlier hunks leave it, and says that it has changed', () => {
    // Notes that the conversation has seen the file as it was. The closing sentence of the
    // evidence depends on this.
    recordShellOutcome(task, 'cat README.md', true, task.workspaceRoot);
    writeFiles(task.workspaceRoot, { 'README.md': 'one\ntwo\nthree\nfour\n' });
    expect(refusal(patch(update('README.md', '-one', '@@', ' three', '-4'))).violations).toMatchObject([
      {
        hunk: 2,
        evidence: `Hunk 2 does not match the current file. The first expected line matches at line 2, but the full block does not. Current bytes:
1| two
2| three
3| four
The file changed after this conversation last observed it — re-read before editing.`,
      },
    ]);
  });

  test('names candidates, and shows five violations at most', () => {
    // Seven updates of missing files give seven violations: five are shown and two are counted as
    // omitted. For a.c there is a namesake in src to suggest.
    const { violations, omitted_violations } = refusal(
      patch(...[...'abcdefg'].map((name) => update(`${name}.c`, '-x'))),
    );
    expect([violations.length, omitted_violations]).toEqual([5, 2]);
    expect(violations[0].evidence).toContain('No file at "a.c". Closest existing candidates: src/a.c. This');
  });

  test('quotes nothing of a file that a link leads out to', () => {
    const outside = tempFolder();
    writeFiles(outside, { key: 'BEGIN\nsecret\n' });
    symlinkSync(outside, join(task.workspaceRoot, 'link'));
    // The context line matches the first line of the linked file and the deletion does not.
    // Evidence drawn from that file would quote the line "secret".
    expect(validate(patch(update('link/key', ' BEGIN', '-x'))).violations).toEqual([]);
  });
});

// The number is the index of the first call that fails, and undefined means that the whole batch
// passes. A file made by an earlier call counts as present, and after an install, a redirect or a
// change of directory a later read is not refused. In the last batch the file is deleted at index
// 1, so the read at index 2 fails.
test.each<[Call[], number | undefined]>([
  [[patch('*** Add File: n.c', '+n'), patch(update('n.c', '-n')), shell('cat n.c')], undefined],
  [[shell('npm install'), shell('cat node_modules/x/package.json')], undefined],
  [[shell('echo x > b.txt'), shell('cat b.txt')], undefined],
  [[shell('cd src'), shell('cat a.c')], undefined],
  [[shell('ls'), patch('*** Delete File: src/a.c'), shell('cat src/a.c')], 2],
])('the batch %j fails at %s', (calls, index) => {
  const rolled = rollforwardCalls(calls, task);
  expect(rolled.ok ? undefined : rolled.firstViolation.index).toBe(index);
});

describe('the repair', () => {
  // A repaired path is written as the call needs it: relative to its working directory, with its
  // quotes kept, and with other arguments untouched.
  test.each([
    [patch(update('src\\a.c', '-int a;')), patch(update('src/a.c', '-int a;'))],
    [patch(update('odd.c', '-odd')), patch(update('my dir/odd.c', '-odd'))],
    [shell('cat a.c src/data.c'), shell('cat src/a.c src/data.c')],
    [shell('head "README.md"', 'src'), shell('head "../README.md"', 'src')],
  ])('makes of %j the call %j', (sent, { args }) => {
    expect(repair(sent)).toMatchObject({ outcome: 'repaired', args, editsUsed: 1 });
  });

  test('finds the file, then takes over its indentation and keeps its line ends', () => {
    // The sent lines are indented with four spaces where the file has a tab. The added line must
    // take over the tab as well, or the file would end up with mixed indentation.
    const repaired = repair(patch(update('tabs.c', ' if (a) {', '     b();', '+    c();')));
    expect(repaired).toMatchObject({
      notes: [
        { kind: 'resolve-basename' },
        { detail: 'hunk 1 of "src/tabs.c" re-anchored to line 1 (whitespace-only mismatch)' },
      ],
    });
    // The check narrows the type; a call without a repair has already failed the expectation
    // above. Applying the patch shows that the repaired text also works on disk.
    if (repaired.outcome === 'repaired') executeApplyPatch(repaired.args, task.workspaceRoot);
    const text = readFileSync(join(task.workspaceRoot, 'src/tabs.c'), 'utf8');
    expect(text).toBe('\uFEFFif (a) {\r\n\tb();\r\n\tc();\r\n}\r\n');
  });

  // In each case a guess could hit the wrong place. A delete is not moved to a namesake, an update
  // that only adds has no text to confirm the file, "A.c" differs in case, and "long a;" is not in
  // the file. In twice.c two lines match apart from whitespace, and "..\\a.c" leads out of the
  // workspace.
  test.each([
    patch('*** Delete File: old/README.md'),
    patch(update('old/README.md', '+appended')),
    patch(update('old/README.md', '-one'), '*** Delete File: old/README.md'),
    patch(update('A.c', '-int a;')),
    patch(update('a.c', '-long a;')),
    patch(update('src/twice.c', '-  b();')),
    patch(update('..\\a.c', '-int a;')),
    shell('cat odd.c'),
  ])('leaves $args alone', (call) => {
    expect(repair(call)).toEqual({ outcome: 'verdict' });
  });

  test('sees a namesake that the user has added since the last walk', () => {
    expect(repair(shell('cat a.c')).outcome).toBe('repaired');
    // The second a.c makes the name ambiguous. An answer from the file list of the first repair
    // would still point to src/a.c.
    writeFiles(task.workspaceRoot, { 'lib/a.c': '' });
    expect(repair(shell('cat a.c')).outcome).toBe('verdict');
  });

  test('takes no name for unique after a walk that ended early', () => {
    writeFiles(task.workspaceRoot, Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`src/deep/${n}`, ''])));
    let now = 0;
    // Each reading of the clock is 10 ms later than the one before, so a walk with a time limit
    // gives up early among the 200 files.
    vi.spyOn(performance, 'now').mockImplementation(() => (now += 10));
    expect(validate(shell('cat a.c')).violations[0]?.evidence).toContain('src/a.c');
    // The file found may still be suggested, but an unvisited directory could hold another a.c, so
    // the call is not rewritten.
    expect(repair(shell('cat a.c')).outcome).toBe('verdict');
  });
});
