/*
 * Exercises the world model from the reading of a command's words to the refusal of a repeated
 * search, the freshness of files and the file index. Each test works in a temporary folder of its
 * own, under the same conversation id. Classification and settings are checked by calling their
 * functions directly. Freshness and index tests record commands through `ran` without running
 * them, whereas the search tests run real commands through the shell tool and pass on what it
 * answers, because the text of a failed search decides how it is recorded.
 */
import { mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { shellCommandTool } from '#services/exec';
import { createDocumentTool, toolRegistry } from '#services/tools';
import { useDatabase } from '#tests/database';
import { tempFolder, writeFiles } from '#tests/temp';
import { buildLocationBelief } from './beliefs';
import { classifyShellCommand, isKnownReadOnly } from './commands';
import { resolveWorldModelConfig } from './config';
import { buildFileIndex } from './file-index';
import { checkFreshness, recordShellOutcome } from './observations';
import { recordWorldModelOutcome } from './outcome';
import type { TaskWorkspace } from './paths';
import { checkSearchRedundancy } from './searches';

useDatabase();
let task: TaskWorkspace;

beforeEach(() => {
  task = { workspaceRoot: tempFolder(), conversationId: 'task' };
});
afterEach(() => void vi.restoreAllMocks());

/**
 * Nothing is executed: `rm c.c` leaves the file on disk, and a test that needs a changed file must
 * write it itself.
 */
const ran = (command: string, cleanly = true) => recordShellOutcome(task, command, cleanly, task.workspaceRoot);

test('settings that make no sense are bounded or replaced', () => {
  // These repeat the values in `DEFAULT_APP_SETTINGS` and have to change with them.
  const defaults = { mode: 'full', repairBudget: 5, followThroughRounds: 5, extractionModel: null };
  expect(resolveWorldModelConfig(null)).toEqual(defaults);
  expect(
    resolveWorldModelConfig({
      worldModelRepairBudget: 99,
      worldModelFollowThroughRounds: -1,
      worldModelExtractionModel: ' ',
    }),
  ).toEqual({ ...defaults, repairBudget: 25, followThroughRounds: 0 });
});

// A row names only what differs from an empty result. In the second, `&&` touches a quote and does
// not split, so the whole line counts as one `echo`. In the third, `foo.x` is dropped as the
// search pattern, while `2>/dev/null` passes for a path because of its slashes. `Makefile` has
// neither slash nor extension and is not reported. `git commit -m wip` names no path, so it is
// only marked as able to change files.
test.each([
  ['echo "a" && rm b.txt', { writes: ['b.txt'] }],
  ['echo "a"&&rm b.txt', {}],
  ['grep foo.x a.c 2>/dev/null', { reads: ['a.c', '2>/dev/null'], writes: ['/dev/null'] }],
  ['/bin/CAT.exe "a.c" Makefile | tee b.c; ls src/', { reads: ['a.c'], writes: ['b.c'] }],
  ['git diff src/a.c || git checkout b.c', { reads: ['src/a.c'], writes: ['b.c'] }],
  ['sed -i s/a/b/ x.c\nsed -n 1,5p y.c', { reads: ['y.c'], writes: ['x.c'] }],
  ['git commit -m wip', { mutationCapable: true }],
  ['make test 2>&1', { mutationCapable: true }],
])('what %j does', (command, effects) => {
  expect(classifyShellCommand(command)).toEqual({ reads: [], writes: [], mutationCapable: false, ...effects });
});

test('a command is read-only only when every step of it is known to be', () => {
  // The `>` within quotes is blanked out before the check, and `2>/dev/null` and `2>&1` are
  // removed, so none of them counts as a redirection.
  const known = ['cd a && git log | head', 'grep -E "a|b > c" x 2>/dev/null', 'find . -name x 2>&1'];
  // `echo "a"&&rm b` is caught here, unlike in the table above, because quoted texts are blanked
  // before the line is split. `$(rm b)` is looked for in the raw text, since blanking would hide
  // it.
  const others = [
    'echo "a"&&rm b',
    'ls & rm b',
    'echo "$(rm b)"',
    'echo a > b',
    'git switch x',
    'find . -delete',
    './x',
  ];
  // `filter` keeps the order, so this one comparison proves both that each known command passes
  // and that each other one fails.
  expect([...known, ...others].filter(isKnownReadOnly)).toEqual(known);
});

test('a small file is fresh by its content, a large one by its size and time', () => {
  // At 3 MiB, `big.bin` is above the 2 MiB limit and gets no hash.
  writeFiles(task.workspaceRoot, { 'a.c': 'a', 'b.c': 'b', 'c.c': 'c', 'big.bin': Buffer.alloc(3 * 1024 * 1024) });
  const files = ['a.c', 'b.c', 'c.c', 'big.bin'].map((name) => join(task.workspaceRoot, name));
  ran('cat a.c b.c c.c big.bin');
  // A failed command still drops the record of the file that it names, hence "unobserved" for a
  // file that exists.
  ran('rm c.c', false);
  writeFiles(task.workspaceRoot, { 'b.c': 'x' });
  // All times move. `a.c` stays fresh through its hash, whereas `big.bin` turns stale although its
  // bytes are the same.
  for (const file of files) utimesSync(file, 1, 1);
  expect(files.map((file) => checkFreshness('task', file))).toEqual(['fresh', 'stale', 'unobserved', 'stale']);
});

describe('a search', () => {
  const SEARCH = 'grep -r foo src';

  async function run(command: string) {
    const context = { workspacePath: task.workspaceRoot, conversationId: task.conversationId };
    const answer = (await shellCommandTool.handler({ command }, context)) as { result: string; status: 'done' };
    recordWorldModelOutcome(task, { toolName: 'shell_command', args: { command }, ...answer });
  }

  beforeEach(() => writeFiles(task.workspaceRoot, { 'src/a.c': 'a', 'lib/b.c': 'b', '.hidden/c': '' }));

  test('that is repeated is told what has been tried and what has not', async () => {
    // `grep -r a src` has a match and is missing from the list below. `git status` expires
    // nothing, whether it succeeds or fails. Three empty searches remain, just enough for the hint
    // to ask the user.
    for (const command of [SEARCH, 'grep -r a src', 'grep -r x src', 'git status', 'grep -r y src']) await run(command);
    // The uneven spaces do not matter, since the key joins the words with single ones.
    const answer = checkSearchRedundancy(task, ' grep  -r foo src');
    expect(answer.redundant && JSON.parse(answer.message)).toMatchObject({
      searches_since_last_edit: ['foo', 'x', 'y'].map((word) => `- "grep -r ${word} src" → 0 matches`),
      top_level_dirs_not_yet_searched: ['lib'],
      hint: expect.stringContaining('ask_user_question'),
    });
  });

  // Three different reasons: the first finds something, the second ends with an error and is not
  // recorded, and the third is a pipeline and so no lone search.
  test.each(['grep -r a src', 'grep -r foo nowhere', 'grep -r foo src | cat'])(
    'like %j may be repeated',
    async (command) => {
      await run(command);
      expect(checkSearchRedundancy(task, command).redundant).toBe(false);
    },
  );

  test('may be repeated after a command or a tool that could have changed something', async () => {
    const isRefused = () => checkSearchRedundancy(task, SEARCH).redundant;
    await run(SEARCH);
    await run('pwd');
    expect(isRefused()).toBe(true);
    await run('true');
    expect(isRefused()).toBe(false);

    // The earlier record has expired, so the search needs a new one before it can be refused
    // again.
    await run(SEARCH);
    expect(isRefused()).toBe(true);
    // Only the descriptor matters here. The outcome looks it up by the tool's name, and the tool
    // itself is not called.
    toolRegistry.registerNative({ ...createDocumentTool.descriptor, mutates: true }, createDocumentTool.handler);
    recordWorldModelOutcome(task, { toolName: 'create_document', args: {}, result: '', status: 'done' });
    expect(isRefused()).toBe(false);
  });
});

describe('the file index', () => {
  test('ranks files by name and by directory', () => {
    // The walk skips `dist` and `.git`, so their copies of the name must not appear among the
    // candidates.
    const names = ['docs/utils.c', 'src/Utils.c', 'dist/utils.c', '.git/utils.c', 'server/api.h', 'src/userService.c'];
    writeFiles(task.workspaceRoot, Object.fromEntries(names.map((name) => [name, ''])));
    const candidates = (name: string) => buildLocationBelief(task, name).candidates;
    expect(candidates('x\\utils.c')).toEqual([
      { path: 'src/Utils.c', weight: expect.closeTo(3 / 3.9) },
      { path: 'docs/utils.c', weight: expect.closeTo(0.9 / 3.9) },
    ]);
    expect(['api.c', 'user.c', 'ser.c'].map((name) => candidates(name).map(({ path }) => path))).toEqual([
      ['server/api.h'],
      ['src/userService.c'],
      [],
    ]);
  });

  test('is kept until the conversation writes, and for eight workspaces at most', () => {
    const first = buildFileIndex(task);
    // A copy of `task` is another object, but that matters only when `fresh` is asked for.
    expect(buildFileIndex({ ...task })).toBe(first);
    ran('touch a.c');
    const second = buildFileIndex(task);
    expect(second).not.toBe(first);
    // Eight more workspaces make nine, and the least recently used of them, this test's own, is
    // dropped.
    for (let n = 0; n < 8; n++) buildFileIndex({ ...task, workspaceRoot: tempFolder() });
    expect(buildFileIndex(task)).not.toBe(second);
  });

  test('gives up on a slow disk', () => {
    // The time limit is ignored for the first 100 entries, so there must be clearly more than
    // that.
    for (let n = 0; n < 200; n++) mkdirSync(join(task.workspaceRoot, `d${n}`));
    let now = 0;
    // Each reading adds 10 ms. The first gives 10 and so a deadline of 260. Entry 101 is the first
    // to read the clock again, at 20, and entry 126 reads 270 and ends the walk.
    vi.spyOn(performance, 'now').mockImplementation(() => (now += 10));
    expect(buildFileIndex(task).capped).toBe(true);
  });
});
