/*
 * Chooses the program and arguments for a new terminal. Outside Windows the kind is ignored and
 * the user's SHELL runs interactively; on Windows the kind decides, with PowerShell for null.
 */
import { existsSync } from 'node:fs';
import type { ShellKind } from '#bridge';
import type { ShellInvocation } from '../launch/shell-invocation';

const GIT_BASH_CANDIDATES = [
  'C:\\Program Files\\Git\\bin\\bash.exe',
  'C:\\Program Files (x86)\\Git\\bin\\bash.exe',
  'C:\\Users\\Public\\scoop\\apps\\git\\current\\bin\\bash.exe',
];

export function shellForKind(kind: ShellKind | null, platform: string = process.platform): ShellInvocation {
  if (platform !== 'win32') return { cmd: process.env.SHELL || '/bin/bash', args: ['-i'] };
  switch (kind) {
    case 'cmd':
      return { cmd: process.env.COMSPEC || 'cmd.exe', args: [] };
    case 'git-bash':
      return { cmd: resolveGitBash(), args: ['--login', '-i'] };
    case 'wsl':
      return { cmd: 'wsl.exe', args: [] };
    default:
      return { cmd: 'powershell.exe', args: ['-NoLogo'] };
  }
}

/**
 * The first candidate that exists wins. Without one, the bare name leaves the search to whoever
 * starts it.
 */
function resolveGitBash(): string {
  return GIT_BASH_CANDIDATES.find((candidate) => existsSync(candidate)) ?? 'bash.exe';
}
