/*
 * Tests the two workspace tools and the helpers beneath them against real temporary folders, git
 * repositories and npm scripts. The first group covers how commands are inferred, selected,
 * launched and measured, and a separate test covers the diff hash. The last two groups call the
 * tool handlers directly and check their JSON answers, along with the contracts and receipts in
 * the database. Several tests plant programs that leave a marker file when run, so that a missing
 * file shows that nothing was executed.
 */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { Fields } from '#bridge';
import { sha256Hex } from '#services/base';
import { getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { createRepository, PLAIN_GIT } from '#tests/git';
import { type Files, tempFolder, writeFiles } from '#tests/temp';
import { createChangeContract } from '../proof/contracts';
import { listProofReceipts } from '../proof/receipts';
import { launchableForm, selectVerificationCommands } from './commands';
import { currentDiffHash } from './git-state';
import { parseVerificationMetrics } from './metrics';
import { inferVerificationCommands, readPackageManifest } from './project';
import { verifyWorkspaceTool } from './verify-workspace';
import { workspaceContextTool } from './workspace-context';

useDatabase();
// The variables are stubbed before each test because the git and npm processes started here read
// their settings from the environment. The npm setting keeps update notices out of the captured
// output.
beforeEach(() => {
  for (const [name, value] of Object.entries({ ...PLAIN_GIT, npm_config_update_notifier: 'false' }))
    vi.stubEnv(name, value);
});

const manifest = (scripts: Fields, more?: Fields) => ({ 'package.json': JSON.stringify({ scripts, ...more }) });
/**
 * Makes a manifest whose scripts all run the shell's "true", for tests where only the script names
 * matter.
 */
const named = (...names: string[]) => manifest(Object.fromEntries(names.map((name) => [name, 'true'])));

function folderWith(files: Files): string {
  const folder = tempFolder();
  writeFiles(folder, files);
  return folder;
}

describe('the commands', () => {
  const tsc = (name: string) => `npx tsc --noEmit -p ${name}`;

  // Each row gives a label, the files of the folder and the exact commands expected, in order. In
  // the first, "build" and "testing" are passed over. In the second, a typecheck script replaces
  // the tsc command. The last has a byte order mark, comments, trailing commas and a "//" inside a
  // string, which a plain JSON parse or a careless comment stripper would get wrong. It also shows
  // that a tsconfig with only references is not checked itself, while one with an include is.
  test.each<[string, Files, string[]]>([
    ['scripts', named('lint:fix', 'build', 'test', 'testing'), ['npm run lint:fix', 'npm test']],
    ['a type check of its own', { ...named('typecheck'), 'tsconfig.json': '{}' }, ['npm run typecheck']],
    [
      'a broken manifest',
      { 'package.json': '{', 'tsconfig.json': '{}', 'tsconfig.a.b.json': '' },
      [tsc('tsconfig.json')],
    ],
    [
      'a tsconfig that only refers to others',
      {
        'tsconfig.json': '\uFEFF{ // A solution\n "files": [], /* none */ "references": [{ "path": "a//b" },], }',
        'tsconfig.app.json': '{ "files": [], "include": ["src/**/*"], "references": [] }',
      },
      [tsc('tsconfig.app.json')],
    ],
  ])('are inferred from %s', (_, files, expected) => {
    const folder = folderWith(files);
    expect(inferVerificationCommands(folder, readPackageManifest(folder))).toEqual(expected);
  });

  test('that rewrite files run only when asked for, and those that never end do not run at all', () => {
    // The checks contain "fix", "format" and "ui" inside longer words, so a plain substring match
    // would wrongly sort them with the other two groups.
    const [checks, rewriting, endless] = [
      ['test:fixtures', 'lint:formatting', 'test:uikit'],
      ['format:check', 'lint:fix', 'test:update-snapshots', 'lint:reformat'],
      ['test:watch', 'test:e2e-ui', 'format:watch'],
    ].map((names) => names.map((name) => `npm run ${name}`)) as [string[], string[], string[]];
    const all = [...checks, ...rewriting, ...endless];
    // By default the three checks run and the other seven commands are reported as skipped.
    expect(selectVerificationCommands(all, {})).toMatchObject({
      commands: checks,
      skippedCommands: [...rewriting, ...endless],
    });
    // Asking for format scripts makes seven commands eligible, three checks and four that rewrite.
    // The cap keeps the first six, and the seventh, "lint:reformat", shows up only in the note's
    // count, not among the skipped.
    expect(selectVerificationCommands(all, { include_format: true })).toEqual({
      commands: all.slice(0, 6),
      skippedCommands: endless,
      notes: ['commands capped at 6 of 7', expect.stringContaining('always skipped')],
    });
    // An empty list selects nothing, which differs from leaving the list out.
    expect(selectVerificationCommands(all, { commands: [] })).toEqual({ commands: [], skippedCommands: [], notes: [] });
  });

  test('name the batch files of npm on Windows', () => {
    // The project is called "npm" on purpose: only the program at the start may get the batch file
    // ending, not a later word that looks like one.
    expect(launchableForm(tsc('npm'), 'win32')).toBe('npx.cmd tsc --noEmit -p npm');
  });

  test.each([
    [
      'npm test',
      'Tests  3 passed | 1 skipped (4)',
      { commandKind: 'test', tests: { passed: 3, skipped: 1, failed: 0 } },
    ],
    [
      'npm run test:a',
      'Tests: 2 failed, 5 passed',
      { commandKind: 'test', tests: { passed: 5, skipped: 0, failed: 2 } },
    ],
    [
      'npx vitest run',
      'Test Files  1 failed | 2 passed (3)\n     Tests  2 failed | 1 skipped (3)',
      { commandKind: 'test', tests: { passed: 0, skipped: 1, failed: 2 } },
    ],
    [
      'npm run lint',
      '12 problems (1 error, 11 warnings)',
      { commandKind: 'lint', eslint: { problems: 12, errors: 1, warnings: 11 } },
    ],
    [tsc('tsconfig.json'), '', { commandKind: 'typecheck', typescript: { project: 'tsconfig.json', ok: false } }],
    ['npm run check', 'fine', { commandKind: 'verify', metricsParseStatus: 'partial' }],
  ])('have their figures read: %s', (command, stderr, expected) => {
    // The figures are passed in stderr with an empty stdout, so these rows also prove that stderr
    // is read.
    const metrics = parseVerificationMetrics(command, { stdout: '', stderr, exitCode: 1 });
    // The row's fields are spread last, so the one with unrecognised output can replace the "ok"
    // parse status with "partial". In the vitest row the "Test Files" line must not be counted:
    // its two passed files would otherwise show up as passed tests.
    expect(metrics).toEqual({ exitCode: 1, metricsParseStatus: 'ok', ...expected });
  });
});

// Covers three things in turn: the exact text that is hashed, that each kind of change gives a new
// hash, and that programs configured in the repository stay unused.
test('the diff hash follows every uncommitted change, from any folder, and runs no program of the repository', async () => {
  expect(await currentDiffHash(tempFolder())).toBeUndefined();
  const { root, git, write } = createRepository({
    'src/a': 'a\n',
    '.gitignore': 'out\n',
    '.gitattributes': '* diff=own',
  });
  write({ 'src/a': 'b\n', out: 'ignored' });
  // Pins the hashed text: the unstaged diff, a separator and an empty staged part, with nothing
  // for the ignored file. This has to come before the settings below, because the plain git diff
  // used for comparison would itself run the configured programs.
  expect(await currentDiffHash(root)).toBe(sha256Hex(`${git('diff', '--binary')}\n\n---staged---\n`));

  // The first setting applies to every diff, the second to files with the "own" attribute, which
  // .gitattributes gives to all paths. Either program would create the marker file when run.
  for (const setting of ['diff.external', 'diff.own.textconv']) git('config', setting, 'touch .git/ran; cat');
  const hashes = new Set([await currentDiffHash(root)]);
  // The steps build on each other: staging without a new edit, an untracked file whose name has a
  // space and an accent, new content of the same length in it, and a large file that then grows by
  // one byte.
  const changes = [
    () => git('add', 'src/a'),
    () => write({ 'né w': '1' }),
    () => write({ 'né w': '2' }),
    () => write({ large: Buffer.alloc(3_000_000) }),
    () => write({ large: Buffer.alloc(3_000_001) }),
  ];
  for (const change of changes) {
    change();
    hashes.add(await currentDiffHash(root));
  }
  // The set starts with one hash, so five changes must bring it to six. A change that went
  // unnoticed would repeat a hash and leave the set smaller.
  expect(hashes.size).toBe(changes.length + 1);
  // A set keeps insertion order, so its last entry is the hash of the final state, and asking from
  // a subfolder must give the same.
  expect(await currentDiffHash(join(root, 'src'))).toBe([...hashes].at(-1));
  expect(existsSync(join(root, '.git/ran'))).toBe(false);
});

describe('workspace_context', () => {
  // The conversation id is fixed at "c1", so a contract has to be created under that id to appear
  // in the answer.
  const ask = async (workspacePath: string, args: Fields = {}) =>
    String(await workspaceContextTool.handler(args, { workspacePath, conversationId: 'c1' }));

  test('describes the project, its branch and its contract', async () => {
    const project = manifest(
      { test: 'x', lint: 'x' },
      { name: 'p', dependencies: { next: '1' }, devDependencies: { react: '1' } },
    );
    const { root, git, commit, write, addOrigin } = createRepository({
      ...project,
      'readme.md': '',
      'CONTRIBUTING.md/a': '',
    });
    // The push has to come before the next commit to leave the branch one ahead, and the last
    // write stays uncommitted to make the workspace dirty.
    addOrigin();
    git('push', '-u', 'origin', 'main');
    commit({ 'AGENTS.md': '' });
    write({ 'readme.md': 'changed' });
    const { id } = createChangeContract({ conversationId: 'c1', goal: 'g', verificationCommands: ['npm run lint'] });
    // The arrays must match in full. CONTRIBUTING.md is a folder here and so is not listed, and
    // "readme.md" is found despite its case. The lint command is named by both the contract and
    // the scripts, yet is recommended once, ahead of the test.
    expect(JSON.parse(await ask(root))).toMatchObject({
      git: { branch: 'main', ahead: 1, behind: 0, isDirty: true, changedFiles: [{ status: 'M', path: 'readme.md' }] },
      package: { name: 'p', scripts: { test: 'x' } },
      frameworks: ['react', 'nextjs'],
      instructionFiles: ['AGENTS.md', 'README.md'],
      proof: { activeContract: { id }, recommendedVerificationCommands: ['npm run lint', 'npm test'], notes: [] },
    });
  });

  test('gives up the changed files first to fit its cap', async () => {
    const { root, write } = createRepository();
    write(Object.fromEntries(Array.from({ length: 25 }, (_, index) => [index, ''])));
    const whole = await ask(root);
    expect(JSON.parse(whole).git).toMatchObject({ branch: 'main', changedFiles: { length: 20 }, totalChanged: 25 });
    // A cap one character below the full length is enough to bring the list down from 20 files to
    // five, and the answer must still parse as JSON.
    expect(JSON.parse(await ask(root, { cap_bytes: whole.length - 1 }))).toMatchObject({
      git: { changedFiles: { length: 5 }, truncated: true },
      notes: ['changedFiles truncated to first 5 (workspace has 25 changed)'],
    });
    // At this size the shorter list does not fit either, so the text itself is cut: 100.5 is
    // rounded down to 100, and 32 characters are kept back for the mark, which leaves 68.
    expect(await ask(root, { cap_bytes: 100.5 })).toBe(`${whole.slice(0, 68)}\n[… truncated …]`);
  });

  test.each(['own', 'a=b'])('runs no program that the repository names, such as the filter "%s"', async (name) => {
    const files = { a: 'a', '.gitattributes': `* filter=${name}` };
    const { root, git, commit, write } = createRepository(files);
    git('clone', createRepository(files).root, 'nested');
    commit({ b: 'lost' });
    // The marker lies outside the repository, so it could not appear there as a change of its own.
    const ran = join(tempFolder(), 'ran');
    // The filter is configured in the outer repository and in the nested clone, because a status
    // that descends into the clone would use the clone's own settings.
    for (const folder of ['.', 'nested']) git('-C', folder, 'config', `filter.${name}.clean`, `touch ${ran}; cat`);
    // Git reads a file only when its size does not show the change.
    write({ a: 'b', 'nested/a': 'b' });
    // With the plain name the change is still detected. With the name that contains an equals sign
    // the summary gives an error about the filter instead of a status.
    const status = name === 'own' ? { isDirty: true } : { error: expect.stringContaining('filter') };
    expect(JSON.parse(await ask(root)).git).toMatchObject(status);
    await currentDiffHash(root);

    // An object that a partial clone lacks is fetched, with the program that the remote names.
    const blob = git('rev-parse', 'HEAD:b');
    // Loose git objects are stored under the first two digits of their hash, so this removes the
    // committed content of "b" and nothing else.
    rmSync(join(root, '.git/objects', blob.slice(0, 2), blob.slice(2)));
    const remote = { url: root, promisor: 'true', uploadpack: `touch ${ran}; false` };
    for (const [key, value] of Object.entries(remote)) git('config', `remote.origin.${key}`, value);
    // Comparing the changed file with its committed version needs the object just removed, which
    // is what would set off a fetch.
    write({ b: 'changed' });
    await currentDiffHash(root);
    expect(existsSync(ran)).toBe(false);
  });

  test('answers without git and without receipts, but not about a folder outside', async () => {
    // Dropping the table makes the receipt query throw. The answer must then carry a note in place
    // of the receipts.
    getDb().exec('DROP TABLE proof_receipts');
    expect(JSON.parse(await ask(tempFolder()))).toMatchObject({
      git: { branch: null, error: expect.stringContaining('not a git repository') },
      package: null,
      proof: { notes: [expect.stringMatching(/^proof receipts unavailable: no such table/)] },
    });
    await expect(ask(tempFolder(), { cwd: '../x' })).rejects.toThrow(
      'workspace_context: cwd "../x" resolves outside the workspace root.',
    );
  });
});

describe('verify_workspace', () => {
  async function verify(workspacePath: string, args: Fields = {}, signal?: AbortSignal) {
    const answer = await verifyWorkspaceTool.handler(args, { workspacePath, conversationId: 'c1', signal });
    // A handler may answer with a bare string, but this tool answers with a result and a status,
    // so the string case is excluded from the type.
    const { result, status } = answer as Exclude<typeof answer, string>;
    return { status, report: JSON.parse(result) };
  }

  test('runs nothing that was not inferred', async () => {
    expect(await verify(tempFolder())).toMatchObject({
      status: 'done',
      report: { status: 'skipped', notes: ['No verification commands were inferred for this workspace.'] },
    });
    // One unknown command refuses the whole call: "npm test" was inferred but does not run either,
    // and the check below finds no receipt.
    const refused = verify(folderWith(named('test')), { commands: ['npm test', 'npm publish'] });
    await expect(refused).rejects.toThrow('not one of the inferred verification commands: npm publish');
    expect(listProofReceipts()).toEqual([]);
  });

  test('runs in the folder asked for, under the active contract, with downloads refused', async () => {
    const root = tempFolder();
    // The script prints npm's "yes" setting and then 4000 numbered lines, about 18,900 characters,
    // well past the preview cap of 8000.
    writeFiles(join(root, 'app'), manifest({ test: 'npm config get yes; seq 4000' }));
    const { id: contractId } = createChangeContract({ conversationId: 'c1', goal: 'g' });
    // A negative timeout must be ignored. Handed on to the shell, it would count as no time left
    // and the check would fail.
    const { status, report } = await verify(root, { cwd: 'app', timeout_ms: -1 });
    expect([status, report.status]).toEqual(['done', 'passed']);
    // The "false" comes from npm itself and shows that the setting reached the script. The s flag
    // lets the dot run across the numbered lines up to the truncation mark.
    expect(report.results[0].stdoutPreview).toMatch(/\nfalse\n1\n.*\n\.\.\. \(truncated\)$/s);
    expect(listProofReceipts()).toMatchObject([
      { id: report.results[0].receiptId, contractId, workspacePath: root, cwd: join(root, 'app') },
    ]);
  });

  test('a check that runs out of time has failed', async () => {
    // This script never ends by itself, so only the timeout can finish it.
    const { report } = await verify(folderWith(manifest({ test: 'tail -f package.json' })), { timeout_ms: 1 });
    expect(report).toMatchObject({ status: 'failed', results: [{ ok: false, timedOut: true }] });
  });

  test('a stop ends the running check, and the later ones neither start nor get a receipt', async () => {
    const root = folderWith(manifest({ test: 'touch began; tail -f began', lint: 'touch later' }));
    const turn = new AbortController();
    // The expectation is attached before the stop, so the rejection already has a handler when it
    // arrives.
    const stopped = expect(verify(root, {}, turn.signal)).rejects.toThrow('Stop');
    // Waits until the script is really running. A stop before that would start nothing and leave
    // no receipt to check.
    await expect.poll(() => existsSync(join(root, 'began'))).toBe(true);
    turn.abort(new Error('Stop'));
    await stopped;
    // The interrupted check had started, so it keeps a failed receipt. The lint check has neither
    // a receipt nor its file.
    expect(listProofReceipts()).toMatchObject([{ command: 'npm test', status: 'failed' }]);
    expect(existsSync(join(root, 'later'))).toBe(false);
  });
});
