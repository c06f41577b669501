/*
 * Checks the command lines and policy texts of the sandbox builders without starting a sandbox.
 * The platform and the tool lookup are passed in, so the choices for each platform can be tested
 * on one host. The PATH search works on real files in temp folders.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { put } from '#tests/commands';
import { tempFolder } from '#tests/temp';
import { buildDarwinProfile } from './darwin';
import { findOnPath } from './find-on-path';
import { buildBwrapArgs } from './linux';
import { applyProfile } from './profile';
import type { SandboxRequest } from './request';

function request(opts: Partial<SandboxRequest['opts']> = {}, platform?: string): SandboxRequest {
  return { spawnCmd: 'sh', spawnArgs: ['-c', 'ls'], cwd: '/w/sub', opts: { workspaceRoot: '/w', ...opts }, platform };
}

test('bubblewrap gets its arguments in a fixed order', () => {
  // The root is named again as a write path: bubblewrap gets it twice, as repeats are not removed
  // there.
  const denied = request({ fsWritePaths: ['/w'], networkPolicy: 'deny' });
  expect(buildBwrapArgs(denied, (path) => path !== '/lib64', '/t')).toEqual({
    args: [
      '--ro-bind /usr /usr --ro-bind /bin /bin --ro-bind /lib /lib --ro-bind /etc /etc',
      '--bind /w /w --bind /t /t --bind /w /w --proc /proc --dev /dev --chdir /w/sub --unshare-net -- sh -c ls',
    ].flatMap((line) => line.split(' ')),
  });

  const { args, note } = buildBwrapArgs(request({ networkPolicy: { allowDomains: ['a.test'] } }));
  expect(args).not.toContain('--unshare-net');
  expect(note).toBe('allowDomains not enforced — bwrap has no domain filtering; network left open');
});

test('the macOS profile names each writable path once, and no path or domain can add a rule', () => {
  // The empty path is dropped, and the temp folder equals the root, so two write rules remain. In
  // the other path the backslash and the quote each gain a backslash, and the line break in the
  // domain becomes a space.
  const profile = buildDarwinProfile('/w', ['', '/a\\"))(allow default'], { allowDomains: ['a', 'b\n(x)'] }, '/w');
  expect(profile.split('\n')).toEqual([
    '(version 1)',
    '(deny default)',
    '(allow process*)',
    '(allow file-read*)',
    '(allow signal (target self))',
    '(allow ipc*)',
    '(allow mach-lookup)',
    '(allow file-write* (subpath "/w"))',
    String.raw`(allow file-write* (subpath "/a\\\"))(allow default"))`,
    '(allow network*)',
    ';; allow-domains: a, b (x)',
  ]);
  expect(buildDarwinProfile('/w', [], 'deny')).not.toContain('network');
});

// The last two rows find a tool and still start `sh`, because on those platforms the lookup is not
// asked.
test.each([
  ['linux', '/x/tool', 'bwrap', 'linux-bwrap', undefined],
  ['darwin', '/x/tool', 'sandbox-exec', 'darwin-sbx', undefined],
  ['linux', null, 'sh', 'none', 'linux profile unavailable (bwrap missing?)'],
  ['darwin', null, 'sh', 'none', 'darwin profile unavailable'],
  ['win32', '/x/tool', 'sh', 'none', expect.stringMatching(/^Sandbox: none \(windows host\) — no kernel-level/)],
  ['freebsd', '/x/tool', 'sh', 'none', 'no sandbox profile for platform "freebsd"'],
])('%s with the tool at %s starts %s', (platform, tool, cmd, sandboxTier, note) => {
  const { args, ...profile } = applyProfile(request({}, platform), () => tool);
  expect(profile).toEqual({ cmd, sandboxTier, note });
  // This holds wrapped or not, since a wrapper puts the command and its arguments last.
  expect(args.slice(-2)).toEqual(['-c', 'ls']);
});

test('the PATH is searched entry by entry, on Windows with each suffix', () => {
  const [first, second] = [tempFolder(), tempFolder()];
  for (const file of [join(first, 'tool.cmd'), join(second, 'tool.exe'), join(second, 'tool')]) put(file, '');
  vi.stubEnv('PATHEXT', undefined);
  // The empty entry before the first colon is dropped; resolved, it would mean the current folder.
  expect(findOnPath('tool', `:${first}:${second}`, 'linux')).toBe(join(second, 'tool'));
  // The order of folders outranks that of suffixes: `.exe` is tried before `.cmd`, but only within
  // one folder.
  expect(findOnPath('tool', `${first};${second}`, 'win32')).toBe(join(first, 'tool.cmd'));
  // An empty string is not replaced by the default, so the real PATH is not searched.
  expect(findOnPath('tool', '', 'linux')).toBeNull();
});
