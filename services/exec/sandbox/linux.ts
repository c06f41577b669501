import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Locator, Mount, SandboxProfile, SandboxRequest } from './request';

/** What every command can read. */
export const SYSTEM_FOLDERS = ['/usr', '/bin', '/lib', '/lib64', '/etc'];

const DOMAINS_NOTE = 'allowDomains not enforced — bwrap has no domain filtering; network left open';

const ONLY_FILE_POWERS = [
  // Root owns the kernel's settings, and some of them name a program that the kernel runs outside the sandbox.
  ...['--ro-bind', '/proc/sys', '/proc/sys'],
  // With all its powers root mounts the read-only folders anew, and reads the whole host through /proc/1/root.
  ...['--cap-drop', 'ALL'],
  ...['CAP_CHOWN', 'CAP_DAC_OVERRIDE', 'CAP_FOWNER'].flatMap((power) => ['--cap-add', power]),
  // Without them it still does so through any process that has none, such as a browser's. For other users, the
  // namespace that the sandbox needs anyway prevents that.
  '--unshare-pid',
];

export function applyLinuxProfile(request: SandboxRequest, locator: Locator): SandboxProfile | null {
  if (!locator('bwrap')) return null;
  return { cmd: 'bwrap', sandboxTier: 'linux-bwrap', ...buildBwrapArgs(request) };
}

export function buildBwrapArgs(
  request: SandboxRequest,
  exists: (path: string) => boolean = existsSync,
  tempDir = tmpdir(),
): { args: string[]; note?: string } {
  const { workspaceRoot, fsWritePaths = [], networkPolicy, mounts = [], readOnlyRoot, dropRootPowers } = request.opts;
  const system = SYSTEM_FOLDERS.filter((folder) => !folder.startsWith('/lib') || exists(folder));
  const args = [
    ...system.flatMap((folder) => ['--ro-bind', folder, folder]),
    ...mounts.flatMap(mountArgs),
    ...[workspaceRoot, tempDir, ...fsWritePaths].flatMap((folder) => ['--bind', folder, folder]),
    ...['--proc', '/proc', '--dev', '/dev'],
    ...(readOnlyRoot ? ['--remount-ro', '/'] : []),
    ...(dropRootPowers ? ONLY_FILE_POWERS : []),
    ...['--chdir', request.cwd],
    ...(networkPolicy === 'deny' ? ['--unshare-net'] : []),
    ...['--', request.spawnCmd, ...request.spawnArgs],
  ];
  return typeof networkPolicy === 'object' ? { args, note: DOMAINS_NOTE } : { args };
}

function mountArgs(mount: Mount): string[] {
  switch (mount.kind) {
    case 'read-only':
      return ['--ro-bind-try', mount.path, mount.path];
    case 'scratch':
      return ['--tmpfs', mount.path];
    case 'hidden':
      return ['--ro-bind', '/dev/null', mount.path];
    case 'link':
      return ['--symlink', mount.target, mount.path];
  }
}
