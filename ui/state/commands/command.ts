// What a command is, and how shortcuts are written and compared. It knows no store.

export interface AppCommand {
  /** Dotted, and unique among all commands that are offered together. */
  id: string;
  label: string;
  /** Further words by which the command menu finds it. */
  aliases?: readonly string[];
  kind: 'command' | 'tool' | 'settings' | 'workflow' | 'task' | 'file';
  /** Such as "Mod+Shift+P". "Mod" is the Ctrl key and the Meta key alike. */
  shortcuts?: readonly string[];
  /** Fails by throwing. A promise is waited for. */
  run(): unknown;
  /** What a shortcut does in place of `run`. */
  onShortcut?(): unknown;
  /** Why it cannot run now. */
  unavailable?(): string | null;
}

export type ShortcutPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'> & {
  getModifierState(key: 'AltGraph'): boolean;
};

/** What a menu shows beside the label. */
export function shortcutHint({ shortcuts }: AppCommand): string | undefined {
  return shortcuts?.[0]?.replace('Mod', 'Ctrl');
}

/** Throws when two commands share an id, or two shortcuts their keys. */
export function validateCommands(commands: readonly AppCommand[]): void {
  const ids = new Set<string>();
  const taken = new Set<string>();
  for (const { id, shortcuts = [] } of commands) {
    if (ids.has(id)) throw new Error(`Duplicate command: ${id}`);
    ids.add(id);
    for (const shortcut of shortcuts) {
      if (taken.has(normalize(shortcut))) throw new Error(`Conflicting shortcut: ${shortcut}`);
      taken.add(normalize(shortcut));
    }
  }
}

export function commandForPress(
  commands: readonly AppCommand[],
  press: ShortcutPress,
  platform: string,
): AppCommand | undefined {
  const modifiers = [(press.ctrlKey || press.metaKey) && 'Mod', press.shiftKey && 'Shift', press.altKey && 'Alt'];
  const pressed = normalize([...modifiers.filter(Boolean), keyOf(press, platform)].join('+'));
  return commands.find(({ shortcuts }) => shortcuts?.some((shortcut) => normalize(shortcut) === pressed));
}

const PUNCTUATION: Record<string, string> = { Comma: ',', Backquote: '`' };

/**
 * The typed character where it can name a shortcut. It cannot in a layout of another script, nor with the Option key
 * of a Mac: there the key's place counts. With AltGr the user is typing a character and means no shortcut.
 */
function keyOf(press: ShortcutPress, platform: string): string {
  const typesOtherCharacter = !/^[ -~]$/.test(press.key) || (press.altKey && platform === 'darwin');
  if (!typesOtherCharacter || press.getModifierState('AltGraph')) return press.key;
  return PUNCTUATION[press.code] ?? press.code.replace(/^(Key|Digit)/, '');
}

function normalize(shortcut: string): string {
  const pieces = shortcut.toLowerCase().split('+');
  const key = pieces.pop();
  const modifiers = pieces.map((piece) => (piece === 'ctrl' || piece === 'cmd' ? 'mod' : piece));
  return [...modifiers.sort(), key].join('+');
}
