/*
 * Picks the output filter for a parsed command by trying the filters in the order given. A filter
 * may also ask to be matched against the program that a package launcher runs, in which case the
 * command is first rewritten as if that program had been called directly.
 */
import type { ParsedCommand } from './command-line';
import type { SnipFilter, SnipMatch } from './format';

/** The first filter that fits. Chained commands get none: one program's filter could drop another's failure. */
export function selectFilter(command: ParsedCommand, filters: SnipFilter[]): SnipFilter | undefined {
  if (command.isChain || command.head === '') return undefined;
  const wrapped = wrappedCommand(command);
  // With `viaNpx` a direct call still matches as it stands. If there is no wrapped program, `fits`
  // gets undefined and says no.
  return filters.find(({ match }) => fits(match, match.viaNpx && command.head !== match.command ? wrapped : command));
}

function fits(match: SnipMatch, command: ParsedCommand | undefined): boolean {
  return (
    command?.head === match.command &&
    (match.subcommand === undefined || match.subcommand === command.sub) &&
    !hasAnyFlag(command, match.excludeFlags ?? [])
  );
}

function hasAnyFlag({ flags }: ParsedCommand, wanted: string[]): boolean {
  // A long flag also matches with a value, so `--stat` finds `--stat=100`; short flags must be
  // equal as a whole word.
  return wanted.some((flag) =>
    flags.some((word) => word === flag || (flag.startsWith('--') && word.startsWith(`${flag}=`))),
  );
}

/** The program that `npx`, `pnpm dlx` or `yarn dlx` runs. */
function wrappedCommand({ head, sub, flags }: ParsedCommand): ParsedCommand | undefined {
  const isDlx = (head === 'pnpm' || head === 'yarn') && sub === 'dlx';
  // `npx prisma` has the program in `sub`; in `pnpm dlx prisma` that place holds `dlx`, and the
  // program is the first word after it.
  const program = isDlx ? flags[0] : sub;
  if ((head !== 'npx' && !isDlx) || program === undefined) return undefined;
  const rest = isDlx ? flags.slice(1) : flags;
  const isOption = (word: string) => word.startsWith('-');
  return { head: program, sub: rest.find((word) => !isOption(word)), flags: rest.filter(isOption), isChain: false };
}
