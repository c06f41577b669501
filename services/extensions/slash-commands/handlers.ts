/*
 * Answers requests for slash commands from the loader's memory, and turns a command's name and the
 * text after it into a finished prompt.
 */
import { type SlashResolution, slash } from '#bridge';
import { asString, handle } from '#services/base';
import { getSlashCommand, listSlashCommands } from './loader';
import { interpolateSlashBody } from './template';

export function registerSlashHandlers(): void {
  // Hidden commands are only left out of this list: `listAll` includes them and `resolve` still
  // finds them.
  handle(slash.list, () => listSlashCommands().filter(({ hidden }) => !hidden));
  handle(slash.listAll, listSlashCommands);
  handle(slash.resolve, (payload) => resolveSlashCommand(payload?.name, asString(payload?.rest) ?? ''));
}

function resolveSlashCommand(name: unknown, rest: string): SlashResolution {
  if (typeof name !== 'string') throw new Error('name required');
  const command = getSlashCommand(name);
  if (!command) throw new Error(`Unknown slash command: ${name}`);
  return { name: command.name, description: command.description, prompt: interpolateSlashBody(command, rest) };
}
