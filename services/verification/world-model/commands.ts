// What a shell command does to the workspace, as far as its words tell. These are rules of thumb and no shell parser,
// so whatever leads to a refusal (a simple read, a search, "read-only") is recognised narrowly.

const words = (list: string) => new Set(list.split(/\s+/));

/** Without `type`, which tells in most shells what a command is. */
const SIMPLE_READ_HEADS = words('cat head tail get-content gc');
const LISTING_HEADS = words('ls dir tree get-childitem gci');
const SEARCH_HEADS = words('grep rg egrep fgrep findstr select-string');
const READ_HEADS = new Set([
  ...SIMPLE_READ_HEADS,
  ...LISTING_HEADS,
  ...SEARCH_HEADS,
  ...words('type less more wc stat file od hexdump test-path diff cmp md5sum sha1sum sha256sum nl strings'),
]);
const READ_ONLY_HEADS = new Set([...READ_HEADS, ...words('cd pwd echo printf which')]);
const WRITE_HEADS = words(`tee touch mkdir rm del rmdir mv move cp copy ln truncate remove-item ri copy-item move-item
  new-item ni set-content add-content out-file clear-content unlink`);
const MUTATION_CAPABLE_HEADS = words(`npm npx pnpm yarn node python python3 pip pip3 make cargo go tsc esbuild vite
  webpack dotnet mvn gradle bundle rake composer terraform docker`);
const GIT_READ_SUBCOMMANDS = words('status log diff show blame grep ls-files rev-parse');
const GIT_WRITE_SUBCOMMANDS = words(
  'checkout restore apply mv rm clean reset merge rebase cherry-pick revert pull commit',
);

/** A separator that touches a quote is taken for part of a quoted text. */
const SEPARATOR = /(?<!["'])(?:&&|\|\||[\n;]|(?<!\|)\|(?!\|))(?!["'])/;
const REDIRECTION = /(?<!>)>>?(?!>)\s*([^\s;|&]+)/;
const CHAINS_OR_REDIRECTS = /[;|&\n>]/;
/** Something that the shell replaces or, after a "#", ignores. */
const EXPANDS = /[*?[{~$(<`#%]/;
/** Bare or quoted as a whole. Any other word is a piece of a name that the shell puts together. */
const WHOLE_WORD = /^([^"']*[^"'\\]|"[^"']*"|'[^"']*')$/;
const QUOTED = /'[^']*'|"(?:\\.|[^"\\])*"|\\./gs;
const SUBSTITUTES = /`|[$<]\(/;
const FIND_ACTION = /\s["']?-(exec|ok|delete|fprint|fls)/;

interface ShellCommandClassification {
  reads: string[];
  writes: string[];
  /** The command may change files that it does not name. */
  mutationCapable: boolean;
}

export function classifyShellCommand(command: string): ShellCommandClassification {
  const found: ShellCommandClassification = { reads: [], writes: [], mutationCapable: false };
  for (const segment of command.split(SEPARATOR)) {
    const target = REDIRECTION.exec(segment)?.[1];
    if (target) found.writes.push(unquote(target));
    const { reads = [], writes = [], mutationCapable = false } = classifySegment(segment);
    found.reads.push(...reads);
    found.writes.push(...writes);
    found.mutationCapable ||= mutationCapable;
  }
  return found;
}

/** Whether the command does nothing but print files whose names stand in it as they are. */
export function isSimpleRead(command: string): boolean {
  return (
    isLone(command, SIMPLE_READ_HEADS) &&
    !EXPANDS.test(command) &&
    wordsOf(command).every((word) => WHOLE_WORD.test(word))
  );
}

/** The key under which a search is remembered, or nothing for any other command. */
export function identifySearchCommand(command: string): { key: string } | undefined {
  return isLone(command, SEARCH_HEADS) ? { key: wordsOf(command).join(' ') } : undefined;
}

export function isKnownReadOnly(command: string): boolean {
  if (SUBSTITUTES.test(command)) return false;
  return stepsOf(command).every((step) => {
    const { head, args } = parseSegment(step);
    if (step.includes('>')) return false;
    if (head === 'git') return GIT_READ_SUBCOMMANDS.has(subcommandOf(args));
    return head === 'find' ? !FIND_ACTION.test(command) : READ_ONLY_HEADS.has(head);
  });
}

export function changesDirectory(command: string): boolean {
  return stepsOf(command).some((step) => parseSegment(step).head === 'cd');
}

function classifySegment(segment: string): Partial<ShellCommandClassification> {
  const { head, args } = parseSegment(segment);
  const paths = args.filter(isPathLike);
  const writing = { writes: paths, mutationCapable: paths.length === 0 };
  if (head === 'git') {
    const subcommand = subcommandOf(args);
    if (subcommand === 'stash') return { mutationCapable: true };
    return GIT_WRITE_SUBCOMMANDS.has(subcommand) ? writing : { reads: paths };
  }
  if (head === 'sed' || head === 'perl') {
    const files = paths.filter((path) => !/^[sy]\/.*\/[a-z]*$/i.test(path));
    return args.some((arg) => /^(-i$|-i\.|--in-place)/.test(arg)) ? { writes: files } : { reads: files };
  }
  if (SEARCH_HEADS.has(head)) return { reads: args.filter(isOperand).slice(1).filter(isPathLike) };
  if (LISTING_HEADS.has(head)) return {};
  if (READ_HEADS.has(head)) return { reads: paths };
  return WRITE_HEADS.has(head) ? writing : { mutationCapable: MUTATION_CAPABLE_HEADS.has(head) };
}

/** Every command of the line, with its quoted texts blanked out, so that no separator can hide beside a quote. */
function stepsOf(command: string): string[] {
  const bare = command.replace(QUOTED, '_').replace(/\d?>&\d|\d?>\s*\/dev\/null(?![^\s;|&])/g, '');
  return bare.split(/[;|&\n]/).filter((step) => step.trim() !== '');
}

function isLone(command: string, heads: Set<string>): boolean {
  const [first = '', ...args] = wordsOf(command);
  return !CHAINS_OR_REDIRECTS.test(command) && args.length > 0 && heads.has(headOf(first));
}

function parseSegment(segment: string): { head: string; args: string[] } {
  const [first = '', ...args] = wordsOf(segment).map(unquote).filter(Boolean);
  return { head: headOf(first), args };
}

function headOf(word: string): string {
  return fileNameOf(word)
    .toLowerCase()
    .replace(/\.exe$/, '');
}

/** The last part of a path, with either kind of slash. */
export function fileNameOf(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? '';
}

function subcommandOf(args: string[]): string {
  return args.find(isOperand)?.toLowerCase() ?? '';
}

function wordsOf(text: string): string[] {
  return text.trim().split(/\s+/);
}

function unquote(word: string): string {
  return word.replace(/^["']|["']$/g, '');
}

function isOperand(arg: string): boolean {
  return !arg.startsWith('-');
}

function isPathLike(arg: string): boolean {
  return isOperand(arg) && (/[\\/]/.test(arg) || /^[\w.-]*\.[a-z\d]{1,8}$/i.test(arg));
}
