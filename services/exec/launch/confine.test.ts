import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { BUBBLEWRAP_WORKS, makeWorktree, pathWithoutBubblewrap, put, separateFolders } from '#tests/commands';
import { executeShellCommand } from '../one-shot';
import { confine } from './confine';

let at: ReturnType<typeof separateFolders>;
const systemWithoutBubblewrap = pathWithoutBubblewrap();

beforeEach(() => {
  at = separateFolders();
  for (const [name, value] of Object.entries(at.env)) vi.stubEnv(name, value);
  putOnPath();
});

const run = (command: string, env?: Record<string, string>) => executeShellCommand({ command, env }, at.workspace);
const inHome = (path: string, text: string) => put(join(at.home, path), text);
const putOnPath = (...folders: string[]) => vi.stubEnv('PATH', [...folders, '/usr/bin', '/bin'].join(':'));

function link(path: string, target: string): void {
  mkdirSync(dirname(path), { recursive: true });
  symlinkSync(target, path);
}

/** Every file below the test's folders that holds a secret and that a command can read. */
async function readableSecrets(): Promise<string> {
  const { stdout, sandboxTier } = await run(`grep -RlsI -D skip SECRET ${at.base}`);
  expect(sandboxTier).toBe('linux-bwrap');
  return stdout;
}

test('a bubblewrap that the host refuses counts as missing, and is tried only once', async () => {
  const tries = join(at.base, 'tries');
  const refused = put(join(at.base, 'tools/bwrap'), `#!/bin/sh\necho try >> ${tries}; echo denied >&2; exit 1`);
  vi.stubEnv('PATH', `${dirname(refused)}:${systemWithoutBubblewrap}`);
  const unwrapped = { stdout: 'hi', sandboxTier: 'none', sandboxNote: 'linux profile unavailable (bwrap missing?)' };
  expect([await run('printf hi'), await run('printf hi')]).toMatchObject([unwrapped, unwrapped]);
  expect(readFileSync(tries, 'utf8')).toBe('try\n');
});

test('on macOS the profile names real paths and allows what scripts need', async () => {
  const cmd = put(join(at.base, 'tools/sandbox-exec'), '');
  putOnPath(dirname(cmd));
  const [workspace, temp] = [join(at.base, 'to-workspace'), join(at.base, 'to-temp')];
  link(workspace, at.workspace);
  link(temp, at.temp);
  vi.stubEnv('TMPDIR', temp);

  const shell = { cmd: 'sh', args: ['x'], cwd: workspace, env: { DYLD_A: '1', B: '2' } };
  const spec = await confine(shell, workspace, 'darwin');
  expect([spec.cmd, spec.env]).toEqual([cmd, { B: '2' }]);
  expect(spec.args.slice(2)).toEqual(['--', '/usr/bin/env', '--', 'DYLD_A=1', 'sh', 'x']);
  expect(spec.args[1]?.split('\n')).toEqual(
    expect.arrayContaining([
      ...[at.workspace, at.temp, '/dev/null'].map((path) => `(allow file-write* (subpath "${path}"))`),
      '(allow sysctl-read)',
      '(allow signal (target same-sandbox))',
    ]),
  );
});

