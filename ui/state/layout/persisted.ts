// What the interface remembers in the browser's local storage. Another version of the program may have written it, so
// every value is checked when it is read. Never clear the storage: the bridge keeps its own key there.

import { type Fields, isRecord, parseJson } from '#bridge';

/** Every key that the interface uses. */
export const STORAGE_KEYS = {
  terminalHeight: 'oskavel.layout.terminalHeight',
  workspaces: 'oskavel.layout.workspaces',
  sidebarCollapsed: 'oskavel.layout.sidebarCollapsed',
  sidebarWidth: 'oskavel.layout.sidebarWidth',
  rightPanelCollapsed: 'oskavel.layout.rightPanelCollapsed',
  rightPanelWidth: 'oskavel.layout.rightPanelWidth',
  rightPanelByConv: 'oskavel.layout.rightPanelByConv',
  permissionsMode: 'oskavel.composer.permissionsMode',
  activeShell: 'oskavel.terminal.activeShell',
  sessionsPinOrder: 'oskavel.sessions.pinOrder',
  activityReadIds: 'oskavel.activity.readIds',
  activityPinnedIds: 'oskavel.activity.pinnedIds',
  activityCollapsed: 'oskavel.activity.collapsed',
  sideChatId: 'oskavel.sidechat.conversationId',
} as const;

export type StorageKey = (typeof STORAGE_KEYS)[keyof typeof STORAGE_KEYS];

/** Answers undefined for a text that does not fit. */
type Decode<Value> = (text: string) => Value | undefined;

export interface Persisted<Value> {
  /** The fallback when nothing usable is stored. */
  read(): Value;
  /** A text is stored as it is, a flag as "1" or "0", all else as JSON. Never fails. */
  write(value: Value): void;
}

export function persisted<Value>(key: StorageKey, decode: Decode<Value>, fallback: Value): Persisted<Value> {
  return {
    read() {
      try {
        const text = localStorage.getItem(key);
        return (text === null ? undefined : decode(text)) ?? fallback;
      } catch {
        return fallback;
      }
    },
    write(value) {
      try {
        localStorage.setItem(key, encode(value));
      } catch {
        // The storage is full or unavailable. The value still holds until the window closes.
      }
    },
  };
}

function encode(value: unknown): string {
  if (typeof value === 'boolean') return value ? '1' : '0';
  return typeof value === 'string' ? value : JSON.stringify(value);
}

export function decodeFlag(text: string): boolean {
  return text === '1' || text === 'true';
}

/** The texts in a JSON array. */
export function decodeIds(text: string): string[] | undefined {
  const ids = parseJson(text);
  return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : undefined;
}

export function decodeOneOf<Word extends string>(words: readonly Word[]): Decode<Word> {
  return (text) => words.find((word) => word === text);
}

/** A JSON object, without the entries that do not fit: one bad entry must not cost the others. */
export function decodeMap<Entry>(decodeEntry: (value: Fields) => Entry | undefined): Decode<Record<string, Entry>> {
  return (text) => {
    const map = parseJson(text);
    if (!isRecord(map)) return undefined;
    const entries = Object.entries(map).map(([key, value]) => [key, isRecord(value) ? decodeEntry(value) : undefined]);
    return Object.fromEntries(entries.filter(([, entry]) => entry !== undefined));
  };
}
