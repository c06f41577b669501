// The fields of the layout store that outlast the window.

import type { ShellKind } from '#bridge';
import { decodePanelState } from './panel-state';
import {
  decodeFlag,
  decodeMap,
  decodeOneOf,
  STORAGE_KEYS as KEYS,
  type Persisted,
  persisted,
  type StorageKey,
} from './persisted';
import { decodeWorkspace } from './workspace';

interface SizeBounds {
  min: number;
  max: number;
  default: number;
}

export const SIDEBAR_BOUNDS: SizeBounds = { min: 220, max: 480, default: 288 };
export const RIGHT_PANEL_BOUNDS: SizeBounds = { min: 320, max: 960, default: 504 };
export const SIDEBAR_COLLAPSED_PX = 48;
export const RIGHT_COLLAPSED_PX = 32;
export const TERMINAL_BOUNDS: SizeBounds = { min: 120, max: 600, default: 240 };

/**
 * Rounds first and clamps second, so with whole bounds the result is whole and in range: for the
 * sidebar 300.6 gives 301, and 100 gives 220.
 */
export function fitSize(pixels: number, { min, max }: SizeBounds): number {
  return Math.min(max, Math.max(min, Math.round(pixels)));
}

const PERMISSIONS_MODES = ['default', 'auto-review', 'full'] as const;
export type PermissionsMode = (typeof PERMISSIONS_MODES)[number];

const SHELL_KINDS: ShellKind[] = ['powershell', 'cmd', 'git-bash', 'wsl'];

/**
 * The one list of what is persisted: each entry ties a field of the layout state to its storage
 * key, its decoder and its default. Reading, writing and the `StoredLayout` type all follow from
 * it, so a new entry needs a field of the same name in the state.
 */
const STORED = {
  terminalHeight: persistedSize(KEYS.terminalHeight, TERMINAL_BOUNDS),
  /** By `workspaceKey`. */
  workspaces: persisted(KEYS.workspaces, decodeMap(decodeWorkspace), {}),
  sidebarCollapsed: persisted(KEYS.sidebarCollapsed, decodeFlag, false),
  sidebarWidth: persistedSize(KEYS.sidebarWidth, SIDEBAR_BOUNDS),
  /** Mirrors the current task's entry of `rightPanelByConv`. */
  rightPanelCollapsed: persisted(KEYS.rightPanelCollapsed, decodeFlag, true),
  rightPanelWidth: persistedSize(KEYS.rightPanelWidth, RIGHT_PANEL_BOUNDS),
  rightPanelByConv: persisted(KEYS.rightPanelByConv, decodeMap(decodePanelState), {}),
  permissionsMode: persisted(KEYS.permissionsMode, decodeOneOf(PERMISSIONS_MODES), 'default'),
  activeShell: persisted(KEYS.activeShell, decodeOneOf(SHELL_KINDS), 'powershell'),
};

type StoredLayout = { [Field in keyof typeof STORED]: ReturnType<(typeof STORED)[Field]['read']> };

const FIELDS = Object.entries(STORED) as [keyof StoredLayout, Persisted<unknown>][];

export function readLayout(): StoredLayout {
  return Object.fromEntries(FIELDS.map(([field, stored]) => [field, stored.read()])) as StoredLayout;
}

/**
 * Compares by identity and writes only the fields that were replaced, so dragging the sidebar does
 * not encode the workspaces again.
 */
export function writeChangedLayout(layout: StoredLayout, before: StoredLayout): void {
  for (const [field, stored] of FIELDS) {
    if (layout[field] !== before[field]) stored.write(layout[field]);
  }
}

function persistedSize(key: StorageKey, bounds: SizeBounds): Persisted<number> {
  // A number outside the bounds is fitted, not refused: a stored "9999" gives a dock of 600. Text
  // without a finite number gives undefined, which leads to the default. `parseFloat` ignores what
  // follows the number, so "300px" counts as 300.
  const decode = (text: string) => {
    const pixels = Number.parseFloat(text);
    return Number.isFinite(pixels) ? fitSize(pixels, bounds) : undefined;
  };
  return persisted(key, decode, bounds.default);
}
