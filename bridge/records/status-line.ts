/** Every chip of the status line with its template. A word in braces is a placeholder. */
const DEFAULT_FORMATS = {
  model: '{name}',
  context: '{percent}% ctx',
  workflow: '{label}',
  branch: '{name}',
  wakeups: '{count} wake-up{plural}',
  loops: '{count} loop{plural} · iter {iter}',
  snip: 'snip: {saved} saved',
  tokens: '{kilo}k tokens',
  rag: '{count} corpus',
};

export type StatusLineSlot = keyof typeof DEFAULT_FORMATS;

export interface StatusLineConfig {
  /** The chips to show, in their order. Never empty. */
  slots: StatusLineSlot[];
  formats: Record<StatusLineSlot, string>;
  /** "user" when it comes from the file. */
  source: 'default' | 'user';
}

export interface StatusLineInput {
  slots?: StatusLineSlot[];
  formats?: Partial<StatusLineConfig['formats']>;
}

export const STATUSLINE_ALL_SLOTS = Object.keys(DEFAULT_FORMATS) as StatusLineSlot[];

export const DEFAULT_STATUSLINE_CONFIG: StatusLineConfig = {
  slots: ['model', 'context', 'workflow', 'branch', 'wakeups', 'loops', 'snip'],
  formats: DEFAULT_FORMATS,
  source: 'default',
};
