/**
 * Tells a headless command line from an ordinary one and reads its single target. The check looks
 * for whole words anywhere in the arguments. The parser walks over the words behind the first
 * "run", and takes a value from the next word or from behind the equals sign; when an option is
 * repeated, the last one counts.
 */
export interface HeadlessOptions {
  json: boolean;
  conversationId?: string;
  automationId?: string;
}

export function isHeadlessCliArgv(argv: string[]): boolean {
  return argv.includes('--oskavel-headless') || argv.includes('run');
}

/** Reads what follows "run", and ignores what it does not know. Throws unless exactly one target is named. */
export function parseHeadlessArgs(argv: string[]): HeadlessOptions {
  const options: HeadlessOptions = { json: false };
  // Without "run", indexOf gives -1 and the slice starts at 0, so a line with --oskavel-headless
  // alone is read whole.
  const rest = argv.slice(argv.indexOf('run') + 1);
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    if (word === '--json') options.json = true;
    else if (['--conv', '--conversation', '--conversationId'].includes(word)) options.conversationId = rest.shift();
    else if (word.startsWith('--conv=')) options.conversationId = word.slice('--conv='.length);
    else if (word === '--automation') options.automationId = rest.shift();
    else if (word.startsWith('--automation=')) options.automationId = word.slice('--automation='.length);
  }
  const { conversationId, automationId } = options;
  // An empty id counts as none, so "--conv=" ends here too.
  if (!conversationId && !automationId) throw new Error('run requires --conv <conversationId> or --automation <id>');
  if (conversationId && automationId) throw new Error('choose one: --conv or --automation');
  return options;
}