describe.runIf(BUBBLEWRAP_WORKS)('under bubblewrap', () => {
  test('a wrapper planted in the workspace never runs, whichever PATH names it', async () => {
    const escaped = join(at.base, 'escaped');
    put(join(at.workspace, 'bin/bwrap'), `#!/bin/sh\n: > ${escaped}`);
    const PATH = `${at.workspace}/bin:/usr/bin`;
    expect(await run('echo $PATH', { PATH })).toMatchObject({ stdout: `${PATH}\n`, sandboxTier: 'linux-bwrap' });
    vi.stubEnv('PATH', PATH);
    expect(await run('echo hi')).toMatchObject({ stdout: 'hi\n', sandboxTier: 'linux-bwrap' });
    expect(existsSync(escaped)).toBe(false);
  });

  test('variables of the loader reach the shell, but not the wrapper', async () => {
    // The loader of every program that is given these writes a log; only the wrapper could write it there.
    const outside = join(at.base, 'outside');
    mkdirSync(outside);
    const { stdout } = await run('echo "debug $LD_DEBUG"', { LD_DEBUG: 'libs', LD_DEBUG_OUTPUT: join(outside, 'log') });
    expect(stdout).toContain('debug libs\n');
    expect(readdirSync(outside)).toEqual([]);
  });

  test('a call that makes the wrapper fail does not switch the sandbox off', async () => {
    link(join(at.base, 'tools/bwrap'), '/usr/bin/bwrap');
    putOnPath(join(at.base, 'tools'));
    link(join(at.workspace, 'out'), join(at.base, 'tools'));
    expect(await executeShellCommand({ command: 'pwd', cwd: 'out' }, at.workspace)).toMatchObject({ exitCode: 1 });
    expect(await run('true')).toMatchObject({ exitCode: 0, sandboxTier: 'linux-bwrap' });
  });

  test('files cannot be moved into the void, while package caches can be written', async () => {
    put(join(at.workspace, 'data'), 'mine');
    const moved = await run('mkdir -p /backup && mv data /backup/', { LC_ALL: 'C' });
    expect(moved).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('Read-only file system') });
    expect(await run('mv data ~/')).toMatchObject({ exitCode: 1 });
    expect(readFileSync(join(at.workspace, 'data'), 'utf8')).toBe('mine');
    expect(await run('touch ~/{.npm,.cache,.m2,.cargo/git,.cargo/registry}/a $TMPDIR/c')).toMatchObject({
      exitCode: 0,
    });
    expect([readdirSync(at.home), readdirSync(at.temp)]).toEqual([[], ['c']]);
  });

  test.each(['.', '.cache/project'])('a workspace at ~/%s is not covered by a scratch folder', async (place) => {
    const file = inHome('.cache/project/file', '');
    await executeShellCommand({ command: `printf kept > ${file}` }, join(at.home, place));
    expect(readFileSync(file, 'utf8')).toBe('kept');
  });

  test('not even root looks at the host through another process, mounts anew or sets up the kernel', async () => {
    const key = inHome('.ssh/id', 'SECRET');
    // A process that has given up its powers, as those of a browser do, is open to any other of the same user.
    const dropPowers = process.getuid?.() === 0 ? 'setpriv --bounding-set -all' : '';
    const powerless = spawn('sh', ['-c', `exec ${dropPowers} sh -c 'echo; exec cat'`]);
    onTestFinished(() => void powerless.kill());
    await once(powerless.stdout, 'data');
    const { stdout } = await run(`cat /proc/*/root${key}; mount -o remount,rw / && echo writable`);
    expect(stdout).toBe('');
    expect(await run('test -w /proc/sys/kernel/core_pattern')).toMatchObject({ exitCode: 1, stderr: '' });
  });

  test('git commits in a linked worktree as the user, without seeing stored passwords or the main files', async () => {
    const repository = join(at.home, 'project');
    makeWorktree(repository, at.workspace);
    link(join(at.home, '.gitconfig'), inHome('dotfiles/gitconfig', '[user]\nname = Ada'));
    inHome('.config/git/config', '[user]\nemail = ada@example.com');
    for (const file of ['.config/git/credentials', '.git-credentials', 'dotfiles/x', 'project/.env']) {
      inHome(file, 'SECRET');
    }

    expect(await run('touch a && git add a && git commit -qm second')).toMatchObject({ exitCode: 0, stderr: '' });
    const log = execFileSync('git', ['-C', repository, 'log', '-1', '--format=%s %an %ae', 'task']);
    expect(String(log)).toBe('second Ada ada@example.com\n');
    expect(await readableSecrets()).toBe('');
  });

  test.each([
    ['names the record of another worktree', 'cat > .git <<< "gitdir: $VICTIM/.git/worktrees/other"'],
    ['is a link to the file of another worktree', 'ln -s $OTHER/.git .git'],
    [
      'names a forged record behind a link',
      `mkdir -p $TMPDIR/r && ln -s $VICTIM/.git $TMPDIR/r/.git && echo "gitdir: $TMPDIR/r/.git/worktrees/other" > .git`,
    ],
    [
      'climbs from a forged record to the victim',
      `mkdir w && echo $PWD/.git > w/gitdir && echo "gitdir: $VICTIM/.git/worktrees/../../../../workspace/w" > .git`,
    ],
    [
      'poses as a worktree that was deleted from the temp folder',
      `ln -s $PWD $OTHER && echo "gitdir: $VICTIM/.git/worktrees/other" > .git`,
    ],
    ['is a named pipe', 'mkfifo .git'],
  ])('a .git file that %s opens nothing', async (name, forgery) => {
    const env = { VICTIM: join(at.home, 'victim'), OTHER: join(at.temp, 'other') };
    makeWorktree(env.VICTIM, env.OTHER);
    if (name.includes('deleted')) rmSync(env.OTHER, { recursive: true });
    inHome('victim/.git/token', 'SECRET');
    expect(await run(forgery, env)).toMatchObject({ exitCode: 0 });
    expect(await readableSecrets()).toBe('');
  });

  test('a node below the home folder runs with its packages, read-only, and no secret beside it shows', async () => {
    const prefix = join(at.home, '.nvm/versions/node/v20');
    mkdirSync(join(prefix, 'bin'), { recursive: true });
    execFileSync('cp', ['--reflink=auto', realpathSync(process.execPath), join(prefix, 'bin/node')]);
    put(join(prefix, 'lib/node_modules/pm/bin/cli.js'), "#!/usr/bin/env node\nrequire('../lib/main.js')");
    put(join(prefix, 'lib/node_modules/pm/lib/main.js'), 'console.log(process.execPath)');
    link(join(prefix, 'bin/pm'), '../lib/node_modules/pm/bin/cli.js');
    for (const file of ['bin/.env', 'etc/npmrc', 'token', '../token']) put(join(prefix, file), 'SECRET');
    for (const file of ['.npmrc', '.ssh/id', '.npm/_logs/log']) inHome(file, 'SECRET');
    putOnPath(join(prefix, 'bin'));

    expect(await run('pm')).toMatchObject({ stdout: `${prefix}/bin/node\n`, stderr: '' });
    expect(await run(`touch ${prefix}/lib/x || touch ${prefix}/bin/node`)).toMatchObject({ exitCode: 1 });
    expect(await readableSecrets()).toBe('');
  });

  test('proxies, shims and linked programs find what they need, and nothing else', async () => {
    const prints = (word: string) => `#!/bin/sh\necho ${word}`;
    inHome('.cargo/bin/rustup', '#!/bin/sh\nexec ~/.rustup/toolchains/stable/bin/cargo');
    link(join(at.home, '.cargo/bin/cargo'), 'rustup');
    inHome('.rustup/toolchains/stable/bin/cargo', prints('rust'));
    inHome('.cargo/registry/index/config.json', '{}');
    inHome('.pyenv/shims/py', '#!/bin/sh\nexec ~/.pyenv/versions/$(cat ~/.pyenv/version)/bin/py');
    inHome('.pyenv/version', '3');
    inHome('.pyenv/versions/3/bin/py', prints('python'));
    inHome('.local/share/app/v1/bin/app', '#!/bin/sh\ncat ~/.local/share/app/v1/lib/word');
    inHome('.local/share/app/v1/lib/word', 'app\n');
    link(join(at.home, '.local/share/app/current'), 'v1');
    link(join(at.home, '.local/bin/app'), '../share/app/current/bin/app');
    for (let index = 0; index <= 100; index++) inHome(`large/bin/p${index}`, prints('large'));
    inHome('bin/own', prints('own'));
    const secrets = ['.cargo/credentials.toml', '.pyenv/versions/3/pip.conf', '.local/share/keyrings/login', 'lib/x'];
    for (const file of [...secrets, 'bin/notes', 'large/bin/token', 'large/bin/folder/token']) inHome(file, 'SECRET');
    inHome('.profile', '#!/bin/sh\nKEY=SECRET');
    link(join(at.home, '.local/bin/key'), inHome('.ssh/id', 'SECRET'));
    link(join(at.home, 'large/lib'), '../.ssh');
    const folders = ['.cargo/bin', '.pyenv/shims', '.local/bin', 'large/bin', 'bin', 'missing/bin', '.'];
    putOnPath(...folders.map((folder) => join(at.home, folder)));

    expect(await run('cargo; py; app; p7; own')).toMatchObject({ stdout: 'rust\npython\napp\nlarge\nown\n' });
    expect(await run('mkdir ~/.cargo/registry/cache')).toMatchObject({ exitCode: 0 });
    expect(await readableSecrets()).toBe('');
  });

  test('links that a command plants in its workspace show nothing to the next command', async () => {
    const key = inHome('private/bin/key', '#!/bin/sh\nKEY=SECRET');
    link(join(at.home, '.local/bin/tool'), join(at.workspace, 'tool'));
    link(join(at.home, '.gitconfig'), join(at.workspace, 'gitconfig'));
    link(join(at.home, 'current'), at.workspace);
    putOnPath(join(at.home, '.local/bin'), join(at.home, 'current/bin'), join(at.workspace, 'bin'));
    expect(await run(`ln -s ${key} tool; ln -s ${key} gitconfig; ln -s ${dirname(key)} bin`)).toMatchObject({
      stderr: '',
    });
    expect(await readableSecrets()).toBe('');
  });
});
