/*
 * Takes the raw arguments of a call through a series of checks and then to a running child. The
 * checks come first and start nothing, and a refusal is returned as a value with an `error`. After
 * them the shell is chosen, its environment built, and the whole confined and launched inside one
 * `try`.
 */
import { resolve } from 'node:path';
import type { OutputStream, ShellStartArgs } from '#bridge';
import { errorMessage, isDirectorySafe } from '#services/base';
import type { ShellResult } from '../shell-result';
import { resolveCwdWithinWorkspace } from '../workspace-paths';
import { type ConfinedSpec, confine } from './confine';
import { environmentWith } from './environment';
import type { LaunchedProcess } from './launch';
import { screenLongSleep } from './long-sleep';
import { launchShell } from './ready-sandboxes';
import { buildShellInvocation, withUtf8Output } from './shell-invocation';

const BYPASS_NOTE = 'sandbox bypass approved by user (dangerously_disable_sandbox)';

/** Where and how a command runs, with its process or with the reason why it has none. */
type ShellStart = Pick<ShellResult, 'command' | 'cwd' | 'sandboxTier' | 'sandboxNote'> &
  ({ child: LaunchedProcess } | { error: string });

/** The way of every command: past the guards, into a shell, into the sandbox. It never throws. */
export async function startShell(
  args: Partial<ShellStartArgs>,
  workspaceRoot: string,
  onOutput: (stream: OutputStream, text: string) => void,
): Promise<ShellStart> {
  const command = typeof args.command === 'string' ? args.command : '';
  if (!command.trim()) {
    // No folder has been resolved yet, so the root is reported here and in the next refusal.
    return { command, cwd: workspaceRoot, error: 'command is required and must be a non-empty string' };
  }

  // Only a literal `true` counts, not a string like "true". It skips the sleep screen and the
  // sandbox, but not the checks of the folder.
  const bypass = args.dangerously_disable_sandbox === true;
  const longSleep = bypass ? null : screenLongSleep(command);
  if (longSleep) return { command, cwd: workspaceRoot, error: longSleep.reason };

  const asked = String(args.cwd ?? '');
  const cwd = resolveCwdWithinWorkspace(workspaceRoot, asked);
  if (cwd === null) {
    return { command, cwd: asked, error: `cwd "${asked}" is outside the workspace root "${workspaceRoot}"` };
  }
  // Otherwise the system says that the shell or the sandbox is missing.
  if (!isDirectorySafe(cwd)) return { command, cwd, error: `"${cwd}" is not a directory` };

  const invocation = buildShellInvocation(command, args.shell ?? 'auto');
  if ('error' in invocation) return { command, cwd, sandboxTier: 'none', error: invocation.error };

  const shell = { ...withUtf8Output(invocation), cwd, env: environmentWith(args.env ?? {}) };
  let spec: ConfinedSpec | undefined;
  // A function, because `spec` is set later. If `confine` throws, tier and note are undefined; if
  // the launch throws, they still tell which sandbox was chosen.
  const facts = () => ({ command, cwd, sandboxTier: spec?.sandboxTier, sandboxNote: spec?.note });
  try {
    spec = bypass
      ? { ...shell, sandboxTier: 'bypassed', note: BYPASS_NOTE }
      : await confine(shell, resolve(workspaceRoot));
    return { ...facts(), child: await launchShell(spec, onOutput) };
  } catch (error) {
    return { ...facts(), error: errorMessage(error) || 'spawn failed' };
  }
}
