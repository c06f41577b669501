/*
 * Turns a command into a program with arguments, chosen by platform and selector, or into an error
 * when the shell asked for is not found. The command is the last argument in every form, and that
 * place matters: `withUtf8Output` puts its prelude before it, and `launchShell` cuts it off to
 * hand it to a waiting shell.
 */
import { existsSync } from 'node:fs';
import type { ShellSelector } from '#bridge';
import { findAllOnPath, findOnPath } from '../sandbox/find-on-path';
import { isWithin } from '../workspace-paths';
import { windowsSystemFolder } from './process-group';

export interface ShellInvocation {
  cmd: string;
  args: string[];
}

const POWERSHELL_FLAGS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command'];
const WINDOWS_BASH_PATHS = [
  'C:\\Program Files\\Git\\bin\\bash.exe',
  'C:\\Program Files\\Git\\usr\\bin\\bash.exe',
  'C:\\Windows\\System32\\bash.exe',
];
const NO_BASH =
  "shell: 'bash' requested but neither Git Bash nor WSL bash.exe was found on PATH or in standard install locations";
const NO_PWSH = "shell: 'powershell' requested but `pwsh` (PowerShell Core) is not installed on PATH";
/**
 * `$false` leaves out the byte order mark, and the empty `catch` lets the command run even if the
 * encoding cannot be set.
 */
const UTF8_PRELUDE = 'try { [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false) } catch {}; ';

export function buildShellInvocation(
  command: string,
  selector: ShellSelector = 'auto',
  platform: string = process.platform,
  path = process.env.PATH,
): ShellInvocation | { error: string } {
  const posixShell = (cmd: string) => ({ cmd, args: ['-c', command] });
  const powershell = (cmd: string) => ({ cmd, args: [...POWERSHELL_FLAGS, command] });

  if (platform === 'win32') {
    if (selector !== 'bash') return powershell('powershell.exe');
    // The WSL launcher in the system folder comes early on every PATH, but is the last choice.
    const onPath = findAllOnPath('bash', path, platform).find((hit) => !isWithin(windowsSystemFolder(), hit));
    // The fixed places are tried in order, and only when PATH has no bash outside the system
    // folder.
    const bash = onPath ?? WINDOWS_BASH_PATHS.find((candidate) => existsSync(candidate));
    return bash ? posixShell(bash) : { error: NO_BASH };
  }

  const userShell = process.env.SHELL ?? '';
  // `||` and not `??`, since an unset SHELL has become an empty string above.
  if (selector === 'auto') return posixShell(userShell || '/bin/bash');
  if (selector === 'bash') {
    // With `/usr/local/bin/bash` as SHELL that one is kept; with `/bin/zsh`, PATH is searched
    // instead.
    return posixShell(/bash$/i.test(userShell) ? userShell : (findOnPath('bash', path, platform) ?? '/bin/bash'));
  }
  const pwsh = findOnPath('pwsh', path, platform);
  return pwsh ? powershell(pwsh) : { error: NO_PWSH };
}

/** Windows PowerShell writes the console's code page unless it is told otherwise. */
export function withUtf8Output({ cmd, args }: ShellInvocation): ShellInvocation {
  // `with` copies the list, so the invocation passed in stays as it was. `pwsh` gets no prelude,
  // as its name does not match.
  return { cmd, args: cmd === 'powershell.exe' ? args.with(-1, UTF8_PRELUDE + args.at(-1)) : args };
}
