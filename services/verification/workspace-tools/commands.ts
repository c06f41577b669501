// Which of the inferred commands run, and in what form.

export const DEFAULT_MAX_COMMANDS = 6;
export const MAX_COMMANDS = 8;

/** These two are tested against each part of a script's name. */
const REWRITES_FILES = /^(fix|write|update)$|format$/i;
const NEVER_ENDS = /^(watch|ui|debug|dev)$/i;

export interface SelectionArgs {
  commands?: string[];
  max_commands?: number;
  include_format?: boolean;
}

interface CommandSelection {
  commands: string[];
  skippedCommands: string[];
  notes: string[];
}

export function selectVerificationCommands(inferred: string[], args: SelectionArgs): CommandSelection {
  // Without a list all inferred commands are candidates, whereas an empty list selects none.
  const asked = args.commands ? args.commands.map((command) => command.trim()).filter(Boolean) : inferred;
  // Only an exact match with an inferred command is accepted, so a caller cannot pass shell text
  // of its own.
  const foreign = asked.find((command) => !inferred.includes(command));
  if (foreign)
    throw new Error(`verify_workspace: command is not one of the inferred verification commands: ${foreign}`);

  const skippedCommands = asked.filter(
    (command) => neverEnds(command) || (isFormatCommand(command) && !args.include_format),
  );
  // Repeats are dropped before the cap is applied, so they do not use up places.
  const runnable = [...new Set(asked)].filter((command) => !skippedCommands.includes(command));
  const { max_commands: wanted = 0 } = args;
  // Zero or a negative number means the default: 0 gives 6, 2.7 gives 2 and 20 gives 8.
  const maximum = wanted > 0 ? Math.min(Math.floor(wanted), MAX_COMMANDS) : DEFAULT_MAX_COMMANDS;

  const notes: string[] = [];
  if (runnable.length > maximum) notes.push(`commands capped at ${maximum} of ${runnable.length}`);
  // True only if something was skipped purely for being a format command; an empty list adds no
  // note.
  if (!skippedCommands.every(neverEnds))
    notes.push('format commands skipped by default; pass include_format=true to run them');
  if (skippedCommands.some(neverEnds))
    notes.push('watch, ui, debug and dev scripts are always skipped, because they do not end');
  return { commands: runnable.slice(0, maximum), skippedCommands, notes };
}

/** PowerShell would pick npm.ps1, which its default policy forbids. This has not been tried on Windows. */
export function launchableForm(command: string, platform: string = process.platform): string {
  return platform === 'win32' ? command.replace(/^(npm|npx) /, '$1.cmd ') : command;
}

function isFormatCommand(command: string): boolean {
  return scriptNameParts(command).some((part) => REWRITES_FILES.test(part));
}

function neverEnds(command: string): boolean {
  return scriptNameParts(command).some((part) => NEVER_ENDS.test(part));
}

function scriptNameParts(command: string): string[] {
  // 'npm run test:watch' gives 'test' and 'watch', so it is skipped. Commands of another form,
  // such as 'npm test', give no parts and match neither pattern.
  return /^npm run (\S+)/i.exec(command)?.[1]?.split(/[:-]/) ?? [];
}
