/*
 * Picks the sandbox builder for the platform of the request, or of the host when the request names
 * none. A builder returns null when its tool is not found, and the command is then passed on
 * unwrapped. No error is thrown for that, so a caller that depends on isolation must look at
 * `sandboxTier`, which is `none` in that case.
 */
import { applyDarwinProfile } from './darwin';
import { findOnPath } from './find-on-path';
import { applyLinuxProfile } from './linux';
import type { Locator, SandboxProfile, SandboxRequest } from './request';

const WIN_NOTE =
  'Sandbox: none (windows host) — no kernel-level isolation available on this platform. ' +
  'Permission policies should re-prompt for network-tier calls.';

/** Wraps a command in the host's sandbox tool. Without one it stays as it is, and the note says why. */
export function applyProfile(request: SandboxRequest, locator: Locator = findOnPath): SandboxProfile {
  const platform = request.platform ?? process.platform;
  switch (platform) {
    case 'darwin':
      return applyDarwinProfile(request, locator) ?? passThrough(request, 'darwin profile unavailable');
    case 'linux':
      return applyLinuxProfile(request, locator) ?? passThrough(request, 'linux profile unavailable (bwrap missing?)');
    case 'win32':
      return passThrough(request, WIN_NOTE);
    default:
      return passThrough(request, `no sandbox profile for platform "${platform}"`);
  }
}

function passThrough(request: SandboxRequest, note: string): SandboxProfile {
  return { cmd: request.spawnCmd, args: request.spawnArgs, sandboxTier: 'none', note };
}
