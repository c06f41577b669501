// A command that is not "safe" is put to the user whatever the stored policies say. This is a net for the
// accidents that cannot be undone. It is no barrier against a model that means harm: that is the sandbox's work.

import type { ShellSelector } from '#bridge';
import { inspectPowerShellCommand } from './powershell';

export interface ShellInspection {
  verdict: 'safe' | 'dangerous' | 'uninspectable';
  reason: string;
  /** The command names that the PowerShell parser found, as written. */
  commands: string[];
}

/** They match anywhere in the text, also inside quotes and comments. */
const GENERAL_DANGER_PATTERNS: [pattern: { test(source: string): boolean }, reason: string][] = [
  [/\bgit\s+reset\s+--hard\b/i, 'git reset --hard can discard workspace changes'],
  [/\bgit\s+clean\s+-\S*[fdx]/i, 'git clean can delete untracked workspace data'],
  [{ test: removesBroadPath }, 'recursive forced deletion targets a broad path'],
  [
    /\b(curl|wget)\b[^|\r\n]*\|\s*(sh|bash|zsh|pwsh|powershell)\b/i,
    'downloaded content is piped directly into a shell',
  ],
  [/\bchmod\s+-R\s+777\b/i, 'recursive world-writable permission change'],
  [/\bchown\s+-R\b/i, 'recursive ownership change'],
  [/:\(\)\s*\{\s*:\|:\s*&\s*\}\s*;/, 'fork bomb pattern'],
];

/** Up to the end of the command. The "&" of a redirection does not end it. */
const RM_ARGUMENTS = /(?<![\w-])rm["']?\s((?:[^;&|\n]|(?<=>)&|&(?=>))*)/gi;
/** A short option among others, or the long one, which may be abbreviated. */
const RECURSIVE = /^(-[a-z]*|--)r/i;
const FORCE = /^(-[a-z]*|--)f/i;
const BROAD_PATH = /^(\/|~|\$\{?HOME)(?!\w)/i;

export async function inspectShellCommand(
  source: string,
  shell: ShellSelector = 'auto',
  signal?: AbortSignal,
): Promise<ShellInspection> {
  // A backslash continues a line. PowerShell does not know that, so the text counts in both readings.
  const joinedLines = source.replace(/\\\r?\n/g, '');
  const danger = GENERAL_DANGER_PATTERNS.find(([pattern]) => pattern.test(joinedLines) || pattern.test(source));
  if (danger) return { verdict: 'dangerous', reason: danger[1], commands: [] };
  const isPowerShell = shell === 'powershell' || (shell === 'auto' && process.platform === 'win32');
  if (isPowerShell) return inspectPowerShellCommand(source, signal);
  return { verdict: 'safe', reason: 'No dangerous shell pattern matched', commands: [] };
}

function removesBroadPath(source: string): boolean {
  return [...source.matchAll(RM_ARGUMENTS)].some(([, text = '']) => {
    const words = text.split(/\s+/).map((word) => word.replace(/["']/g, ''));
    return [RECURSIVE, FORCE, BROAD_PATH].every((sign) => words.some((word) => sign.test(word)));
  });
}
