import { join, posix, win32 } from 'node:path';
import { expect, test, vi } from 'vitest';
import { put } from '#tests/commands';
import { tempFolder } from '#tests/temp';
import { extractCdTarget } from '../session-cwd';
import { resolveCwdWithinWorkspace } from '../workspace-paths';
import { environmentWith } from './environment';
import { screenLongSleep } from './long-sleep';
import { buildShellInvocation, withUtf8Output } from './shell-invocation';

test.each([
  ['/a', ' ', '/a', posix],
  ['/a', 'b/../..cache', '/a/..cache', posix],
  ['/a', '..', null, posix],
  ['/a', '/ab', null, posix],
  ['C:\\a', 'c:\\A\\b', 'c:\\A\\b', win32],
  ['C:\\a', 'D:\\b', null, win32],
])('in the workspace %s the directory "%s" is %s', (root, candidate, expected, paths) => {
  expect(resolveCwdWithinWorkspace(root, candidate, paths)).toBe(expected);
});

test.each([
  ['make && sleep 60.0', '60'],
  ['Start-Sleep -s 40.5', '40.5'],
  ['start-sleep 31', '31'],
  ['sleep 30.0', undefined],
  ['while true; do sleep 60; done', undefined],
  ['sleep 1; sleep 100', undefined],
  ['Start-Sleep -Milliseconds 50000', undefined],
])('"%s" is refused as a sleep of %s seconds', (command, seconds) => {
  for (const platform of ['linux', 'win32']) {
    expect(screenLongSleep(command, platform)?.reason.match(/^Long solo sleep \((.*?)s\)/)?.[1]).toBe(seconds);
  }
});

test.each([
  [' cd sub&&make', 'linux', 'sub'],
  ['cd "a b"; ls', 'linux', 'a b'],
  ['ls; cd sub', 'linux', null],
  ['Set-Location sub', 'linux', null],
  ["Set-Location 'a b'", 'win32', 'a b'],
])('"%s" on %s changes to %s', (command, platform, target) => {
  expect(extractCdTarget(command, platform)).toBe(target);
});

test('the selector chooses the shell', () => {
  const tools = tempFolder();
  const bash = put(join(tools, 'bash'), '');
  vi.stubEnv('SHELL', '/bin/zsh');
  expect(buildShellInvocation('a b', 'auto', 'linux', tools)).toEqual({ cmd: '/bin/zsh', args: ['-c', 'a b'] });
  expect(buildShellInvocation('a b', 'bash', 'linux', tools)).toEqual({ cmd: bash, args: ['-c', 'a b'] });
  expect(buildShellInvocation('a b', 'powershell', 'linux', tools)).toEqual({ error: expect.stringContaining('pwsh') });
  expect(buildShellInvocation('a b', 'auto', 'win32')).toEqual({
    cmd: 'powershell.exe',
    args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', 'a b'],
  });
});

test('on Windows Git Bash is preferred to the WSL launcher that stands before it on the PATH', () => {
  const [windows, git] = [tempFolder(), tempFolder()];
  vi.stubEnv('SystemRoot', windows);
  vi.stubEnv('PATHEXT', '.exe');
  put(join(windows, 'System32', 'bash.exe'), '');
  const cmd = put(join(git, 'bash.exe'), '');
  expect(buildShellInvocation('ls', 'bash', 'win32', `${join(windows, 'System32')};${git}`)).toMatchObject({ cmd });
});

test('only Windows PowerShell is told to write UTF-8', () => {
  const args = ['-Command', "Write-Output 'é'"];
  expect(withUtf8Output({ cmd: 'powershell.exe', args }).args[1]).toMatch(/OutputEncoding.*; Write-Output 'é'$/);
  expect(withUtf8Output({ cmd: '/usr/bin/pwsh', args }).args).toEqual(args);
});

test('on Windows a given Path replaces the inherited PATH', () => {
  const paths = (platform: string) =>
    Object.entries(environmentWith({ Path: 'given' }, platform)).filter(([name]) => /^path$/i.test(name));
  expect(paths('win32')).toEqual([['Path', 'given']]);
  expect(paths('linux')).toHaveLength(2);
});
