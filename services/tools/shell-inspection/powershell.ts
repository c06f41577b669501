/*
 * Gives a PowerShell command a verdict of uninspectable, dangerous or safe, with a reason and the
 * command names found. Cheap checks on the raw text come first, and a text that passes them goes
 * to the PowerShell parser. The names that come back are reduced to a bare lower-case form and
 * looked up in one set.
 */
import { errorMessage } from '#services/base';
import type { ShellInspection } from './inspect';
import { runPowerShellParser } from './powershell-parser';

/**
 * Counted in UTF-8 bytes, not characters: 3000 characters of three bytes each make 9000 and are
 * refused, while exactly 8192 bytes still pass.
 */
const MAX_INSPECTABLE_COMMAND_BYTES = 8192;

/**
 * Tested on the raw text, so a match inside a quoted string or a comment counts as well.
 */
const OBFUSCATION_RE =
  /-encodedcommand\b|\b(frombase64string|scriptblock\]?\s*::\s*create|add-type|system\.reflection)\b/i;

const DANGEROUS_POWERSHELL_COMMANDS = `
  remove-item clear-content set-content out-file format-volume remove-partition clear-disk initialize-disk
  stop-process restart-computer stop-computer invoke-expression iex invoke-command start-process set-executionpolicy
  add-mppreference set-mppreference disable-windowsoptionalfeature unregister-scheduledtask remove-service
  new-service set-service stop-service remove-localuser remove-localgroup`;
const DANGEROUS_EXTERNAL_COMMANDS =
  'diskpart format bcdedit cipher takeown icacls schtasks sc reg wmic shutdown reagentc';
/**
 * Entries must be lower-case, as `plainName` lowers a name before the lookup. Without the trim,
 * the split would add an empty name.
 */
const DANGEROUS = new Set(`${DANGEROUS_POWERSHELL_COMMANDS} ${DANGEROUS_EXTERNAL_COMMANDS}`.trim().split(/\s+/));

/** The built-in aliases of those cmdlets. "iex" and "sc" are listed under their own names. */
const ALIASES = new Map([
  ...['rm', 'del', 'rd', 'ri', 'rmdir', 'erase'].map((alias) => [alias, 'remove-item'] as const),
  ['clc', 'clear-content'],
  ['kill', 'stop-process'],
  ['spps', 'stop-process'],
  ['icm', 'invoke-command'],
  ['start', 'start-process'],
  ['saps', 'start-process'],
  ['spsv', 'stop-service'],
]);

export async function inspectPowerShellCommand(source: string, signal?: AbortSignal): Promise<ShellInspection> {
  if (source.trim() === '') return answer('uninspectable', 'command is empty');
  if (Buffer.byteLength(source) > MAX_INSPECTABLE_COMMAND_BYTES) {
    return answer('uninspectable', `command exceeds the ${MAX_INSPECTABLE_COMMAND_BYTES}-byte inspection cap`);
  }
  if (OBFUSCATION_RE.test(source)) {
    return answer('dangerous', 'command uses encoded, dynamic, or reflection-based execution');
  }
  try {
    const { errors, commands, dynamicCommand } = await runPowerShellParser(source, signal);
    // Parse errors and dynamic names are decided before the lookup, so a broken command that also
    // names `remove-item` is uninspectable, not dangerous.
    if (errors.length > 0) return answer('uninspectable', `AST has parse errors: ${errors[0]}`, commands);
    if (dynamicCommand) return answer('uninspectable', 'AST contains a dynamic command invocation', commands);
    const dangerous = commands.map(plainName).find((name) => DANGEROUS.has(name));
    if (dangerous) return answer('dangerous', `AST invokes dangerous command ${dangerous}`, commands);
    return answer('safe', 'AST contains no dangerous commands', commands);
  } catch (error) {
    // A timeout, an abort or a PowerShell that cannot be started ends here, never as safe.
    return answer('uninspectable', `AST inspection failed: ${errorMessage(error)}`);
  }
}

function answer(verdict: ShellInspection['verdict'], finding: string, commands: string[] = []): ShellInspection {
  return { verdict, reason: `PowerShell ${finding}`, commands };
}

/** Without the folder or module before it and the extension after it, and an alias as what it stands for. */
function plainName(command: string): string {
  // `C:\Tools\Format.COM` becomes `format`. The g flag lets one call cut both ends.
  const name = command.toLowerCase().replace(/^.*[\\/]|\.(exe|com)$/g, '');
  return ALIASES.get(name) ?? name;
}
